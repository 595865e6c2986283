/*
 * Answers which models can be chosen, which one is current, and stores a new choice. Listing and
 * choosing both go through `fetchModels`, so a choice is checked against the same list that the
 * user was shown. That list comes from the saved endpoint and is kept in this module for five
 * minutes, or is the built-in pair when none can be had.
 */
import { Refusal, recordsIn, textOf } from '#common';
import type { ModelChoice, ModelList, ModelSettings } from '#contracts/settings';
import { resolveApiKey } from '#runtime';
import { DEFAULT_MODEL, modelFile } from './model-file.ts';
import { listModels, modelListBase } from './model-vendor.ts';

/** Offered while the endpoint's own list is out of reach. */
const FALLBACK: ModelChoice[] = [
  { id: 'deepseek-flash', label: 'DeepSeek Flash（默认，快）', desc: '通用对话，响应快' },
  { id: 'deepseek-v4-pro', label: 'DeepSeek V4 Pro（强推理）', desc: '复杂分析、长链推理' },
];

const LIST_LIFETIME_MS = 5 * 60_000;
/**
 * Holds one list together with the address it came from; a change of address makes it useless at
 * once, without any need to clear it.
 */
let known: { at: number; base: string; models: ModelChoice[] } | null = null;

async function fetchModels(): Promise<ModelChoice[]> {
  const base = modelListBase(modelFile().read().baseUrl);
  if (known?.base === base && Date.now() - known.at < LIST_LIFETIME_MS) return known.models;
  const key = resolveApiKey();
  if (!key) return FALLBACK;
  const listed = await listModels(base, key, 8000);
  // Entries that aren't records, or whose id isn't usable text, fall out here: `[{ id: 'a' },
  // null, {}]` leaves `['a']`.
  const ids = recordsIn(listed.models).flatMap(({ id }) => textOf(id) || []);
  if (!listed.ok || !ids.length) return FALLBACK;
  const models = ids.map((id) => FALLBACK.find((model) => model.id === id) ?? { id, label: id, desc: '' });
  // Only a real list is kept. The fallback isn't, so the next call asks the endpoint again.
  known = { at: Date.now(), base, models };
  return models;
}

export async function modelList(): Promise<ModelList> {
  const models = await fetchModels();
  const current = modelFile().read().model || DEFAULT_MODEL;
  return { current, models: models.map((model) => ({ ...model, current: model.id === current })) };
}

export function modelSettings(): ModelSettings {
  const { model, baseUrl, apiKey, vision, contextBudget } = modelFile().read();
  return { model: model || DEFAULT_MODEL, baseUrl, hasApiKey: apiKey !== '', vision: vision === true, contextBudget };
}

/** The model from the next turn on. A refusal names what can be chosen when the list has no such model. */
export async function chooseModel(model: string): Promise<{ model: string }> {
  if (!model) throw new Refusal('model_required');
  const available = (await fetchModels()).map(({ id }) => id);
  if (!available.includes(model)) throw new Refusal('unknown_model', `unknown_model: ${model}`, { available });
  // Changes this one field and leaves the rest of the document as it is.
  modelFile().changeNow((document) => {
    document.model = model;
  });
  return { model };
}
