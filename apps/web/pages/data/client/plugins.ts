import * as calls from '#contracts/plugins';
import { askGateway } from '../gateway.ts';

const MARKET_MS = 6000;
/** The gateway fetches the catalogue and then the package, each of them for half a minute at most. */
const INSTALL_MS = 90_000;

export const pluginLibrary = () => askGateway(calls.pluginLibrary);
export const switchPlugin = (id: string, enabled: boolean) =>
  askGateway(calls.switchPlugin, { id }, { enabled, actor: 'settings' });

export const pluginCatalogue = () => askGateway(calls.pluginCatalogue, {}, null, { timeoutMs: MARKET_MS });
export const installedPlugins = () => askGateway(calls.installedPlugins, {}, null, { timeoutMs: MARKET_MS });
export const installPlugin = (id: string) => askGateway(calls.installPlugin, {}, { id }, { timeoutMs: INSTALL_MS });
export const updatePlugin = (id: string) => askGateway(calls.updatePlugin, { id }, null, { timeoutMs: INSTALL_MS });
export const uninstallPlugin = (id: string) => askGateway(calls.uninstallPlugin, { id });
