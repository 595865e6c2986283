import { describeError } from '#common';
import type { TurnEvent, TurnFailure, TurnResult } from '#contracts/turns';
import { compressPrompt, DEFAULT_MODE, resolveMode } from '../modes/modes.ts';
import { runAttempts } from './attempts.ts';
import { applyModeGuard } from './length-guard.ts';
import type { TurnOptions } from './options.ts';
import { inTurn, type RunningTurn } from './running.ts';

/**
 * Answers one message; never rejects. Turns of one session run one after another, and so do the first turns of new
 * sessions.
 */
export function askStream(options: TurnOptions): Promise<TurnResult> {
  return inTurn(options, failure('cancelled', options), async (turn) => {
    try {
      return await answer(turn, options);
    } catch (error) {
      return failure(`internal_error: ${describeError(error)}`, options);
    }
  });
}

function failure(error: string, { sessionId = '' }: TurnOptions): TurnFailure {
  return { ok: false, error, detail: '', answer: '', sessionId, attempts: 0 };
}

/** The same turn for callers that want nothing but the answer. */
export async function ask(
  options: Pick<TurnOptions, 'message' | 'appId' | 'sessionId' | 'permission' | 'dataKey'>,
): Promise<TurnResult> {
  const { message, appId, sessionId, permission, dataKey } = options;
  return askStream({ message, appId, sessionId, permission, dataKey });
}

/** Runs the turn, then holds its answer to the length of the reply mode. */
async function answer(turn: RunningTurn, options: TurnOptions): Promise<TurnResult> {
  const emit = (event: TurnEvent) => {
    try {
      options.onEvent?.(event);
    } catch {
      // whoever listens must not change what the turn does
    }
  };
  const result = await runAttempts(turn, options, emit);
  // what a failed run has left would look whole once it is shortened
  if (!result.ok || result.code !== 0 || options.plan || turn.stop.signal.aborted) return result;
  const mode = resolveMode(options.mode) ?? DEFAULT_MODE;
  const shorten = async () => {
    const { appId, permission, dataKey, fileAccess, jobId } = options;
    const { sessionId } = result;
    const request = { message: compressPrompt(mode), mode, withTools: false, sessionId };
    // the run's events stay here: the page would add their text to the answer that they replace
    const shorter = await runAttempts(turn, { ...request, appId, permission, dataKey, fileAccess, jobId }, () => {});
    const endedWell = shorter.ok && shorter.code === 0 && shorter.sessionId === sessionId;
    return endedWell ? shorter.answer : '';
  };
  return applyModeGuard(result, { mode, emit, shorten });
}
