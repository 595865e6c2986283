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
  onWarn?(message: string): void;
}

/** Records how a call ended, and gives the record's id. */
export type Reporter = (ending: CallRecord) => Promise<string | undefined>;

const underWay = new Set<Reporter>();

function reportInterrupted(): void {
  for (const report of underWay) report({ outcome: 'error', reason: 'interrupted' });
}

/** Waits for a call's work. When the process is ended meanwhile, a device may still act on it, so the call is recorded. */
export async function watched<T>(report: Reporter, work: Promise<T>): Promise<T> {
  if (underWay.size === 0) process.on('exit', reportInterrupted);
  underWay.add(report);
  try {
    return await work;
  } finally {
    underWay.delete(report);
    if (underWay.size === 0) process.off('exit', reportInterrupted);
  }
}

/** Begins the record of a call, and its clock. A log that fails never changes what becomes of the call. */
export function reportCall(audit: AuditSink | null, call: CallRecord): Reporter {
  const start = performance.now();
  return async (ending) => {
    const elapsedMs = Math.round(performance.now() - start);
    try {
      return (await audit?.append({ ...call, ...ending, elapsedMs }))?.traceId;
    } catch (error) {
      audit?.onWarn?.(`审计异常（业务未受影响）: ${describeError(error)}`);
    }
  };
}

/** The names of a call's parameters, its property codes and its device; no other value is ever recorded. */
export function summarizeParams(params: unknown): ParamSummary {
  const { keys, codes, deviceCode = null } = summarize(params);
  return { keys, codes, deviceCode };
}
