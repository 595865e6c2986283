/*
 * Fetches the plugin catalogue together with its signature and hands it out only once that
 * signature fits the bytes received. An accepted catalogue is also written to the cache, and a
 * later fetch that throws is answered from there, marked as cached. A catalogue that arrives but
 * fails its checks is a returned failure, so it neither reaches the cache nor falls back on it.
 */
import { isRecord, parseJson, readJson, replaceFile, transportCode, withoutSlash } from '#common';
import type { PluginIndex } from '#contracts/plugins';
import { downloadBytes } from './download.ts';
import { failure, type MarketFailure } from './failure.ts';
import { marketPaths } from './paths.ts';
import { verifyBuffer } from './trust.ts';

export interface MarketConfig {
  base: string;
  /** Hosts from which packages may be downloaded. */
  hosts: string[];
  indexUrl: string;
  sigUrl: string;
}

export function marketConfig(): MarketConfig {
  // Unset gives an empty base, hence `/index.json`, which `download` refuses as no full address.
  const base = withoutSlash((process.env.PLUGIN_MARKET_BASE ?? '').trim());
  // ` A.example, ,b.example` becomes `a.example` and `b.example`. Lower case matters because
  // `urlAllowed` compares with a lower-cased host name; an empty list allows no host.
  const hosts = (process.env.PLUGIN_MARKET_HOSTS ?? '')
    .split(',')
    .map((host) => host.trim().toLowerCase())
    .filter(Boolean);
  return { base, hosts, indexUrl: `${base}/index.json`, sigUrl: `${base}/index.json.sig` };
}

export type FetchedIndex = { ok: true; index: PluginIndex; cached: boolean; fetchedAt: string } | MarketFailure;

interface CachedIndex {
  fetchedAt: string;
  index: PluginIndex;
  sig: string;
}

const DOWNLOAD_MS = 15_000;

/**
 * The signed catalogue. Only when it can't be fetched does the last verified one stand in; one whose signature fails
 * closes the market.
 */
export async function fetchIndex({
  root,
  timeoutMs = DOWNLOAD_MS,
  fetchImpl = (url) => download(url, timeoutMs),
}: {
  root: string;
  timeoutMs?: number;
  fetchImpl?: (url: string) => Promise<Uint8Array>;
}): Promise<FetchedIndex> {
  const { indexUrl, sigUrl } = marketConfig();
  try {
    // Both or nothing: if either request fails, the catch below turns to the cache.
    const [bytes, signature] = await Promise.all([fetchImpl(indexUrl), fetchImpl(sigUrl)]);
    return acceptIndex(root, bytes, Buffer.from(signature).toString().trim());
  } catch (error) {
    const stored = readCachedIndex(root);
    if (stored) return { ok: true, index: stored.index, cached: true, fetchedAt: stored.fetchedAt };
    return failure('market_unavailable', transportCode(error));
  }
}

async function download(url: string, timeoutMs: number): Promise<Uint8Array> {
  // Thrown, not returned, so that `fetchIndex` can still offer the cached catalogue.
  if (!URL.canParse(url)) throw new Error('还没有配置插件市场地址');
  return downloadBytes(url, { timeoutMs });
}

function acceptIndex(root: string, bytes: Uint8Array, sig: string): FetchedIndex {
  // The signature covers the raw bytes, so it is checked before they are decoded and parsed.
  const verified = verifyBuffer(root, bytes, sig);
  if (!verified.ok) return failure(verified.error, 'index.json 验签失败，市场不可用');
  const index = parseJson(Buffer.from(bytes).toString());
  if (!isRecord(index)) return failure('bad_index_json');
  const fetchedAt = new Date().toISOString();
  replaceFile(marketPaths(root).indexCache, JSON.stringify({ fetchedAt, index, sig } satisfies CachedIndex));
  return { ok: true, index, cached: false, fetchedAt };
}

/** The last verified catalogue. */
export function readCachedIndex(root: string): CachedIndex | null {
  return readJson<CachedIndex | null>(
    marketPaths(root).indexCache,
    null,
    (found) => isRecord(found) && isRecord(found.index),
  );
}
