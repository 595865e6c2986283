/*
 * Keeps the last point count of each device in memory, backed by a JSON file. `loadCache` hands
 * out the one shared object, which `rememberPoints` changes in place; only `saveCache` writes it,
 * so it has to follow for new counts to outlive the process. Old counts are marked as stale, not
 * removed, so that they can still serve when a device doesn't answer.
 */
import path from 'node:path';
import { asRecord, describeError, installPath, isRecord, readJson, replaceFile } from '#common';
import { countSetting, numberSetting } from './limits.ts';

/** What was counted on one device, and when, in milliseconds since 1970. */
export interface CountedPoints {
  points: number;
  good: number;
  at: number;
}

export interface PointsCache {
  version: number;
  devices: Record<string, CountedPoints>;
}

const HOUR_MS = 3_600_000;
let known: { file: string; cache: PointsCache } | null = null;

/**
 * A file named in the environment wins over the workspace, and that over the installation folder.
 */
export function cacheFile(): string {
  const { CATALOG_POINTS_FILE: named, DAVUDOV_WORKSPACE: workspace } = process.env;
  if (named) return path.resolve(named);
  return workspace ? path.join(workspace, 'catalog-points.json') : installPath('var', 'catalog-points.json');
}

/** Read once; from then on it lives in memory. */
export function loadCache(): PointsCache {
  const file = cacheFile();
  // When the settings name another file, its content replaces the cache in memory, along with
  // counts not yet saved.
  if (known?.file !== file) known = { file, cache: readCache(file) };
  return known.cache;
}

/** Never fails: the counts can be made again. */
export function saveCache(): void {
  try {
    replaceFile(cacheFile(), `${JSON.stringify(loadCache(), null, 2)}\n`, { flush: false });
  } catch (error) {
    console.warn(`[data/catalog] 点位缓存写不进去（只留在内存里）：${describeError(error)}`);
  }
}

export function cachedPoints(deviceCode: string): (CountedPoints & { stale?: boolean }) | null {
  const found = loadCache().devices[deviceCode];
  if (!found) return null;
  // With a lifetime of 0 hours a count is fresh only within the millisecond in which it was made.
  const isFresh = Date.now() - found.at <= lifetimeHours() * HOUR_MS;
  // The mark goes on a copy, so it never gets into the cache or its file.
  return isFresh ? found : { ...found, stale: true };
}

export function rememberPoints(deviceCode: string, points: number, good: number): void {
  loadCache().devices[deviceCode] = { points, good, at: Date.now() };
}

/** Above it no points are counted. */
export function maxDevices(): number {
  // Zero is allowed and turns counting off as soon as there is one device.
  return countSetting('CATALOG_POINTS_MAX', 5000, 0);
}

export function ttlHours(): number {
  // Rounded to whole hours, so 0.4 gives 0 although counts then stay fresh for 24 minutes.
  return Math.round(lifetimeHours());
}

function lifetimeHours(): number {
  return numberSetting('CATALOG_POINTS_TTL_HOURS', 24);
}

/**
 * A missing or unreadable part gives an empty cache, and a damaged entry is left out without
 * losing the others.
 */
function readCache(file: string): PointsCache {
  const found = asRecord(readJson<unknown>(file, null));
  const devices: PointsCache['devices'] = Object.create(null); // a device may have any code
  for (const [code, counted] of Object.entries(asRecord(found.devices)))
    if (isCounted(counted)) devices[code] = counted;
  return { version: typeof found.version === 'number' ? found.version : 1, devices };
}

function isCounted(value: unknown): value is CountedPoints {
  return isRecord(value) && [value.points, value.good, value.at].every(Number.isFinite);
}
