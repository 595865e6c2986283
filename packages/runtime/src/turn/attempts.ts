import { isTransient } from '#contracts/agent-failures';
import type { TurnEvent, TurnResult } from '#contracts/turns';
import { readRuntimeConfig } from '../launch/agent.ts';
import type { TurnOptions } from './options.ts';
import { nameSession, type Turn } from './queue.ts';
import { type RunFailure, runAgent } from './run.ts';

/** Goes before a message on which tools have acted already. Said alone once more, it would be a second order. */
const GO_ON = `system-reminder: 续跑（不是用户的新需求）
上一次运行中途断开，下面这条消息已经做了一部分。上文中已经成功或已提交审批的操作不要再做一遍，没有返回结果的先核对设备状态；请从断开处接着做完。`;

/** Runs the agent runtime for a turn, again after a failure that may pass. */
export async function runAttempts(turn: Turn, options: TurnOptions): Promise<TurnResult> {
  const { stallSeconds, retries } = readRuntimeConfig();
  const turnStartedAt = Date.now();
  const stopped = turn.stop.signal;
  const session = { id: options.sessionId ?? '' };
  let message = options.message;
  const emit = (event: TurnEvent) => {
    if (event.kind === 'tool') message = `${GO_ON}\n\n${options.message}`;
    if (event.kind === 'session') {
      session.id = event.sessionId;
      nameSession(turn, event.sessionId);
    }
    options.onEvent?.(event);
  };
  let gathered = '';
  let renewed = false;
  for (let attempts = 1; ; attempts++) {
    const result = await runAgent({
      turn,
      options: { ...options, message },
      session,
      turnStartedAt,
      stallSeconds,
      emit,
    });
    gathered = result.answer || gathered;
    const outcome = { answer: gathered, sessionId: session.id, attempts };
    if (result.ok) return { ok: true, code: result.code, ...outcome, elapsedMs: Date.now() - turnStartedAt };

    const waitMs = stopped.aborted ? null : waitBeforeNext(result, attempts, retries, session.id !== '' && !renewed);
    const renew = waitMs === 0;
    if (result.report && !renew) emit({ kind: 'error', ...result.report });
    const failure: TurnResult = { ok: false, error: result.error, detail: result.detail ?? '', ...outcome };
    if (waitMs === null) return failure;

    emit({ kind: 'retry', attempt: attempts, reason: result.error, waitMs });
    if (renew) {
      renewed = true;
      session.id = '';
      message = options.message;
    }
    await pause(waitMs, stopped);
    if (stopped.aborted) return failure;
  }
}

/** Null when the turn has failed for good. A turn whose session is lost goes on in a new one at once. */
function waitBeforeNext(
  { error, errorText }: RunFailure,
  attempts: number,
  retries: number,
  canRenew: boolean,
): number | null {
  if (error === 'session_missing' && canRenew) return 0;
  if (attempts >= retries || !isTransient(error, errorText)) return null;
  return attempts === 1 ? 3000 : 8000;
}

/** Waits, though not longer than until the turn is stopped. */
function pause(ms: number, stopped: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      stopped.removeEventListener('abort', end);
      resolve();
    };
    const timer = setTimeout(end, ms);
    stopped.addEventListener('abort', end);
  });
}
