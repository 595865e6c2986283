/*
 * Makes the record of a rating from loose input: texts are trimmed and cut, blank ones become
 * null, and a missing time becomes the present one.
 */
import { cutPoints } from '#common/text';
import type { Rating } from '#contracts/diagnostics';

export const FB_REASONS = ['答非所问', '事实错误', '太长', '其他'];
export const FB_TEXT_MAX = 500;
export const FB_NOTE_MAX = 500;
export const FB_REASON_MAX = 100;

type FeedbackInput = { kind?: string } & Partial<Omit<Rating, 'kind'>>;

/** A kind that is neither is refused, never taken for a like. */
interface BadKind {
  error: 'bad_kind';
  message: string;
}

export function buildFeedbackPayload(input: FeedbackInput): Rating | BadKind {
  const { kind, reason, note, text, sessionId, messageId, at } = input;
  // After this check the type of `kind` is narrowed to the two values that a rating allows.
  if (kind !== 'like' && kind !== 'dislike') return { error: 'bad_kind', message: 'kind 只接受 like / dislike' };
  // A reason is kept for a dislike only; a like gets null even when one is given.
  return {
    kind,
    reason: (kind === 'dislike' && clipFeedbackText(reason, FB_REASON_MAX)) || null,
    note: clipFeedbackText(note, FB_NOTE_MAX) || null,
    text: clipFeedbackText(text, FB_TEXT_MAX) || null,
    sessionId: sessionId?.trim() || null,
    messageId: messageId?.trim() || null,
    at: at?.trim() || new Date().toISOString(),
  };
}

export function clipFeedbackText(value: unknown, limit: number = FB_TEXT_MAX): string {
  // Trimmed before the cut, so that blanks in front do not use up the limit. Null and undefined
  // count as empty, and a limit that is no number as 0.
  return cutPoints(String(value ?? '').trim(), Number(limit) || 0);
}
