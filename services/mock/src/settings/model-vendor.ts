import { fetchJson, isRecord, withoutSlash } from '#common';
import { modelLists } from '#contracts/model-endpoints';
import * as variables from '../variables.ts';

/** The model vendor's official address, which serves wherever the settings name no other endpoint. */
export function vendorBase(): string {
  return withoutSlash(variables.modelVendor());
}

/**
 * Where the models are listed that turns can use. The vendor lists them at one place, at whichever level the agent talks
 * to it; the key of any other endpoint is that endpoint's alone.
 */
export function modelListBase(savedBase: string): string {
  return isVendor(savedBase) ? vendorBase() : savedBase;
}

/** Whether the address in the settings, or none, leads to the vendor. Any other endpoint is the user's own. */
export function isVendor(savedBase: string): boolean {
  return !savedBase || URL.parse(savedBase)?.host === URL.parse(vendorBase())?.host;
}

export interface ListedModels {
  /** The endpoint gave a list. */
  ok: boolean;
  /** 0 when no answer came; then `error` says why. */
  status: number;
  error: string;
  /** What the endpoint lists, as it came. */
  models: unknown[];
}

/** Asks a model endpoint what it offers, at whichever level it has its list. */
export async function listModels(address: string, key: string, timeoutMs: number): Promise<ListedModels> {
  const until = Date.now() + timeoutMs;
  const headers = { authorization: `Bearer ${key}` };
  let first: ListedModels | undefined;
  for (const url of modelLists(address)) {
    const reply = await fetchJson(url, { headers, timeoutMs: Math.max(1, until - Date.now()) });
    const { status, error, json } = reply;
    const models = isRecord(json) && Array.isArray(json.data) ? json.data : null; // a console answers everything with a page
    const found = { ok: reply.ok && models !== null, status, error, models: models ?? [] };
    if (found.ok || error || status === 401) return found;
    first ??= found;
  }
  return first!;
}
