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
