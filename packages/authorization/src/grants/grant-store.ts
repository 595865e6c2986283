import fs from 'node:fs';
import { asRecord, describeError, isAbsent, isRecord, replaceFile, setAside } from '#common';
import type { AppRegistration, Grant, GrantStatus, GrantUsage } from '#contracts/authorization';
import { AuthorizationConfigError } from '../fault.ts';
import { parseDate, parseInstant } from '../time/business-time.ts';
import { type CalendarTable, listCalendarIds } from '../time/calendar.ts';
import { plainText, shown } from '../values.ts';
import { AppRegistry } from './app-registry.ts';
import { normalizeGrant } from './grant.ts';

const FILE_VERSION = 1;

export interface GrantStoreOptions {
  /** Keeps the store in this file; without one it lives in memory. */
  filePath?: string | null;
  /** The calendars that windows may name, as they stand when the store is built. */
  calendars?: CalendarTable | null;
  /** False: the file is read but never written. */
  autoPersist?: boolean;
  grants?: readonly unknown[];
  apps?: readonly unknown[];
  usage?: Readonly<Record<string, unknown>>;
}

export interface GrantFilter {
  appId?: string;
  capabilityId?: string;
  status?: GrantStatus | readonly GrantStatus[];
}

export interface GrantStoreDocument {
  version: number;
  grants: Grant[];
  apps: AppRegistration[];
  usage: Record<string, GrantUsage>;
}

interface Counter {
  total: number;
  windows: Map<string, number>;
}

/**
 * The grants, how often each was used, and the registered apps. With a file, every change rewrites it whole before
 * the operation returns; one store owns one file.
 */
export class GrantStore {
  readonly filePath: string | null;
  readonly apps: AppRegistry;
  readonly #autoPersist: boolean;
  readonly #calendarIds: ReadonlySet<string> | null;
  readonly #grants = new Map<string, Grant>();
  readonly #counters = new Map<string, Counter>();
  /** The file holds something that could not be taken over, and must not be lost at the next save. */
  #fileRefused = false;

  constructor(options: GrantStoreOptions = {}) {
    this.filePath = options.filePath || null;
    this.#autoPersist = options.autoPersist !== false;
    this.#calendarIds = listCalendarIds(options.calendars);
    this.apps = new AppRegistry(options.apps ?? [], () => this.save());
    for (const grant of options.grants ?? []) this.put(grant, { silent: true });
    this.#readUsage(options.usage);
    if (this.filePath && fs.existsSync(this.filePath)) this.load();
  }

  static fromFile(filePath: string, options: Omit<GrantStoreOptions, 'filePath'> = {}): GrantStore {
    return new GrantStore({ ...options, filePath });
  }

  /** Adds a grant or replaces the one of the same id, whose counters stay. */
  put(raw: unknown, { silent = false } = {}): Grant {
    return this.putMany([raw], { silent })[0]!;
  }

  /** Stores all of the grants, or none when one is malformed. */
  putMany(raws: readonly unknown[], { silent = false } = {}): Grant[] {
    const grants = raws.map((raw) => normalizeGrant(raw, { calendarIds: this.#calendarIds }));
    for (const grant of grants) this.#grants.set(grant.grantId, grant);
    if (!silent) this.save();
    return grants;
  }

  get(grantId: unknown): Grant | undefined {
    return this.#grants.get(plainText(grantId));
  }

  has(grantId: unknown): boolean {
    return this.#grants.has(plainText(grantId));
  }

  /** Sorted by `grantId`. */
  list(filter: GrantFilter = {}): Grant[] {
    const { appId, capabilityId, status } = filter;
    const statuses = isAbsent(status) ? null : [status].flat();
    return [...this.#grants.values()]
      .filter((grant) => isAbsent(appId) || grant.appId === shown(appId))
      .filter((grant) => isAbsent(capabilityId) || grant.capabilityId === shown(capabilityId))
      .filter((grant) => !statuses || statuses.includes(grant.status))
      .sort((a, b) => (a.grantId < b.grantId ? -1 : 1));
  }

  /** Every grant of the pair, whatever its status, so that a refusal can name them all. */
  findByAppCapability(appId: string, capabilityId: string): Grant[] {
    return this.list({ appId: appId ?? '', capabilityId: capabilityId ?? '' });
  }

  remove(grantId: unknown): boolean {
    const removed = this.#delete(plainText(grantId));
    if (removed) this.save();
    return removed;
  }

  revoke(grantId: unknown, { by, at }: { by?: string | null; at?: unknown } = {}): Grant {
    const grant = this.get(grantId);
    if (!grant) throw new AuthorizationConfigError(`授权 '${shown(grantId)}' 不存在，无法吊销`);
    const revokedAt = new Date(isAbsent(at) ? Date.now() : parseInstant(at, '吊销时间')).toISOString();
    const revoked = Object.freeze({
      ...grant,
      status: 'revoked',
      revokedAt,
      revokedBy: by ? shown(by) : null,
    } as const);
    this.#grants.set(grant.grantId, revoked);
    this.save();
    return revoked;
  }

  /** Marks the active grants whose time has run out, or removes them. */
  purgeExpired(now?: unknown, { remove = false } = {}): { marked: string[]; removed: string[] } {
    const nowMs = isAbsent(now) ? Date.now() : parseInstant(now, '清理基准时间');
    const purged = [...this.#grants.values()].filter(
      ({ status, expiresAt }) => status === 'active' && expiresAt && nowMs >= parseInstant(expiresAt),
    );
    for (const grant of purged) {
      if (remove) this.#delete(grant.grantId);
      else this.#grants.set(grant.grantId, Object.freeze({ ...grant, status: 'expired' }));
    }
    if (purged.length > 0) this.save();
    const ids = purged.map((grant) => grant.grantId);
    return remove ? { marked: [], removed: ids } : { marked: ids, removed: [] };
  }

  getUsage(grantId: unknown): GrantUsage {
    return usageOf(this.#counters.get(plainText(grantId)));
  }

  /** Counts a call, in total and under its window's key, and gives the counters after it. */
  consume(grantId: unknown, { windowKey, amount }: { windowKey?: string | null; amount?: number } = {}): GrantUsage {
    const id = plainText(grantId);
    const counter = this.#counters.get(id) ?? { total: 0, windows: new Map() };
    const step = Number.isInteger(amount) && amount! > 0 ? amount! : 1;
    counter.total += step;
    const key = isAbsent(windowKey) ? '' : shown(windowKey);
    if (key) counter.windows.set(key, (counter.windows.get(key) ?? 0) + step);
    this.#counters.set(id, counter);
    this.save();
    return usageOf(counter);
  }

  resetUsage(grantId: unknown): void {
    this.#counters.delete(plainText(grantId));
    this.save();
  }

  /** Forgets the window counts of the days before a date, and tells how many there were. Totals stay. */
  pruneUsageBefore(date: unknown): number {
    const first = parseDate(date, 'pruneUsageBefore 日期');
    let pruned = 0;
    for (const { windows } of this.#counters.values()) {
      for (const key of windows.keys()) if (key < first && windows.delete(key)) pruned++;
    }
    if (pruned > 0) this.save();
    return pruned;
  }

  toJSON(): GrantStoreDocument {
    const usage = Object.fromEntries([...this.#counters].map(([id, counter]) => [id, usageOf(counter)]));
    return { version: FILE_VERSION, grants: this.list(), apps: this.apps.list(), usage };
  }

  save(): void {
    if (!this.filePath || !this.#autoPersist) return;
    if (this.#fileRefused && fs.existsSync(this.filePath)) setAside(this.filePath);
    this.#fileRefused = false;
    const document = { savedAt: new Date().toISOString(), ...this.toJSON() };
    replaceFile(this.filePath, `${JSON.stringify(document, null, 2)}\n`);
  }

  /** Takes over the file in place of the grants and counters held so far. When that fails, the store holds none. */
  load(): this {
    if (!this.filePath) throw new AuthorizationConfigError('未配置 filePath，无法 load');
    this.#clear();
    this.#fileRefused = true;
    const document = readDocument(this.filePath);
    try {
      this.putMany(entriesOf(document, 'grants'), { silent: true });
      for (const app of entriesOf(document, 'apps')) this.apps.register(app, { silent: true });
      this.#readUsage(document.usage);
    } catch (error) {
      this.#clear();
      throw new AuthorizationConfigError(`授权文件校验失败：${describeError(error)}`);
    }
    this.#fileRefused = false;
    return this;
  }

  #readUsage(usage: unknown): void {
    if (isAbsent(usage)) return;
    if (!isRecord(usage)) throw new AuthorizationConfigError('usage 必须是对象');
    for (const [id, given] of Object.entries(usage)) {
      const { total, windows } = asRecord(given);
      const counts = Object.entries(asRecord(windows));
      this.#counters.set(id, {
        total: countOf(total),
        windows: new Map(counts.map(([key, count]) => [key, countOf(count)])),
      });
    }
  }

  #delete(grantId: string): boolean {
    if (!this.#grants.delete(grantId)) return false;
    this.#counters.delete(grantId);
    return true;
  }

  #clear(): void {
    this.#grants.clear();
    this.#counters.clear();
  }
}

function usageOf(counter: Counter | undefined): GrantUsage {
  return { total: counter?.total ?? 0, windows: Object.fromEntries(counter?.windows ?? []) };
}

function countOf(value: unknown): number {
  return Number(value) || 0;
}

function readDocument(file: string): Record<string, unknown> {
  let text: string;
  try {
    text = fs.readFileSync(file, 'utf8');
  } catch (error) {
    throw new AuthorizationConfigError(`读取授权文件失败：${describeError(error)}`);
  }
  let document: unknown;
  try {
    document = JSON.parse(text);
  } catch (error) {
    throw new AuthorizationConfigError(`授权文件不是合法 JSON：${file}（${describeError(error)}）`);
  }
  if (!isRecord(document)) throw new AuthorizationConfigError(`授权文件内容非法：${file}`);
  const { version } = document;
  if (version !== undefined && version !== FILE_VERSION) {
    throw new AuthorizationConfigError(`授权文件版本不支持：${shown(version)}（本包支持 ${FILE_VERSION}）`);
  }
  return document;
}

function entriesOf(document: Record<string, unknown>, member: 'grants' | 'apps'): unknown[] {
  const entries = document[member] ?? [];
  if (Array.isArray(entries)) return entries;
  throw new AuthorizationConfigError(`${member} 必须是数组`);
}
