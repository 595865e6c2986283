export { countDevices, pageOfDevices } from './device-page.ts';
export { ConnectorFailure } from './host-process.ts';
export { type LoadedConnector, type LoadOptions, listLconn, loadLconn } from './load.ts';
