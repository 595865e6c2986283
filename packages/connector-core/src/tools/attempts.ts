import type { AttemptRecord } from '../invoke.ts';
import { formatDuration } from '../text.ts';

const MARKS = '①②③④⑤⑥';

export interface ChainStyle {
  /** How many attempts get a number; the others get a dot. */
  numbered: number;
  /** Whether an attempt that was skipped says why in words. */
  reasons: boolean;
}

/** The attempts behind a call, on one line. */
export function attemptChain(attempts: AttemptRecord[], style: ChainStyle): string {
  return attempts
    .map((attempt, at) => `${at < style.numbered ? MARKS[at] : '·'} ${describeAttempt(attempt, style.reasons)}`)
    .join('   ');
}

function describeAttempt(attempt: AttemptRecord, reasons: boolean): string {
  const { endpointId, outcome, httpStatus, code, message, elapsedMs } = attempt;
  if (outcome === 'skipped') return `${endpointId} → 跳过（${code}${reasons ? `：${message}` : ''}）`;
  if (outcome === 'ok') return `${endpointId} → HTTP ${httpStatus} ✔ ${formatDuration(elapsedMs)}`;
  return `${endpointId} → ${code}（${message}）${formatDuration(elapsedMs)}`;
}
