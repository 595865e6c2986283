/*
 * Defines the settings of the built-in abilities, with their defaults and bounds, and validates,
 * reads and saves them. Validation is the centre: it starts from a copy of the defaults, lays each
 * usable input value over it and collects errors on the way, so its configuration is complete even
 * when the input is wrong. Reading and saving treat that result differently. Reading takes the
 * repaired configuration and warns, while saving refuses the input as soon as there is one error.
 */
import fs from 'node:fs';
import path from 'node:path';
import { deepFreeze, describeError, isRecord, numberOf, parseJsonFile, replaceJson } from '#common';
import type { BuiltinConfig, BuiltinFieldError } from '#contracts/abilities';

/**
 * Frozen in depth because it is shared; code that wants to change a configuration takes a copy
 * from defaultConfig.
 */
export const DEFAULTS: Readonly<BuiltinConfig> = deepFreeze({
  subagent: { enabled: true, maxDepth: 1, maxActive: 8 },
  web: { enabled: true, provider: 'messages' },
  terminal: { enabled: true, timeoutSec: 60 },
  goal: { enabled: true, maxRounds: 8 },
  schedule: { enabled: true, timezone: 'Asia/Shanghai' },
});

/**
 * Both ends are allowed values. A default must lie within its bounds, since defaults aren't
 * checked themselves.
 */
export const LIMITS = deepFreeze({
  maxDepth: { min: 1, max: 5 },
  maxActive: { min: 1, max: 32 },
  timeoutSec: { min: 15, max: 600 },
  goalRounds: { min: 1, max: 20 },
});

export const TIMEZONES: readonly string[] = deepFreeze([
  'Asia/Shanghai',
  'Asia/Hong_Kong',
  'Asia/Taipei',
  'Asia/Tokyo',
  'UTC',
]);

/** The agent runtime's own providers behind each choice. `messages` uses the chat's key, `searchApi` is billed apart. */
export const PROVIDERS: Readonly<Record<string, { search: string; fetch: string }>> = deepFreeze({
  messages: { search: 'deepseek-official', fetch: 'http' },
  searchApi: { search: 'deepseek-search-api', fetch: 'deepseek-fetch-api' },
});

export const PROVIDER_IDS = Object.keys(PROVIDERS);

export function defaultConfig(): BuiltinConfig {
  // The clone isn't frozen, which validation relies on when it writes into the groups.
  return structuredClone(DEFAULTS);
}

/** `var/` survives an upgrade, `config/` does not. */
export function configPath(root: string): string {
  return path.join(root, 'var', 'builtin-plugins.json');
}

export interface CheckedConfig {
  ok: boolean;
  /** Every field in order: a wrong one at its default, a number out of range at the nearer bound. */
  config: BuiltinConfig;
  errors: BuiltinFieldError[];
}

/**
 * Never throws for a wrong value; the caller has to look at `ok`. Fields that no reader is named
 * for are ignored, which is how `version` and `updatedAt` of the stored file pass without an
 * error.
 */
export function validateBuiltinConfig(input: unknown): CheckedConfig {
  const config = defaultConfig();
  const errors: BuiltinFieldError[] = [];
  if (!isRecord(input)) {
    errors.push({ field: 'config', message: '内置能力设置格式不正确（应为对象）' });
    return { ok: false, config, errors };
  }
  const read = (group: keyof BuiltinConfig, label: string, fields: Record<string, FieldReader>) => {
    const given = input[group];
    // A group that is left out keeps its defaults without an error; null is not left out and is
    // reported below.
    if (given === undefined) return;
    if (!isRecord(given)) {
      errors.push({ field: group, message: `${label}设置格式不正确` });
      return;
    }
    const target = config[group] as Record<string, unknown>;
    // The switch comes first in every group, so errors keep a fixed order whatever the order of
    // the input.
    for (const [name, reader] of Object.entries({ enabled: flag(`${label}开关`), ...fields })) {
      if (given[name] === undefined) continue;
      const { value, error } = reader(given[name]);
      // Value and error are independent: a number out of range brings both, so the nearer bound is
      // taken and the error is reported as well.
      if (value !== undefined) target[name] = value;
      if (error) errors.push({ field: `${group}.${name}`, message: error });
    }
  };
  read('subagent', '子智能体', {
    maxDepth: integer('最大层级', LIMITS.maxDepth),
    maxActive: integer('并行上限', LIMITS.maxActive),
  });
  read('web', '网页搜索', { provider });
  read('terminal', '终端', { timeoutSec: integer('单条命令超时', LIMITS.timeoutSec) });
  read('goal', '目标', { maxRounds: integer('最大轮数', LIMITS.goalRounds) });
  read('schedule', '定时任务', { timezone });
  return { ok: errors.length === 0, config, errors };
}

/** Gives the value to take, or none to keep the default, and what is wrong with the one given. */
type FieldReader = (given: unknown) => { value?: unknown; error?: string };

/**
 * Takes real booleans only: 1 or 'true' is an error and leaves the default.
 */
function flag(label: string): FieldReader {
  return (given) => (typeof given === 'boolean' ? { value: given } : { error: `${label}只能是开或关` });
}

function integer(label: string, { min, max }: { min: number; max: number }): FieldReader {
  return (given) => {
    // Null means not set: the default stays and no error is raised.
    if (given === null) return {};
    const number = numberOf(given);
    // Also turns away NaN and the infinities, so the clamping below sees whole numbers only.
    if (!Number.isInteger(number)) return { error: `${label}必须是整数` };
    // With bounds 1 and 5, 9 becomes 5 and 0 becomes 1, both with an error; 3 stays 3 with none.
    const value = Math.min(max, Math.max(min, number));
    return value === number ? { value } : { value, error: `${label}需在 ${min}–${max} 之间` };
  };
}

function provider(given: unknown): ReturnType<FieldReader> {
  // Looks in the list of own keys, since a lookup in the object would also find inherited names
  // such as `toString`.
  return PROVIDER_IDS.includes(String(given))
    ? { value: String(given) }
    : { error: '网页搜索提供方只能选「DeepSeek Messages」或「DeepSeek Search API」' };
}

function timezone(given: unknown): ReturnType<FieldReader> {
  const zone = String(given).trim();
  // A listed zone may still be missing from the time zone data of the running Node, so both checks
  // must pass.
  return TIMEZONES.includes(zone) && isKnownZone(zone)
    ? { value: zone }
    : { error: `时区只能选${TIMEZONES.join(' / ')}` };
}

function isKnownZone(timeZone: string): boolean {
  try {
    // The constructor throws a RangeError for a zone that it doesn't know; the object itself isn't
    // needed.
    new Intl.DateTimeFormat('en', { timeZone });
    return true;
  } catch {
    return false;
  }
}

/** The stored settings. Damage is only warned of, so that it never keeps a turn from starting. */
export function readBuiltinConfig(root: string): BuiltinConfig {
  const file = configPath(root);
  // No file is the normal state before the first save, so it causes no warning.
  if (!fs.existsSync(file)) return defaultConfig();
  let stored: unknown;
  try {
    stored = parseJsonFile(file);
  } catch (error) {
    console.warn(`[davudov] 内置能力配置读取失败，使用默认值（${file}）：${describeError(error)}`);
    return defaultConfig();
  }
  if (!isRecord(stored)) {
    console.warn(`[davudov] 内置能力配置不是对象，使用默认值：${file}`);
    return defaultConfig();
  }
  const { config, errors } = validateBuiltinConfig(stored);
  if (errors.length) console.warn(`[davudov] 内置能力配置有非法项（已按默认值/边界处理）：${messagesOf(errors)}`);
  return config;
}

export class BuiltinConfigError extends Error {
  override name = 'BuiltinConfigError';
  readonly errors: BuiltinFieldError[];

  constructor(errors: BuiltinFieldError[]) {
    super(messagesOf(errors));
    this.errors = errors;
  }
}

function messagesOf(errors: BuiltinFieldError[]): string {
  return errors.map((error) => error.message).join('；');
}

/** Replaces the stored settings whole: what the input leaves out goes back to its default. */
export function writeBuiltinConfig(root: string, input: unknown): { path: string; config: BuiltinConfig } {
  const { ok, config, errors } = validateBuiltinConfig(input);
  // Thrown before the file is touched, so a refused save leaves the earlier settings in place.
  if (!ok) throw new BuiltinConfigError(errors);
  const file = configPath(root);
  // Writes the complete configuration, defaults included, so a later change of DEFAULTS doesn't
  // reach fields that are already saved.
  replaceJson(file, { version: 1, ...config, updatedAt: new Date().toISOString() }, { check: isRecord });
  return { path: file, config };
}
