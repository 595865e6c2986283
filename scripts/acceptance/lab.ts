import { LAB_DEVICES } from '#capability';
import { type FetchResult, fetchJson, parseJson, withoutSlash } from '#common';
import { engineHeaders } from '#protocol';
import { type Gateway, gatewayAt, replyOf } from '../lib/ask.ts';

export const [DEVICE, , SECOND_DEVICE] = LAB_DEVICES;
/** Each shows another way in which a call is decided. */
export const DEMO_APPS = ['demo-app', 'app-nogrant', 'app-single', 'app-expired', 'app-night'];
export const READ = 'device.get_properties';

export interface LabOptions {
  gateway?: string;
  engine?: string;
  pages?: string;
  /** Where the collector that feeds the engine tells how it is. */
  collector?: string;
  /** How many reads the long run has, and how far they lie apart. */
  longRun?: { reads: number; everyMs: number };
  /** So many times the usual limits may replies take, on a machine that has much else to do. */
  patience?: number;
}

export type ItemState = 'pass' | 'fail' | 'pending';

export interface Item {
  id: string;
  title: string;
  state: ItemState;
  detail: string;
}

/** The running system that is looked at, and what was found so far. */
export interface Lab {
  options: Required<LabOptions>;
  ask: Gateway['ask'];
  items: Item[];
  /** The key of each demo app. */
  keys: Map<string, string>;
  /** `pending` is what isn't built yet; it counts as no fault. */
  record(id: string, title: string, state: unknown, detail?: string): void;
  invoke(appId: string, capabilityId: string, params?: object): Promise<FetchResult>;
  askEngine(path: string, fields: object): Promise<FetchResult['json']>;
  /** A file of the client's pages. */
  page(file: string, limitMs?: number): Promise<FetchResult>;
}

const MARKS: Record<ItemState, string> = { pass: '✅', pending: '⏳', fail: '❌' };
const GATEWAY_MS = 12_000;
const ENGINE_MS = 8000;
const PAGE_MS = 6000;

export function openLab(given: LabOptions): Lab {
  const options: Required<LabOptions> = {
    gateway: withoutSlash(given.gateway || 'http://127.0.0.1:18080'),
    engine: withoutSlash(given.engine || 'http://127.0.0.1:9012'),
    pages: withoutSlash(given.pages || 'http://127.0.0.1:18090'),
    collector: given.collector || 'http://127.0.0.1:2117',
    longRun: given.longRun ?? { reads: 60, everyMs: 1000 },
    patience: given.patience ?? 1,
  };
  const { ask } = gatewayAt(options.gateway, undefined, GATEWAY_MS * options.patience);
  const items: Item[] = [];
  const keys = new Map<string, string>();

  return {
    options,
    ask,
    items,
    keys,
    record(id, title, found, detail = '') {
      const state = found === 'pending' ? 'pending' : found ? 'pass' : 'fail';
      items.push({ id, title, state, detail });
      console.log(`  ${MARKS[state]} ${id} ${title}${detail && `  —  ${detail}`}`);
    },
    invoke(appId, capabilityId, params = {}) {
      const key = keys.get(appId);
      const headers: Record<string, string> = key ? { 'x-data-api-key': key } : { 'x-app-id': appId };
      return ask('POST', `/cap/${encodeURIComponent(capabilityId)}/invoke`, { body: params, headers });
    },
    async askEngine(path, fields) {
      const body = { msgId: `acc-${Date.now()}`, ...fields };
      const timeoutMs = ENGINE_MS * options.patience;
      const { json } = await replyOf(options.engine + path, { headers: engineHeaders(), body, timeoutMs });
      return json;
    },
    page: (file, limitMs = PAGE_MS) => fetchJson(`${options.pages}/${file}`, { timeoutMs: limitMs * options.patience }),
  };
}

/** A page's text; empty unless it was handed out whole. */
export async function pageText({ page }: Pick<Lab, 'page'>, file: string): Promise<string> {
  const { ok, text } = await page(file);
  return ok ? text : '';
}

/** A page's script as it was written. What the browser gets is shortened; the map beside it has the text. */
export async function scriptText(lab: Pick<Lab, 'page'>, name: string): Promise<string> {
  const map = parseJson(await pageText(lab, `js/${name}.js.map`)) as { sourcesContent?: string[] } | undefined;
  return map?.sourcesContent?.join('\n') ?? (await pageText(lab, `js/${name}.js`));
}
