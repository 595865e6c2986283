import { call } from './call.ts';
import type { Damaged, ReplyModeChoice } from './settings.ts';

/** `plugins/<id>/manifest.json` */
export interface PluginManifest {
  /** Equals the folder name. */
  id: string;
  version: string;
  kind: string;
  title: string;
  summary?: string;
  provides?: { tools?: string[]; modes?: string[] };
  permissions?: PluginPermissions;
  /** `mcp`: the tool server's entry, relative to the plugin folder. `timeoutMs`: the limit of one tool call. */
  runtime?: { mcp?: string; timeoutMs?: number };
  persona?: { dir?: string };
  /** False keeps the plugin out of the set that is enabled by default. */
  default?: boolean;
}

export interface PluginPermissions {
  deviceWrite?: boolean;
  data?: string[];
}

/** An installed plugin whose manifest is in order. */
export interface PluginRecord extends PluginManifest {
  /** The plugin's folder. */
  dir: string;
  tools: string[];
  modes: string[];
  defaultEnabled: boolean;
}

/** A plugin that takes no part, and why: a load error, `not_enabled` or `tool_conflict:<tool>:<holder>`. */
export interface PluginReason {
  id: string;
  reason: string;
}

/** Who decided which plugins are enabled: the account's own list, the global one, or the manifests. */
export type EnabledSource = 'user' | 'config' | 'default';

/** One plugin as the plugin pages show it. */
export interface PluginSummary {
  id: string;
  title: string;
  summary: string;
  kind: string;
  version: string;
  tools: string[];
  modes: string[];
  permissions: PluginPermissions;
  default: boolean;
  source: EnabledSource;
  mcp: string;
  personaDir: string;
  enabled: boolean;
  reason: string;
}

export interface PluginDetail extends PluginSummary {
  detail: {
    runtime: PluginManifest['runtime'] | null;
    permissions: PluginPermissions;
    persona: PluginManifest['persona'] | null;
  };
}

export interface PluginLibrary extends Damaged {
  items: PluginSummary[];
  errors: PluginReason[];
  source: EnabledSource;
  account: string | null;
}

/** `index.json` of the plugin market. */
export interface PluginIndex {
  updatedAt?: string;
  plugins?: CatalogueEntry[];
}

/** One version of a plugin on offer. What it says of itself is only shown; the package's signature decides. */
export interface CatalogueEntry {
  id: string;
  version: string;
  title?: string;
  summary?: string;
  kind?: string;
  provides?: { tools?: string[]; modes?: string[] };
  permissions?: PluginPermissions;
  /** Of the package, in bytes. */
  size?: number;
  minClient?: string;
  changelog?: string;
  url: string;
  /** `url` followed by `.sig` when absent. */
  sigUrl?: string;
  /** Hexadecimal digest of the package. */
  sha256?: string;
}

export interface InstallRecord {
  version: string;
  sha256: string;
  installedAt: string;
  /** From the catalogue, or from a file that an administrator uploaded. */
  source: 'market' | 'file';
  actor: string;
  /** The version that it replaced. */
  previous: string | null;
}

export interface InstalledPlugin {
  id: string;
  version: string;
  title: string;
  kind: string;
  /** `builtin`: it came with the client and is protected. */
  source: 'market' | 'builtin';
  sha256: string;
  installedAt: string;
  /** Empty when the catalogue does not have it. */
  latestVersion: string;
  updatable: boolean;
}

export type AvailablePlugin = Required<Omit<CatalogueEntry, 'url' | 'sigUrl' | 'sha256'>>;

export interface PluginMarketView {
  updatedAt: string;
  plugins: CatalogueEntry[];
  /** Installed versions by plugin id. */
  installed: Record<string, string>;
  available: AvailablePlugin[];
  /** The catalogue could not be reached; this is the last one that was. */
  cached: boolean;
  fetchedAt: string;
  source: string;
}

/** The plugins of this client, with whether each takes part in the next turn. */
export const pluginLibrary = call<null, PluginLibrary>('GET', '/plugins');

/** Whether a plugin takes part in the next turn. `actor` says who asks, where nobody is signed in. */
export interface PluginSwitch {
  enabled: boolean;
  actor?: string;
}

/** `audit`: the change was written down. */
export const switchPlugin = call<PluginSwitch, { plugin: PluginSummary | null; enabled: boolean; audit: boolean }>(
  'PUT',
  '/plugins/:id',
);

/** What the plugin market offers. */
export const pluginCatalogue = call<null, PluginMarketView>('GET', '/plugin-market/index');
export const installedPlugins = call<null, { items: InstalledPlugin[] }>('GET', '/plugin-market/installed');

/** Installs a plugin of the catalogue, the newest version unless one is named. */
export const installPlugin = call<{ id: string; version?: string }>('POST', '/plugin-market/install');
export const updatePlugin = call('POST', '/plugin-market/update/:id');
export const uninstallPlugin = call('DELETE', '/plugin-market/installed/:id');

/** The ways to answer that a turn can have. */
export const replyModes = call<null, { default: string; modes: ReplyModeChoice[] }>('GET', '/chat/modes');
