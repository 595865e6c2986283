import type { AppDataUsage } from '#contracts/capability';
import type {
  CatalogCoverage,
  CatalogGaps,
  CatalogHead,
  CatalogNode,
  CatalogNodeDetail,
  CatalogSearch,
  CatalogStats,
  CatalogSystems,
  CatalogTimeline,
} from '#contracts/catalog-views';
import { type Reply, type RequestOptions, request } from '#kit';
import { askGateway, gateway, path } from '../gateway.ts';

/** The catalogue waits up to twelve seconds for the IoT engine. */
const ANSWER_MS = 20_000;

// The chat's page asks on its own origin, whose server passes the question on with the key that it holds.

/** The systems whose data the station has, the connected ones first. */
export function catalogSystems(): Promise<Reply<CatalogSystems>> {
  return askNearby('/catalog/v1/systems');
}

/** In how many stations each system is connected. */
export function catalogCoverage(): Promise<Reply<CatalogCoverage>> {
  return askNearby('/catalog/v1/coverage');
}

/** A page's server that knows of no data service answers 400. What the engine has, the gateway knows then. */
async function askNearby<T extends CatalogHead>(address: string): Promise<Reply<T>> {
  const reply = await request<T>(address);
  if (reply.status !== 400) return reply;
  const own = await ask<T>(address);
  return own.data?.available === false ? reply : own;
}

export interface CatalogViews {
  stats: CatalogStats;
  systems: CatalogSystems;
  coverage: CatalogCoverage;
  gaps: CatalogGaps;
  timeline: CatalogTimeline;
}

/** `scale` chooses among simulated networks; what is really connected has one size. */
export function catalogView<Name extends keyof CatalogViews>(
  name: Name,
  scale: string,
  signal?: AbortSignal,
): Promise<Reply<CatalogViews[Name]>> {
  return ask(path`/catalog/v1/${name}?scale=${scale}`, { signal });
}

export function catalogNode(id: string, scale: string): Promise<Reply<CatalogNodeDetail>> {
  return ask(path`/catalog/v1/node/${id}?scale=${scale}`);
}

/** Stations, lines and systems by name or code. */
export function searchCatalog(text: string, scale: string, signal?: AbortSignal): Promise<Reply<CatalogSearch>> {
  return ask(path`/catalog/v1/search?q=${text}&scale=${scale}`, { signal });
}

/** What can be asked for: systems, their device types, and of each the kinds of data. */
export function catalogNodes(scale?: string): Promise<Reply<CatalogHead & { nodes: CatalogNode[] }>> {
  return ask(scale ? path`/catalog/nodes?scale=${scale}` : '/catalog/nodes');
}

/** Which of its granted data an app has called. */
export function appDataUsage(appId: string, options: RequestOptions = {}): Promise<Reply<AppDataUsage>> {
  return ask(path`/catalog/apps/${appId}/usage`, options);
}

/** Where the list of what isn't connected can be fetched as a file. */
export function gapsUrl(format: 'csv' | 'md' | 'json', scale: string): string {
  return gateway() + path`/catalog/gaps?format=${format}&scale=${scale}`;
}

function ask<T>(address: string, options: RequestOptions = {}): Promise<Reply<T>> {
  return askGateway(address, { timeoutMs: ANSWER_MS, ...options });
}
