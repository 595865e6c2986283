import { setTimeout as wait } from 'node:timers/promises';
import { type DevicePlace, identityOf } from '#capability';
import { asRecord, isRecord, recordsIn } from '#common';
import { type AskStrictly, inParallel } from './engine.ts';
import { countSetting } from './limits.ts';
import { cachedPoints, maxDevices, rememberPoints, saveCache } from './points-cache.ts';

/** How many points a device has, and how many of them are of good quality. */
export interface PointCount {
  total: number;
  good: number;
  /** Taken from an earlier count, which may be past its time. */
  cached?: boolean;
  stale?: boolean;
  /** Not known at all. */
  failed?: boolean;
  /** There are too many devices to ask each. */
  skipped?: boolean;
}

export interface CountRun {
  /** One for each device. */
  counts: PointCount[];
  fetched: number;
  cached: number;
  failed: number;
  skipped: boolean;
  /** The most devices that are asked, when there are more. */
  limit: number | null;
}

const PAUSE_MS = 300;

/** The engine tells points device by device only, so each count is kept for a day. */
export async function countPoints(devices: DevicePlace[], ask: AskStrictly): Promise<CountRun> {
  const run: CountRun = { counts: [], fetched: 0, cached: 0, failed: 0, skipped: false, limit: null };
  const limit = maxDevices();
  if (devices.length > limit) {
    return { ...run, counts: devices.map(() => ({ total: 0, good: 0, skipped: true })), skipped: true, limit };
  }
  await inParallel(devices, countSetting('REAL_PROPS_CONCURRENCY', 4), async (device, index) => {
    run.counts[index] = await countOne(device, run, ask);
  });
  if (run.fetched > 0) saveCache();
  return run;
}

/** What is known while the devices are still being asked. None has failed yet. */
export function countsSoFar(devices: DevicePlace[]): CountRun {
  const counts = devices.map(({ deviceCode }) => lastCount(deviceCode));
  const cached = counts.filter((count) => count.cached).length;
  return { counts, fetched: 0, cached, failed: 0, skipped: false, limit: null };
}

async function countOne(device: DevicePlace, run: CountRun, ask: AskStrictly): Promise<PointCount> {
  const { deviceCode } = device;
  const known = cachedPoints(deviceCode);
  if (known && !known.stale) {
    run.cached++;
    return { total: known.points, good: known.good, cached: true };
  }
  const reply = await propertiesOf(device, ask);
  if (!reply) {
    run.failed++;
    return lastCount(deviceCode);
  }
  const properties = recordsIn(reply.deviceProperties).flatMap((group) => recordsIn(group.properties));
  const good = properties.filter(({ quality }) => asRecord(quality).code === 'good').length;
  rememberPoints(deviceCode, properties.length, good);
  run.fetched++;
  return { total: properties.length, good };
}

function lastCount(deviceCode: string): PointCount {
  const known = cachedPoints(deviceCode);
  if (!known) return { total: 0, good: 0, failed: true };
  return { total: known.points, good: known.good, cached: true, ...(known.stale ? { stale: true } : {}) };
}

async function propertiesOf(device: DevicePlace, ask: AskStrictly): Promise<Record<string, unknown> | null> {
  const attempts = countSetting('REAL_PROPS_RETRIES', 2);
  for (let attempt = 1; attempt <= attempts; attempt++) {
    try {
      const reply = await ask('/engine/properties', identityOf(device));
      if (isRecord(reply)) return reply;
    } catch {
      if (attempt < attempts) await wait(PAUSE_MS * attempt);
    }
  }
  return null;
}
