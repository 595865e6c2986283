import { CONTINUE_TEXT } from '#contracts/continue-context';
import type { Sending, SendPayload } from '../records.ts';

/** What stands in the conversation as the user's words, and what else the turn asks for. */
export function saidBy(sending: Sending): SendPayload {
  if (sending.do === 'send') return sending.turn;
  const text = sending.do === 'continue' ? CONTINUE_TEXT.stop : CONTINUE_TEXT.retry;
  return { text, planContext: sending.turn?.planContext };
}
