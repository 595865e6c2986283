import { describeError, installPath, isRecord, parseJsonFile, textOf, withoutSlash } from '#common';

/** Where the owner's IoT engine is and how it is asked. */
export interface EngineConfig {
  /** Without a trailing slash. */
  base: string;
  token: string;
  /** For every request to the engine; empty when it wants no token. */
  headers: Record<string, string>;
  /** `env`, `default`, or the path of the configuration file. */
  source: string;
}

const DEFAULT_BASE = 'http://127.0.0.1:9012';

let known: EngineConfig | undefined;

/** Worked out once: a changed setting takes effect at the next start. */
export function engineConfig(): EngineConfig {
  known ??= readEngineConfig();
  return known;
}

export function engineBase(): string {
  return engineConfig().base;
}

export function engineHeaders(): Record<string, string> {
  return engineConfig().headers;
}

/** For diagnostics: says whether there is a token, never which. */
export function describeEngine(): { base: string; auth: 'token' | 'none'; source: string } {
  const { base, token, source } = engineConfig();
  return { base, auth: token ? 'token' : 'none', source };
}

export function readEngineConfig(): EngineConfig {
  const file = readFile(installPath('config', 'engine.json'));
  const envBase = textOf(process.env.ENGINE_BASE) || textOf(process.env.IOT_ENGINE_BASE);
  const token = textOf(process.env.ENGINE_TOKEN) || textOf(process.env.IOT_ENGINE_TOKEN) || file.token;
  return {
    base: withoutSlash(envBase || file.base || DEFAULT_BASE),
    token,
    headers: token ? { 'X-DUV-Token': token } : {},
    source: envBase ? 'env' : file.source || 'default',
  };
}

/** A client started from its icon has no environment variables of its own, so the address may stand in a file. */
function readFile(file: string): { base: string; token: string; source: string } {
  try {
    const found = parseJsonFile(file);
    if (!isRecord(found)) throw new Error('not an object');
    const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
    return { base: text(found.base), token: text(found.token), source: file };
  } catch (error) {
    if (process.env.DAVUDOV_DEBUG_CONFIG === '1') {
      console.error(`[engine-config] 读配置失败 ${file}: ${describeError(error)}`);
    }
    return { base: '', token: '', source: '' };
  }
}
