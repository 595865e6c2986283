/*
 * Takes feedback from users, brings it into a fixed shape and keeps it as one record per line in a
 * file. The body is read completely before anything is written, so a refused one leaves no trace.
 * Missing or empty texts are stored as null, and long ones are cut rather than refused. Reading
 * back takes the end of the same file and turns it round.
 */
import { randomUUID } from 'node:crypto';
import {
  appendLine,
  cutPoints,
  describeError,
  eachTextLine,
  isAbsent,
  numberOf,
  parseRecord,
  Refusal,
  textOf,
} from '#common';
import type { Unchecked } from '#contracts/call';
import type { Feedback, FeedbackRecord, FeedbackText, Rating, RatingRecord } from '#contracts/diagnostics';
import * as variables from '../variables.ts';

const SHOWN = 20;
const ID_MAX = 120;
/**
 * Checks just the beginning, up to the T, so fractions of a second and a zone offset pass.
 */
const TIME = /^\d{4}-\d{2}-\d{2}T/;

/**
 * Stores a rated answer when the body names a kind, else the feedback form. `appId` is what the request header says.
 */
export function takeFeedback(body: Unchecked<Feedback>, appId: string): FeedbackRecord {
  // A missing or empty kind means the text form. Any other value is taken as a rating, so a
  // misspelt kind is refused there and not stored as text.
  const record = isAbsent(body.kind) || body.kind === '' ? readText(body, appId) : readRating(body);
  try {
    appendLine(variables.feedbackFile(), record);
  } catch (error) {
    throw new Refusal('feedback_write_failed', undefined, { detail: describeError(error) });
  }
  return record;
}

function readRating(body: Unchecked<Rating>): RatingRecord {
  const kind = textOf(body.kind);
  if (kind !== 'like' && kind !== 'dislike') {
    throw new Refusal('bad_kind', undefined, { detail: 'kind 只接受 like / dislike' });
  }
  const at = textOf(body.at);
  // The reason is kept for a dislike alone. The sender's at is kept if it begins with a date and a
  // T; otherwise the time of receipt is used.
  return {
    id: `fb_${randomUUID().slice(0, 8)}`,
    kind,
    reason: kind === 'dislike' ? limited(body.reason, 100) : null,
    note: limited(body.note, 500),
    text: limited(body.text, 500),
    sessionId: limited(body.sessionId, ID_MAX),
    messageId: limited(body.messageId, ID_MAX),
    at: TIME.test(at) ? cutPoints(at, 40) : new Date().toISOString(),
  };
}

function readText(body: Unchecked<FeedbackText>, appId: string): FeedbackText {
  const text = limited(body.text, 2000);
  if (!text) throw new Refusal('text_required');
  const rating = numberOf(body.rating);
  // An appId in the body goes before the one from the header. A rating that is no finite number
  // becomes null and does not cost the text.
  return {
    at: new Date().toISOString(),
    sessionId: limited(body.sessionId, ID_MAX),
    appId: limited(body.appId, ID_MAX) ?? limited(appId, ID_MAX),
    rating: Number.isFinite(rating) ? rating : null,
    text,
  };
}

function limited(value: unknown, characters: number): string | null {
  // The cut counts code points, so a character made of two UTF-16 units is not split. Nothing left
  // means null.
  return cutPoints(textOf(value), characters) || null;
}

/** The newest records first. Damaged lines are counted all the same. */
export function recentFeedback(): { total: number; items: FeedbackRecord[] } {
  const lines = [...eachTextLine(variables.feedbackFile())];
  // Cut before parsing, so a damaged line uses up one of the twenty places: with one among them,
  // 19 items come back.
  const newest = lines.slice(-SHOWN).reverse();
  const items = newest.flatMap((line) => parseRecord<FeedbackRecord>(line) ?? []);
  return { total: lines.length, items };
}
