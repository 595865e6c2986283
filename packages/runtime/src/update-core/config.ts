import path from 'node:path';
import { isLoopbackUrl, isRecord, numberOf, readJson, textOf } from '#common';
import type { RejectedFeed } from '#contracts/updates';

export interface UpdateConfig {
  /** False turns every check off. */
  enabled: boolean;
  channel: string;
  /** Addresses that know the newest release, tried in this order. None is built in. */
  feed: string[];
  /** What a release's `downloadKey` is appended to. */
  downloadBase: string;
  /** The hosts that may be asked, in lower case. */
  allowedHosts: string[];
  checkIntervalHours: number;
  installOn: string;
  /** Checks by schedule, with the download that follows. */
  autoCheck: boolean;
  autoDownload: boolean;
}

export const DEFAULT_UPDATE_CONFIG: Readonly<UpdateConfig> = {
  enabled: true,
  channel: 'stable',
  feed: [],
  downloadBase: '',
  allowedHosts: [],
  checkIntervalHours: 6,
  installOn: 'next-launch',
  autoCheck: true,
  autoDownload: true,
};

/**
 * `config/update.json` over the defaults, and the environment over both. It never fails. Feeds that may not be asked
 * are reported, never dropped silently.
 */
export function readUpdateConfig(
  root: string,
  env: NodeJS.ProcessEnv = process.env,
): { config: UpdateConfig; rejected: RejectedFeed[] } {
  const file = readJson<Record<string, unknown>>(path.join(root, 'config', 'update.json'), {}, isRecord);
  const flag = (name: 'enabled' | 'autoCheck' | 'autoDownload') =>
    typeof file[name] === 'boolean' ? file[name] : DEFAULT_UPDATE_CONFIG[name];
  const text = (name: 'channel' | 'downloadBase' | 'installOn') => textOf(file[name]) || DEFAULT_UPDATE_CONFIG[name];
  const allowedHosts = Array.isArray(file.allowedHosts) ? listOf(file.allowedHosts.map(lowerCase)) : [];
  const feeds = listOf(textOf(env.DAVUDOV_UPDATE_FEED) || file.feed);
  const allowed = (feed: string) => isAllowedUrl(feed, { allowedHosts });
  const config: UpdateConfig = {
    enabled: flag('enabled'),
    channel: text('channel'),
    feed: feeds.filter(allowed),
    downloadBase: textOf(env.DAVUDOV_UPDATE_DOWNLOAD_BASE) || text('downloadBase'),
    allowedHosts,
    checkIntervalHours: numberOf(file.checkIntervalHours) || DEFAULT_UPDATE_CONFIG.checkIntervalHours,
    installOn: text('installOn'),
    autoCheck: flag('autoCheck') && !isOff(env.DAVUDOV_UPDATE_AUTOCHECK),
    autoDownload: flag('autoDownload') && !isOff(env.DAVUDOV_UPDATE_AUTODOWNLOAD),
  };
  const rejected = feeds.filter((feed) => !allowed(feed));
  return { config, rejected: rejected.map((feed) => ({ feed, reason: 'insecure_url' })) };
}

/** An allowed host over https, or this machine. */
export function isAllowedUrl(
  address: string,
  { allowedHosts = [], allowHttpLocalhost = true }: { allowedHosts?: string[]; allowHttpLocalhost?: boolean } = {},
): boolean {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:' && url?.protocol !== 'http:') return false;
  if (allowHttpLocalhost && isLoopbackUrl(address)) return true;
  return url.protocol === 'https:' && allowedHosts.includes(url.hostname);
}

/** A list, or one text that holds several entries. */
function listOf(value: unknown): string[] {
  const entries = Array.isArray(value) ? value : textOf(value).split(/[;,\s]+/);
  return entries.map(textOf).filter(Boolean);
}

const lowerCase = (value: unknown) => textOf(value).toLowerCase();

const isOff = (value: string | undefined) => value === '0' || value === 'false';
