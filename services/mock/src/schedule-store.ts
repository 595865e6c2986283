import {
  asRecord,
  countWithin,
  cutUnits,
  type DocumentStore,
  documentStore,
  installPath,
  isRecord,
  numberOf,
  textOf,
} from '#common';
import type { ScheduleItem, ScheduleStatus, ScheduleTiming } from '#contracts/schedules';
import type { Damaged } from '#contracts/settings';
import { INTERVAL_MAX, isTimeZone } from './schedule-cron.ts';
import { damageOf } from './settings/damage.ts';
import * as variables from './variables.ts';

export const MAX_ITEMS = 100;
export const NAME_MAX = 120;
const USUAL_MINUTES = 30;
const LAST_INSTANT = 8.64e15;
const STATUSES: ScheduleStatus[] = ['pending', 'missed', 'ok', 'failed'];

/** All scheduled tasks of the client, in the order of their creation. */
export interface ScheduleDocument {
  version: 1;
  /** ISO time; empty when nothing was ever written. */
  updatedAt: string;
  items: ScheduleItem[];
}

let cached: ScheduleDocument | null = null;

export function schedulesPath(): string {
  return variables.schedulesFile() || installPath('var', 'schedules.json');
}

/** The document, read from its file once. */
export function loadSchedules(): ScheduleDocument {
  cached ??= scheduleFile().read();
  return cached;
}

/** Replaces all tasks. A file that could not be read is kept beside the new one. */
export function persistSchedules({ items }: Pick<ScheduleDocument, 'items'>): ScheduleDocument {
  const updatedAt = new Date().toISOString();
  const written: ScheduleDocument = { version: 1, updatedAt, items: items.slice(0, MAX_ITEMS) };
  scheduleFile().write(written);
  cached = written;
  return written;
}

export function findSchedule(id: string): ScheduleItem | null {
  return loadSchedules().items.find((item) => item.id === id) ?? null;
}

/** Replaces the task with the same id, or adds one at the end. */
export function upsertSchedule(item: ScheduleItem): ScheduleDocument {
  const { items } = loadSchedules();
  const known = items.some(({ id }) => id === item.id);
  return persistSchedules({
    items: known ? items.map((stored) => (stored.id === item.id ? item : stored)) : [...items, item],
  });
}

export function removeSchedule(id: string): { removed: boolean; doc: ScheduleDocument } {
  const doc = loadSchedules();
  const items = doc.items.filter((item) => item.id !== id);
  const removed = items.length < doc.items.length;
  return { removed, doc: removed ? persistSchedules({ items }) : doc };
}

export function newScheduleId(): string {
  return freeId(loadSchedules().items.length, (id) => findSchedule(id) !== null);
}

function freeId(count: number, isTaken: (id: string) => boolean): string {
  let number = count + 1;
  while (isTaken(`s${number}`)) number++;
  return `s${number}`;
}

export function scheduleDamage(): Damaged {
  return damageOf(schedulesPath(), '里面的任务都不会执行', (found) => schedulesIn(found) !== null);
}

/** Makes the next reader look at the file again. */
export function resetScheduleCache(): void {
  cached = null;
}

function scheduleFile(): DocumentStore<ScheduleDocument> {
  const file = schedulesPath();
  const onDamage = (fault: string) =>
    console.warn(
      `[davudov-schedule] schedules.json ${fault ? '读取失败' : '结构不对'}，按空清单启动：${fault || file}`,
    );
  return documentStore(file, schedulesIn, { damaged: 'set-aside', onDamage });
}

function schedulesIn(found: unknown = { items: [] }): ScheduleDocument | null {
  if (!isRecord(found) || !Array.isArray(found.items)) return null;
  const items = found.items.map(normalizeItem).filter((item) => item !== null);
  return { version: 1, updatedAt: textOf(found.updatedAt), items: withOwnIds(items.slice(0, MAX_ITEMS)) };
}

/** Who copies a task in the file may forget its id, and every change to one of the two would replace the other. */
function withOwnIds(items: ScheduleItem[]): ScheduleItem[] {
  const taken = new Set(items.map(({ id }) => id));
  const seen = new Set<string>();
  return items.map((item) => {
    const id = seen.has(item.id) ? freeId(items.length, (id) => taken.has(id)) : item.id;
    taken.add(id);
    seen.add(id);
    return { ...item, id };
  });
}

/** A stored task with its damaged members set right; null when it lacks what makes it one. */
function normalizeItem(raw: unknown): ScheduleItem | null {
  if (!isRecord(raw)) return null;
  const [id, name, prompt] = [textOf(raw.id), cutUnits(textOf(raw.name), NAME_MAX), textOf(raw.prompt)];
  if (!id || !name || !prompt) return null;
  const timezone = textOf(raw.timezone) || 'Asia/Shanghai';
  return {
    id,
    name,
    prompt,
    ...timingOf(raw),
    timezone,
    enabled: raw.enabled !== false,
    createdAt: instantOf(raw.createdAt),
    updatedAt: instantOf(raw.updatedAt),
    nextAt: isTimeZone(timezone) ? instantOf(raw.nextAt) : 0,
    lastRunAt: instantOf(raw.lastRunAt),
    lastStatus: STATUSES.find((status) => status === raw.lastStatus) ?? '',
    lastResult: textOf(raw.lastResult),
    anchorAt: instantOf(raw.anchorAt),
    pending: waitingOf(raw.pending),
    missed: waitingOf(raw.missed),
  };
}

function timingOf({ kind, everyMinutes, expression }: Record<string, unknown>): ScheduleTiming {
  if (kind !== 'every') return { kind: 'cron', expression: textOf(expression) };
  return { kind, everyMinutes: countWithin(everyMinutes, USUAL_MINUTES, INTERVAL_MAX) };
}

function waitingOf(raw: unknown): { at: number } | null {
  const at = instantOf(asRecord(raw).at);
  return at ? { at } : null;
}

/** A moment that a calendar can show; 0 for anything else. */
export function instantOf(value: unknown): number {
  const at = Math.trunc(numberOf(value));
  return at > 0 && at <= LAST_INSTANT ? at : 0;
}
