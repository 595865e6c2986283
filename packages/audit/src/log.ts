import { randomUUID } from 'node:crypto';
import { appendLine, describeError, type RotationOptions, rotateIfNeeded } from '#common';
import {
  type AuditEntry,
  type AuditInput,
  type AuditOutcome,
  type AuditQuery,
  type AuditStats,
  OUTCOMES,
} from '#contracts/audit';
import { chainHash, ZERO_HASH } from './chain.ts';
import { openCall, takeOpenCalls } from './open-calls.ts';
import { countBy, findEntries } from './queries.ts';
import { findTail, readNewest, type Tail, writeHead } from './stored.ts';

export interface AuditLogOptions {
  file: string;
  /** Most entries held in memory, for queries and statistics. */
  memoryLimit?: number;
  onWarn?: (message: string) => void;
  rotate?: RotationOptions;
  /** Whether each entry carries the hash of the one before it. */
  chain?: boolean;
  /** Where the end of the chain is remembered. */
  chainFile?: string;
}

/** An append-only log of capability calls and administrative actions. One process writes each log. */
export interface AuditLog {
  readonly file: string;
  /** Reads the newest entries of the file, once. Every other operation does so itself. */
  load(): void;
  /** Records one entry and gives it back. A failed write only warns: it never disturbs what is being recorded. */
  append(input: AuditInput): AuditEntry;
  /**
   * Notes a call before it is sent, for the case that this process is killed before it can record it. Gives back what
   * forgets the note; its `traceId` has to be that of the entry.
   */
  note(call: AuditInput): () => void;
  /** Records the calls that a killed process has left noted. Only for a process that writes the log alone. */
  enterNoted(): void;
  /** Matching entries, newest first. */
  query(filter?: AuditQuery): AuditEntry[];
  /** Counts the entries held in memory, or those of them that match. */
  stats(filter?: AuditQuery): AuditStats;
  size(): number;
}

export function createAuditLog(options: AuditLogOptions): AuditLog {
  const { file, memoryLimit = 5000, onWarn = () => {}, rotate, chain = true } = options;
  if (!file) throw new Error('createAuditLog: file 必填');
  const headFile = options.chainFile || `${file}.head`;
  let index: AuditEntry[] = [];
  let dropped = 0;
  let tail: Tail = { seq: 0, hash: ZERO_HASH };
  let loaded = false;

  function load(): void {
    if (loaded) return;
    loaded = true;
    try {
      ({ entries: index, older: dropped } = readNewest(file, memoryLimit, onWarn));
    } catch (error) {
      onWarn(`审计文件读取失败: ${describeError(error)}`); // a bad disk; the head file still carries the chain on
    }
    if (chain) tail = findTail(headFile, index) ?? tail;
  }

  function append(input: AuditInput): AuditEntry {
    load();
    let entry = entryOf(input);
    try {
      const isNew = rotateIfNeeded(file, rotate) !== null;
      if (chain) {
        if (isNew) writeHead(headFile, { ...tail, at: index.at(-1)?.ts ?? entry.ts }, { alone: true });
        const body = { ...entry, seq: tail.seq + 1 };
        const hash = chainHash(tail.hash, body);
        entry = { ...body, prevHash: tail.hash, hash };
        appendLine(file, entry);
        tail = { seq: body.seq, hash };
        writeHead(headFile, { ...tail, at: entry.ts });
      } else appendLine(file, entry);
    } catch (error) {
      onWarn(`审计写入失败（业务未受影响）: ${describeError(error)}`);
    }
    index.push(entry);
    for (; index.length > memoryLimit; dropped++) index.shift();
    return entry;
  }

  function note(call: AuditInput): () => void {
    try {
      return openCall(file, call);
    } catch (error) {
      onWarn(`审计写入失败（业务未受影响）: ${describeError(error)}`);
      return () => {};
    }
  }

  function enterNoted(): void {
    load();
    takeOpenCalls(file, ({ at, call }) => {
      if (index.some(({ traceId }) => traceId === call.traceId)) return; // only its note was not taken away any more
      append({ ...call, outcome: 'error', reason: 'interrupted', elapsedMs: Date.now() - at });
    });
  }

  function query(filter: AuditQuery = {}): AuditEntry[] {
    load();
    return findEntries(index, filter);
  }

  function stats(filter?: AuditQuery): AuditStats {
    load();
    const entries = filter ? findEntries(index, { ...filter, limit: index.length }) : index;
    const byOutcome = countBy(entries, (entry) => entry.outcome, OUTCOMES) as AuditStats['byOutcome'];
    return { total: entries.length, byOutcome, byApp: countBy(entries, (entry) => entry.appId || 'unknown'), dropped };
  }

  function size(): number {
    load();
    return index.length;
  }

  return { file, load, append, note, enterNoted, query, stats, size };
}

/** The members that a log keeps, in the order in which they stand in a line. */
function entryOf(input: AuditInput): AuditEntry {
  const now = new Date();
  const { elapsedMs, outcome } = input;
  return {
    traceId: input.traceId || randomUUID(),
    ts: now.toISOString(),
    tsMs: now.getTime(),
    appId: input.appId ?? null,
    keyId: input.keyId ?? null,
    auth: input.auth ?? null,
    capabilityId: input.capabilityId ?? null,
    actor: input.actor ?? null,
    capabilityTitle: input.capabilityTitle ?? null,
    access: input.access ?? null,
    sensitivity: input.sensitivity ?? null,
    deviceCode: input.deviceCode ?? null,
    outcome: OUTCOMES.includes(outcome as AuditOutcome) ? (outcome as AuditOutcome) : 'error',
    reason: input.reason ?? null,
    matchedGrantId: input.matchedGrantId ?? null,
    approvalId: input.approvalId ?? null,
    elapsedMs: Number.isFinite(elapsedMs) ? elapsedMs! : null,
    errorCode: input.errorCode ?? null,
    params: input.params ?? { keys: [], codes: [] },
  };
}
