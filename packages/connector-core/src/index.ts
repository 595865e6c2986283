export {
  buildCatalog,
  type Catalog,
  type CatalogItem,
  capabilityView,
  type ModelView,
  modelView,
  orphanRoutes,
  renderCatalogText,
  unmappedCapabilities,
} from './catalog.ts';
export {
  Connector,
  type ConnectorOptions,
  type ConnectorSummary,
  createConnector,
  DEFAULT_ROUTES_PATH,
} from './connector.ts';
export {
  ConnectorError,
  classifyNetworkError,
  ERROR_CODES,
  ERROR_META,
  type ErrorCode,
  errorLabel,
} from './errors.ts';
export * from './invoke.ts';
export { mapRequest, mapResponse, readPath, tokenizePath, toQueryString, writePath } from './mapping.ts';
export { OPENAPI_CANDIDATES, PROBE_PATHS } from './probe-table.ts';
export * from './registry.ts';
export { displayWidth, formatDuration, formatTime, maskAuthorization, padDisplay, renderTable } from './text.ts';
export * from './types.ts';
