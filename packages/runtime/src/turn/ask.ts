import { describeError } from '#common';
import type { TurnEvent, TurnFailure, TurnResult } from '#contracts/turns';
import { runAttempts } from './attempts.ts';
import { applyModeGuard } from './length-guard.ts';
import type { TurnOptions } from './options.ts';
import { openTurn, waitInQueue } from './queue.ts';

/**
 * Answers one message; never rejects. Turns of one session run one after another, and so do the first turns of new
 * sessions.
 */
export async function askStream(options: TurnOptions): Promise<TurnResult> {
  const turn = openTurn(options);
  try {
    if (await waitInQueue(turn, options)) await options.beforeRun?.();
    return turn.stop.signal.aborted ? failure('cancelled', options) : await askStreamInner(options, turn);
  } catch (error) {
    return failure(`internal_error: ${describeError(error)}`, options);
  } finally {
    turn.end();
  }
}

function failure(error: string, { sessionId = '' }: TurnOptions): TurnFailure {
  return { ok: false, error, detail: '', answer: '', sessionId, attempts: 0 };
}

/** The same turn without a place in the queue of its session. Its answer is held to the length of the reply mode. */
export async function askStreamInner(options: TurnOptions, turn = openTurn(options)): Promise<TurnResult> {
  const onEvent = (event: TurnEvent) => {
    try {
      options.onEvent?.(event);
    } catch {
      // whoever listens must not change what the turn does
    }
  };
  try {
    const result = await runAttempts(turn, { ...options, onEvent });
    // a plan is read as a whole before somebody agrees to it
    if (!result.ok || turn.stop.signal.aborted || options.plan || options.skipGuard) return result;
    return await applyModeGuard(result, { ...options, onEvent, turn });
  } finally {
    turn.end();
  }
}

/** The same turn for callers that want nothing but the answer. */
export async function ask(
  options: Pick<TurnOptions, 'message' | 'appId' | 'sessionId' | 'permission' | 'dataKey'>,
): Promise<TurnResult> {
  const { message, appId, sessionId, permission, dataKey } = options;
  return askStream({ message, appId, sessionId, permission, dataKey });
}
