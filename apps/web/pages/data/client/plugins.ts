import type { PluginSummary } from '#contracts/plugins';
import type { InstalledPlugin, PluginLibrary, PluginMarketView } from '#contracts/settings';
import type { Reply } from '#kit';
import { askGateway, path } from '../gateway.ts';

const MARKET_MS = 6000;
/** The gateway fetches the catalogue and then the package, each of them for half a minute at most. */
const INSTALL_MS = 90_000;

/** The plugins of this client, with whether each takes part in the next turn. */
export function pluginLibrary(): Promise<Reply<PluginLibrary>> {
  return askGateway('/plugins');
}

/** `audit`: the change was written down. */
export function switchPlugin(
  id: string,
  enabled: boolean,
): Promise<Reply<{ plugin: PluginSummary | null; audit: boolean }>> {
  return askGateway(path`/plugins/${id}`, { method: 'PUT', body: { enabled, actor: 'settings' } });
}

/** What the plugin market offers. */
export function pluginCatalogue(): Promise<Reply<PluginMarketView>> {
  return askGateway('/plugin-market/index', { timeoutMs: MARKET_MS });
}

export function installedPlugins(): Promise<Reply<{ items: InstalledPlugin[] }>> {
  return askGateway('/plugin-market/installed', { timeoutMs: MARKET_MS });
}

/** Installs the newest version of the catalogue. */
export function installPlugin(id: string): Promise<Reply<unknown>> {
  return askGateway('/plugin-market/install', { body: { id }, timeoutMs: INSTALL_MS });
}

export function updatePlugin(id: string): Promise<Reply<unknown>> {
  return askGateway(path`/plugin-market/update/${id}`, { body: {}, timeoutMs: INSTALL_MS });
}

export function uninstallPlugin(id: string): Promise<Reply<unknown>> {
  return askGateway(path`/plugin-market/installed/${id}`, { method: 'DELETE' });
}
