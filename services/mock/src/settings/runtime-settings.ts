/*
 * Joins the model file, `runtime.json` and the key in force into one view of the settings, and
 * writes a change back to the document that its field belongs to. Reading fills gaps with
 * defaults, saving keeps numbers within `LIMITS`, and a save answers with a fresh read. The
 * connection test uses the same key for a single trial.
 */
import { anyRecord, documentStore, installPath, maskSecret, Refusal, textOf } from '#common';
import type { Unchecked } from '#contracts/call';
import type { ConnectionTest, RuntimeChange, RuntimeSettings } from '#contracts/settings';
import { damageOf } from './damage.ts';
import { DEFAULT_MODEL, modelFile, settingsKey } from './model-file.ts';
import { tryModel } from './model-trial.ts';

const DEFAULT_PROVIDER = 'deepseek-official';

/** What the numbers of a turn may be. */
const LIMITS = {
  stallSeconds: { usual: 120, min: 15, max: 1800 },
  retries: { usual: 3, min: 1, max: 5 },
};
type Limited = keyof typeof LIMITS;

/**
 * A function, so the install path is looked up at each use.
 */
const runtimeFile = () =>
  documentStore<Record<string, unknown>>(installPath('config', 'runtime.json'), anyRecord, { damaged: 'set-aside' });

/**
 * The key leaves only in masked form. A stored number that is missing, zero or not numeric shows
 * as the usual one.
 */
export function runtimeSettings(): RuntimeSettings {
  const { provider, model, baseUrl } = modelFile().read();
  const { key, source } = settingsKey();
  const stored = runtimeFile().read();
  return {
    provider: textOf(provider) || DEFAULT_PROVIDER,
    model: model || DEFAULT_MODEL,
    baseUrl,
    hasApiKey: key !== '',
    maskedKey: maskSecret(key),
    keySource: source,
    stallSeconds: Number(stored.stallSeconds) || LIMITS.stallSeconds.usual,
    retries: Number(stored.retries) || LIMITS.retries.usual,
    ...damageOf(installPath('config', 'runtime.json'), '卡死判定和自动重试现在按默认值处理'),
    ...damageOf(installPath('config', 'model.json'), '密钥、模型和接口地址要重新填'),
  };
}

/** Changes the fields that are given and leaves the others. They hold from the next turn on. */
export function saveRuntimeSettings(given: Unchecked<RuntimeChange>): RuntimeSettings {
  modelFile().changeNow((document) => {
    for (const field of ['provider', 'model', 'apiKey', 'baseUrl'] as const) {
      // No program can be started with a NUL in its environment, and the error would repeat the key.
      if (given[field] !== undefined) document[field] = textOf(given[field]).replaceAll('\0', '');
    }
    // A provider or model that is missing or was cleared gets its default before the write;
    // `apiKey` and `baseUrl` have no such fallback.
    document.provider ||= DEFAULT_PROVIDER;
    document.model ||= DEFAULT_MODEL;
  });
  if (given.stallSeconds !== undefined || given.retries !== undefined) {
    // Both numbers are written even if one is given; the other keeps its stored value, brought
    // within its limits.
    runtimeFile().changeNow((stored) => {
      for (const name of Object.keys(LIMITS) as Limited[])
        stored[name] = boundedNumber(name, given[name], stored[name]);
    });
  }
  return runtimeSettings();
}

/**
 * Takes the first of given, stored and usual that is a number other than zero, then clamps it. For
 * `stallSeconds`, 5 becomes 15, and `'abc'` with 300 stored stays 300; 9 `retries` become 5.
 */
function boundedNumber(name: Limited, given: unknown, stored: unknown): number {
  const { usual, min, max } = LIMITS[name];
  return Math.min(max, Math.max(min, Number(given) || Number(stored) || usual));
}

/** Whether the model endpoint would answer a turn. */
export async function testConnection(): Promise<ConnectionTest> {
  const { key } = settingsKey();
  if (!key) throw new Refusal('no_api_key');
  const { ok, status, models, error, words } = await tryModel(key, 10_000);
  // Without a status there was no HTTP answer, so there are no models to tell of, only the error.
  if (!status) return { ok, status, error };
  return { ok, status, models, ...(words && { error: `HTTP ${status} ${words}` }) };
}
