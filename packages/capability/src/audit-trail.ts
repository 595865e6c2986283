import { randomUUID } from 'node:crypto';
import { summarizeParams as summarize } from '#audit';
import { describeError } from '#common';
import type { AuditInput, ParamSummary } from '#contracts/audit';

/** What is reported of one call. A log may keep less of it. */
export interface CallRecord extends AuditInput {
  detail?: unknown;
  /** The call ran at once where others would have waited for approval. */
  autoApproved?: true;
  approvedBy?: string | null;
}

type Recorded = { traceId?: string } | null | undefined;

export interface AuditSink {
  /** Records the call and gives back what was recorded. */
  append(record: CallRecord): Recorded | Promise<Recorded>;
  /** Notes a call that is about to be sent, and gives back what forgets it. */
  note?(record: CallRecord): () => void;
  onWarn?(message: string): void;
}

/** The record of one call, from its beginning on. */
export interface CallReport {
  /** Records how the call ended, and gives the record's id. A log that fails never changes what becomes of the call. */
  end(ending: CallRecord): Promise<string | undefined>;
  /**
   * Does the call's work. A device may still act on it when this process ends in the middle, so then the call is recorded
   * with `more`: at once if the process can, and a write otherwise by the next process.
   */
  during<T>(work: () => Promise<T>, more: CallRecord): Promise<T>;
}

const underWay = new Set<() => void>();

function recordInterrupted(): void {
  for (const record of underWay) record();
}

/** Begins the record of a call, and its clock. */
export function reportCall(audit: AuditSink | null, call: CallRecord): CallReport {
  const start = performance.now();
  let forget = () => {};
  let noted: CallRecord = {};

  async function end(ending: CallRecord): Promise<string | undefined> {
    const elapsedMs = Math.round(performance.now() - start);
    try {
      const recorded = await audit?.append({ ...call, ...noted, ...ending, elapsedMs });
      forget();
      return recorded?.traceId;
    } catch (error) {
      audit?.onWarn?.(`审计异常（业务未受影响）: ${describeError(error)}`);
    }
  }

  async function during<T>(work: () => Promise<T>, more: CallRecord): Promise<T> {
    if (call.access === 'write' && audit?.note) {
      noted = { traceId: randomUUID() };
      forget = audit.note({ ...call, ...noted, ...more });
    }
    const interrupted = () => void end({ ...more, outcome: 'error', reason: 'interrupted' });
    if (underWay.size === 0) process.on('exit', recordInterrupted);
    underWay.add(interrupted);
    try {
      return await work();
    } finally {
      underWay.delete(interrupted);
      if (underWay.size === 0) process.off('exit', recordInterrupted);
    }
  }

  return { end, during };
}

/** The names of a call's parameters, its property codes and its device; no other value is ever recorded. */
export function summarizeParams(params: unknown): ParamSummary {
  const { keys, codes, deviceCode = null } = summarize(params);
  return { keys, codes, deviceCode };
}
