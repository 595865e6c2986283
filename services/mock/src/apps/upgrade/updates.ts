import { compareVersions, type FetchResult, recordsIn, textOf, withoutSlash } from '#common';
import type { UpdateCheck } from '#contracts/app-work';
import type { AppUpdateInfo } from '#contracts/apps';
import { askService } from '#contracts/ask-service';
import { publicApp } from '#contracts/market-apps';
import { activeServiceProfile } from '#profile';
import * as variables from '../../variables.ts';
import { findApp, listApps } from '../folders.ts';
import { type LocalApp, localFacts } from './local-app.ts';

const USUAL_MARKET = 'http://127.0.0.1:8091';

/** The market that apps are upgraded from. */
export function upgradeMarket(): string {
  return withoutSlash(variables.marketBase() || activeServiceProfile().profile.center.base || USUAL_MARKET);
}

/** What the market lists of a version. */
export interface PublishedVersion {
  version: string;
  size: number | null;
  sha256: string | null;
  status: string;
}

export type Latest =
  { offline: true; message: string } | { offline: false; latest: PublishedVersion | null; error?: string };

/** The version that was published last, by the time of its upload. */
export async function latestPublished(appId: string): Promise<Latest> {
  const reply = await askService(upgradeMarket(), publicApp, { appId }, null, { timeoutMs: 4000 });
  if (reply.error) return { offline: true, message: offlineMessage(reply) };
  if (!reply.ok || !Array.isArray(reply.data.versions)) {
    return { offline: false, latest: null, error: `market_http_${reply.status}` };
  }
  const published = recordsIn(reply.data.versions).filter(({ status }) => status === 'published');
  const times = published.map(({ uploadedAt }) => textOf(uploadedAt));
  const newest = published[times.lastIndexOf(times.toSorted().at(-1) ?? '')];
  return { offline: false, latest: newest ? versionOf(newest) : null };
}

export function offlineMessage({ error, detail }: Pick<FetchResult, 'error' | 'detail'>): string {
  return `当前离线（市场不可达：${detail || error}）`;
}

function versionOf({ version, size, sha256, status }: Record<string, unknown>): PublishedVersion {
  return {
    version: textOf(version),
    size: typeof size === 'number' ? size : null,
    sha256: textOf(sha256) || null,
    status: textOf(status),
  };
}

/**
 * Whether a version that the market has published is one to have. For an app that the user develops it must be above the
 * adopted one: what is published lies behind it for as long as the next version is in review.
 */
export function isUpgrade({ version, adopted }: LocalApp, published: string): boolean {
  return adopted ? compareVersions('numbers')(published, version) > 0 : published !== version;
}

/** Compares the apps of the workspace, or one of them, with what the market has published. It changes nothing. */
export async function checkUpdates(wanted: { appId?: string; name?: string } = {}): Promise<UpdateCheck> {
  const one = wanted.name ? findApp(wanted.name) : null;
  const chosen = wanted.name ? (one ? [one] : []) : listApps();
  const apps: AppUpdateInfo[] = [];
  let silence: Latest | null = null; // whoever waits for a list should wait for a silent market once
  for (const app of chosen.map(localFacts)) {
    const appId = wanted.appId || app.appId;
    const found: Latest = silence ?? (await latestPublished(appId));
    if (found.offline) silence = found;
    apps.push(compare(app, appId, found));
  }
  return {
    offline: apps.length > 0 && apps.every((app) => app.offline),
    count: apps.length,
    apps,
    market: variables.marketBase() || USUAL_MARKET,
  };
}

function compare(app: LocalApp, appId: string, found: Latest): AppUpdateInfo {
  const about = { name: app.name, appId, localVersion: app.version };
  if (found.offline) return { ...about, offline: true, message: found.message };
  const { version = null, size = null, sha256 = null, status = null } = found.latest ?? {};
  const updateAvailable = version !== null && isUpgrade(app, version);
  return { ...about, latestVersion: version, updateAvailable, size, sha256, status, offline: false };
}
