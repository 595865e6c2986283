import type { TurnResult } from '#contracts/turns';
import type { TurnOptions } from './options.ts';

/** Answers one message. Turns of one session run one after another, and so do the first turns of new sessions. */
export async function askStream(options: TurnOptions): Promise<TurnResult> {
  return { ok: false, error: 'unknown', detail: '', answer: '', sessionId: options.sessionId ?? '', attempts: 0 };
}

/** The same turn for callers that want nothing but the answer. */
export async function ask(
  options: Pick<TurnOptions, 'message' | 'appId' | 'sessionId' | 'permission' | 'dataKey'>,
): Promise<TurnResult> {
  return askStream(options);
}
