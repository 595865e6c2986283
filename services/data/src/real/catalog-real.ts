import { setTimeout as wait } from 'node:timers/promises';
import { devicesIn } from '#capability';
import { asRecord, describeError, textOf } from '#common';
import type { CatalogSummary } from '#contracts/catalog';
import { withinTime } from '../time-limit.ts';
import { engineChannel, strictly } from './engine.ts';
import { numberSetting } from './limits.ts';
import { countPoints, countsSoFar } from './points.ts';
import { build, type CatalogDevice, emptySummary, type RealCatalog } from './summary.ts';

export { emptySummary, type RealCatalog };

const EMPTY_ENGINE =
  '物联组件返回了空目录（projects 为空）。这不是"没有数据"，而是上游这次没给；请核对 Engine 状态后刷新。';
const PAUSE_MS = 400;
const ENGINE_LIMIT_MS = 15_000;
/** Gateways and pages give up after 15 silent seconds. */
const REPLY_LIMIT_MS = 12_000;

/** A catalogue on its way. */
interface Build {
  since: number;
  done: Promise<RealCatalog>;
  /** Known before their points are. */
  devices: CatalogDevice[];
}

let known: { at: number; catalog: RealCatalog } | null = null;
let current: Build | null = null;
let following: Promise<RealCatalog> | null = null;
let lastError: string | null = null;

const ask = strictly(engineChannel('qz-cat', ENGINE_LIMIT_MS));

/**
 * What the engine has, which is asked again after a few minutes, or at once by `force`. Whoever comes while a catalogue
 * is being built gets that one; with `force` the next one, which all who wait for it share. Fails when the engine can't
 * be read.
 *
 * Nobody waits longer than `limitMs`: while points are still being counted the last known ones serve.
 */
export async function realCatalog(force = false, limitMs = REPLY_LIMIT_MS): Promise<RealCatalog> {
  const lifetimeMs = numberSetting('CATALOG_REAL_TTL', 300) * 1000;
  if (!force && known && performance.now() - known.at < lifetimeMs) return known.catalog;
  if (force && current) return withinTime(afterCurrent(current), limitMs, soFar);
  const { done, since } = current ?? begin();
  return withinTime(done, Math.max(0, since + limitMs - performance.now()), soFar);
}

/** The catalogue is to be read anew. */
export function invalidate(): void {
  known = null;
}

export function rememberError(error: unknown): CatalogSummary {
  lastError = describeError(error);
  return emptySummary(lastError);
}

/** Why the engine couldn't be read; null since it last could. */
export function lastRealError(): string | null {
  return lastError;
}

function begin(): Build {
  const started: Build = { since: performance.now(), done: Promise.resolve({} as RealCatalog), devices: [] };
  current = started;
  started.done = read(started).finally(() => {
    if (current === started) current = null;
  });
  return started;
}

function afterCurrent({ done }: Build): Promise<RealCatalog> {
  following ??= done
    .catch(() => {})
    .then(() => {
      following = null;
      return (current ?? begin()).done;
    });
  return following;
}

async function read(progress: Pick<Build, 'devices'>): Promise<RealCatalog> {
  let devices = await devicesOfEngine();
  if (devices.length === 0) {
    await wait(PAUSE_MS);
    devices = await devicesOfEngine();
  }
  progress.devices = devices;
  const catalog = build(devices, await countPoints(devices, ask));
  lastError = null;
  if (devices.length > 0) known = { at: performance.now(), catalog };
  else Object.assign(catalog.summary, { note: 'engine_returned_empty', definition: EMPTY_ENGINE });
  return catalog;
}

function soFar(): RealCatalog {
  const devices = current?.devices ?? [];
  if (devices.length === 0) throw new Error('engine /engine/catalog unreachable: timeout');
  const catalog = build(devices, countsSoFar(devices));
  catalog.summary.catalog.pointsPartial = true;
  return catalog;
}

async function devicesOfEngine(): Promise<CatalogDevice[]> {
  const catalog = asRecord(await ask('/engine/catalog'));
  return devicesIn(catalog, ({ online, description }) => ({ online: Boolean(online), description })).map(asTexts);
}

/** Codes may come as numbers, and names not at all. */
function asTexts({ online, ...texts }: Omit<CatalogDevice, 'description'> & { description: unknown }): CatalogDevice {
  const fields = Object.entries(texts).map(([name, value]) => [name, textOf(value)]);
  return { ...Object.fromEntries(fields), online };
}
