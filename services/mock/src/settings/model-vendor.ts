import { fetchJson, isRecord, withoutSlash } from '#common';

/** The model vendor's official address, which serves wherever the settings name no other endpoint. */
export function vendorBase(): string {
  return withoutSlash(process.env.MODEL_VENDOR_BASE || 'https://api.deepseek.com');
}

/**
 * Where the models are listed that turns can use. The vendor lists them at one place, at whichever level the agent talks
 * to it; the key of any other endpoint is that endpoint's alone.
 */
export function modelListBase(savedBase: string): string {
  const vendor = vendorBase();
  const isVendor = !savedBase || URL.parse(savedBase)?.host === URL.parse(vendor)?.host;
  return isVendor ? vendor : savedBase;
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
