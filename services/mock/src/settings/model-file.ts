import { installPath, isRecord, readJson, replaceJson, textOf } from '#common';
import type { KeyView } from '#contracts/settings';
import { resolveApiKey } from '#runtime';

export const DEFAULT_MODEL = 'deepseek-flash';

/** `config/model.json`, which every turn reads. What it holds beyond these fields stays as it is. */
export interface ModelDocument extends Record<string, unknown> {
  apiKey: string;
  baseUrl: string;
  model: string;
}

const modelFile = () => installPath('config', 'model.json');

export function readModelFile(): ModelDocument {
  const found = readJson<Record<string, unknown>>(modelFile(), {}, isRecord);
  const { apiKey, baseUrl, model } = found;
  return { ...found, apiKey: textOf(apiKey), baseUrl: textOf(baseUrl), model: textOf(model) };
}

export function writeModelFile(document: ModelDocument): void {
  replaceJson(modelFile(), document, { private: true, check: isRecord });
}

/**
 * The key that the settings page speaks of: a saved one comes first there, while a turn prefers the environment's.
 * A value in angle brackets only says what to fill in.
 */
export function settingsKey(): { key: string; source: KeyView['keySource'] } {
  const saved = readModelFile().apiKey;
  if (saved && !saved.startsWith('<')) return { key: saved, source: 'config' };
  const key = resolveApiKey();
  return { key, source: process.env.DEEPSEEK_API_KEY?.trim() ? 'env' : key ? 'machine' : 'none' };
}
