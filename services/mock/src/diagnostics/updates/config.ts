import path from 'node:path';
import { isLoopbackUrl, isRecord, readJson, textOf } from '#common';
import type { RejectedFeed } from '#contracts/diagnostics';

export interface UpdateConfig {
  enabled: boolean;
  /** Addresses that know the newest release, tried in this order. None is built in. */
  feed: string[];
  /** The hosts that may be asked, in lower case. */
  allowedHosts: string[];
}

/** `config/update.json` under the environment. Feeds that may not be asked are reported, never dropped silently. */
export function readUpdateConfig(root: string): { config: UpdateConfig; rejected: RejectedFeed[] } {
  const file = readJson<Record<string, unknown>>(path.join(root, 'config', 'update.json'), {}, isRecord);
  const allowedHosts = listOf(file.allowedHosts).map((host) => host.toLowerCase());
  const feeds = listOf(process.env.DAVUDOV_UPDATE_FEED || file.feed);
  const allowed = (feed: string) => isAllowedUrl(feed, allowedHosts);
  return {
    config: { enabled: file.enabled !== false, feed: feeds.filter(allowed), allowedHosts },
    rejected: feeds.filter((feed) => !allowed(feed)).map((feed) => ({ feed, reason: 'insecure_url' })),
  };
}

/** An allowed host over https, or this machine. */
export function isAllowedUrl(address: string, allowedHosts: string[]): boolean {
  const url = URL.parse(address);
  if (url?.protocol === 'https:' && allowedHosts.includes(url.hostname)) return true;
  return (url?.protocol === 'https:' || url?.protocol === 'http:') && isLoopbackUrl(address);
}

/** A list, or one text that holds several entries. */
function listOf(value: unknown): string[] {
  const entries = Array.isArray(value) ? value : textOf(value).split(/[;,\s]+/);
  return entries.map(textOf).filter(Boolean);
}
