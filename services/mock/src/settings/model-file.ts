import { documentStore, installPath, isRecord, textOf } from '#common';
import type { KeyView } from '#contracts/settings';
import { resolveApiKey } from '#runtime';
import * as variables from '../variables.ts';

export const DEFAULT_MODEL = 'deepseek-flash';

/** `config/model.json`, which every turn reads. What it holds beyond these fields stays as it is. */
export interface ModelDocument extends Record<string, unknown> {
  apiKey: string;
  baseUrl: string;
  model: string;
}

const modelIn = (found: unknown = {}): ModelDocument | null =>
  isRecord(found)
    ? { ...found, apiKey: textOf(found.apiKey), baseUrl: textOf(found.baseUrl), model: textOf(found.model) }
    : null;

export const modelFile = () =>
  documentStore(installPath('config', 'model.json'), modelIn, { private: true, damaged: 'set-aside' });

/**
 * The key that the settings page speaks of: a saved one comes first there, while a turn prefers the environment's.
 * A value in angle brackets only says what to fill in.
 */
export function settingsKey(): { key: string; source: KeyView['keySource'] } {
  const saved = modelFile().read().apiKey;
  if (saved && !saved.startsWith('<')) return { key: saved, source: 'config' };
  const key = resolveApiKey();
  return { key, source: variables.modelKey() ? 'env' : key ? 'machine' : 'none' };
}
