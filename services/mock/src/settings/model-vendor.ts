import { fetchJson, isRecord, withoutSlash } from '#common';

/** The model vendor's official address, which serves wherever the settings name no other endpoint. */
export function vendorBase(): string {
  return withoutSlash(process.env.MODEL_VENDOR_BASE || 'https://api.deepseek.com');
}

export interface ListedModels {
  /** The endpoint answered with a success. */
  ok: boolean;
  /** 0 when no answer came; then `error` says why. */
  status: number;
  error: string;
  /** What the endpoint lists, as it came. */
  models: unknown[];
}

/** Asks a model endpoint what it offers, which also shows whether it can be reached and takes the key. */
export async function listModels(base: string, key: string, timeoutMs: number): Promise<ListedModels> {
  const headers = { authorization: `Bearer ${key}` };
  const { ok, status, error, json } = await fetchJson(`${base.replace(/\/$/, '')}/models`, { headers, timeoutMs });
  return { ok, status, error, models: isRecord(json) && Array.isArray(json.data) ? json.data : [] };
}
