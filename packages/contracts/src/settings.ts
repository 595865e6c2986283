import type { BuiltinConfig, BuiltinNotice, EngineRows } from './abilities.ts';
import { call } from './call.ts';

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

/** What isn't given stays as it is. An empty key removes the stored one. */
export type RuntimeChange = Partial<RuntimeSettings> & { apiKey?: string };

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

export interface ReplyModeChoice {
  id: string;
  label: string;
  desc: string;
  budget: number;
  maxLines: number;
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

/** What is missing stays as the page has it. The web client names nothing. */
export const readBrand = call<null, Partial<Brand>>('GET', '/brand');

/** The models to choose from, and the one that turns run with now. */
export const modelList = call<null, ModelList>('GET', '/models');

/** What the model can do, for a page that talks to it. */
export const modelSettings = call<null, ModelSettings>('GET', '/config/model');

export const chooseModel = call<{ model: string }, { model: string }>('POST', '/config/model');

/** Where the model is, what is known of its key, and how patient a turn is. */
export const runtimeSettings = call<null, RuntimeSettings>('GET', '/config/runtime');

export const saveRuntimeSettings = call<RuntimeChange, RuntimeSettings>('POST', '/config/runtime');

/** Whether the model endpoint, as it is stored, answers to the key. */
export const testModel = call<null, ConnectionTest>('POST', '/config/test');

/** What the agent may do by itself, and within which limits. */
export const abilitySettings = call<null, AbilitySettings>('GET', '/builtin-plugins');

/** Replaces all of them. A refusal brings `config` along: the settings as they are, or could be. */
export const saveAbilities = call<BuiltinConfig, AbilitySettings>('PUT', '/builtin-plugins');

export const resetAbilities = call<null, AbilitySettings>('POST', '/builtin-plugins/reset');

/** The texts that can be added to the agent's persona. */
export const skillList = call<null, { skills: SkillSummary[] }>('GET', '/skills');

/** `text` is null for a skill that is gone; `error` then says so. */
export const skillText = call<null, { id: string; text: string | null; error?: string }>('GET', '/skills/:id');
