import fs from 'node:fs';
import path from 'node:path';
import { breather, compareVersions, deepFreeze, newestFirst } from '#common';
import { isValidAppId } from '#contracts/manifest';
import type { AppSummary, VersionMeta } from '#contracts/market-apps';
import { appFolder } from './places.ts';
import { readRecords } from './records.ts';
import { summaryOf } from './summaries.ts';

/** Orders versions: `1.0.0-rc.1` follows `1.0.0`. */
export const compareVersion = compareVersions('text');

interface KnownApp {
  metas: VersionMeta[];
  summary: AppSummary;
  /** When something in its folder was last replaced. */
  changedMs: number;
  /** Whether that was long enough before it was read: a change within the same tick of the clock leaves no trace. */
  settled: boolean;
}

const CLOCK_TICK_MS = 50;
const known = new Map<string, KnownApp>();

/**
 * Every app, the one with the latest upload first. Records are replaced, never written in place, so an app whose folder
 * hasn't changed needs no second look.
 */
export async function listApps(dataRoot: string): Promise<AppSummary[]> {
  const entries = await fs.promises.readdir(path.join(dataRoot, 'artifacts'), { withFileTypes: true }).catch(() => []);
  const pause = breather();
  const apps: AppSummary[] = [];
  for (const entry of entries) {
    if (!entry.isDirectory() || !isValidAppId(entry.name)) continue;
    const app = unchanged(appFolder(dataRoot, entry.name)) ?? look(dataRoot, entry.name);
    if (app) apps.push(app);
    await pause();
  }
  return apps.sort(newestFirst(({ updatedAt }) => updatedAt));
}

/** Looks at each of its records, so that it also finds what somebody has edited in place. */
export async function getApp(dataRoot: string, appId: string): Promise<AppSummary | null> {
  return isValidAppId(appId) ? look(dataRoot, appId) : null;
}

function unchanged(folder: string): AppSummary | null {
  const app = known.get(folder);
  return app?.settled && app.changedMs === changeTime(folder) ? app.summary : null;
}

function look(dataRoot: string, appId: string): AppSummary | null {
  const folder = appFolder(dataRoot, appId);
  const changedMs = changeTime(folder);
  const settled = Date.now() - changedMs > CLOCK_TICK_MS;
  const metas = readRecords(dataRoot, appId).sort((a, b) => compareVersion(b.version, a.version));
  const last = known.get(folder);
  if (metas.length === 0) {
    known.delete(folder);
    return null;
  }
  const same = last?.metas.length === metas.length && metas.every((meta, i) => meta === last.metas[i]);
  const summary = same ? last.summary : deepFreeze(summaryOf(appId, metas));
  known.set(folder, { metas, summary, changedMs, settled });
  return summary;
}

/** 0 for a folder that is gone. */
function changeTime(folder: string): number {
  return fs.statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0;
}
