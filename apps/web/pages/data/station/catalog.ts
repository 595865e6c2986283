import type { Call } from '#contracts/call';
import * as capability from '#contracts/capability';
import * as calls from '#contracts/catalog-views';
import { type Reply, type RequestOptions, request } from '#kit';
import { askGateway, gateway, path } from '../gateway.ts';

/** The catalogue waits up to twelve seconds for the IoT engine. */
const ANSWER_MS = 20_000;

// The chat's page asks on its own origin, whose server passes the question on with the key that it holds.
export const catalogSystems = () => askNearby(calls.catalogSystems);
export const catalogCoverage = () => askNearby(calls.catalogCoverage);

/** A page's server that knows of no data service answers 400. What the engine has, the gateway knows then. */
async function askNearby<Given extends calls.CatalogHead>(
  call: Call<calls.CatalogChoice, Given>,
): Promise<Reply<Given>> {
  const reply = await request<Given>(call.path);
  if (reply.status !== 400) return reply;
  const own = await askGateway(call, {}, {}, { timeoutMs: ANSWER_MS });
  return own.data?.available === false ? reply : own;
}

/** What the catalogue's page shows at once. */
export interface CatalogViews {
  stats: calls.CatalogStats;
  systems: calls.CatalogSystems;
  coverage: calls.CatalogCoverage;
  gaps: calls.CatalogGaps;
  timeline: calls.CatalogTimeline;
}

const VIEWS: { [Name in keyof CatalogViews]: Call<calls.CatalogChoice, CatalogViews[Name]> } = {
  stats: calls.catalogStats,
  systems: calls.catalogSystems,
  coverage: calls.catalogCoverage,
  gaps: calls.catalogGaps,
  timeline: calls.catalogTimeline,
};

export function catalogView<Name extends keyof CatalogViews>(
  name: Name,
  scale: string,
  signal?: AbortSignal,
): Promise<Reply<CatalogViews[Name]>> {
  return askGateway(VIEWS[name], {}, { scale }, { timeoutMs: ANSWER_MS, signal });
}

export const catalogNode = (id: string, scale: string) =>
  askGateway(calls.catalogNode, { id }, { scale }, { timeoutMs: ANSWER_MS });
export const searchCatalog = (q: string, scale: string, signal?: AbortSignal) =>
  askGateway(calls.searchCatalog, {}, { q, scale }, { timeoutMs: ANSWER_MS, signal });
export const catalogNodes = (scale?: string) => askGateway(calls.catalogNodes, {}, { scale }, { timeoutMs: ANSWER_MS });

export const appDataUsage = (appId: string, options: Pick<RequestOptions, 'timeoutMs' | 'signal'> = {}) =>
  askGateway(capability.appDataUsage, { appId }, null, { timeoutMs: ANSWER_MS, ...options });

/** Where the list of what isn't connected can be fetched as a file. */
export function gapsUrl(format: 'csv' | 'md' | 'json', scale: string): string {
  return gateway() + path`/catalog/gaps?format=${format}&scale=${scale}`;
}
