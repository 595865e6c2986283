import type { BuiltinConfig, BuiltinNotice, EngineRows } from './abilities.ts';
import type { EnabledSource, PluginPermissions, PluginReason, PluginSummary } from './plugins.ts';

/** Goes with settings whose file can't be used. */
export interface Damaged {
  /** What has happened and what holds instead, in words for the user. */
  damage?: string;
}

/** How the client presents itself. It grants no rights. */
export interface Brand {
  name: string;
  shortName: string;
  tagline: string;
  /** One letter in practice; stands where there is no picture. */
  logoText: string;
  logoUrl: string;
  /** Colours are `#RRGGBB`. */
  primary: string;
  primaryDark: string;
  accent: string;
  footer: string;
  /** The site's filing number. */
  icp: string;
  marketTitle: string;
  /** `default`, the brand file's path, or that path behind `invalid:` or `unreadable:`. */
  source: string;
  /** Why the brand file does not count. */
  errors?: string[];
}

export interface ModelChoice {
  id: string;
  label: string;
  desc: string;
}

export interface ModelList {
  current: string;
  models: (ModelChoice & { current: boolean })[];
}

export interface ModelSettings {
  model: string;
  baseUrl: string;
  hasApiKey: boolean;
  /** The model accepts pictures. */
  vision: boolean;
  /** In tokens, as stored; only when the settings file has one. */
  contextBudget?: unknown;
}

/** What a page may know of the model's key. */
export interface KeyView {
  hasApiKey: boolean;
  maskedKey: string;
  /** The settings, the environment, or the agent runtime's own key file. */
  keySource: 'config' | 'env' | 'machine' | 'none';
}

export interface RuntimeSettings extends KeyView, Damaged {
  provider: string;
  model: string;
  baseUrl: string;
  /** Silence after which a turn counts as stalled. */
  stallSeconds: number;
  retries: number;
}

export interface ConnectionTest {
  ok: boolean;
  /** 0 when no answer came; then `error` says why. */
  status: number;
  models?: number;
  error?: string;
}

/** What the installed agent runtime was found to support. */
export interface EngineProbe extends EngineRows {
  /** False: the runtime could not be asked, and the rows are assumed. */
  checked: boolean;
  version: string;
  stamp: string;
  at: string;
  reason: string;
  fromCache: boolean;
  bin?: string;
  goalVerified?: boolean;
  ms?: number;
}

/** The settings page's card of built-in abilities. */
export interface AbilitySettings extends Damaged {
  config: BuiltinConfig;
  defaults: BuiltinConfig;
  limits: Record<'maxDepth' | 'maxActive' | 'timeoutSec' | 'goalRounds', { min: number; max: number }>;
  providers: string[];
  timezones: string[];
  /** The patch that the agent runtime gets, and whether somebody changed it by hand. */
  effective: { patch: string; expected: string; path: string; inSync: boolean };
  dshVersion: string;
  configPath: string;
  engine: EngineRows & Pick<EngineProbe, 'checked' | 'version' | 'at' | 'reason'>;
  notices: BuiltinNotice[];
}

export interface PluginLibrary extends Damaged {
  items: PluginSummary[];
  errors: PluginReason[];
  source: EnabledSource;
  account: string | null;
}

export interface ReplyModeChoice {
  id: string;
  label: string;
  desc: string;
  budget: number;
  maxLines: number;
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

export interface SkillSummary {
  id: string;
  title: string;
  summary: string;
  /** Characters of the whole text. */
  chars: number;
}

/** The agent runtime's own pages. */
export interface Workbench {
  ready: boolean;
  /** Good for one visit. */
  url: string;
  reused?: true;
  error?: 'dsh_not_found' | 'timeout' | 'exited' | null;
}

export interface WorkbenchStatus {
  running: boolean;
  pid: number | null;
  url: string;
}
