import type { RatingRecord } from '#contracts/diagnostics';
import type { Reply } from '#kit';
import { askGateway } from '../gateway.ts';

/** What the user thinks of an answer. */
export type Feedback = Omit<RatingRecord, 'id'>;

export function sendFeedback(feedback: Feedback): Promise<Reply<unknown>> {
  return askGateway('/feedback', { body: feedback });
}
