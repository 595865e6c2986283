import { asRecord, describeError, textOf } from '#common';
import type { RouteContext } from '#server';
import { readFeedback, recentFeedback, storeFeedback } from '../diagnostics/feedback.ts';
import { type Answer, answerRoute, refuse, success } from '../plane/answer.ts';

export const routes = [
  answerRoute('POST', '/feedback', takeFeedback),
  answerRoute('GET', '/feedback', () => success(recentFeedback())),
];

function takeFeedback({ req, body }: RouteContext): Answer {
  const record = readFeedback(asRecord(body), textOf(req.headers['x-app-id']));
  if (record === 'bad_kind') {
    return { status: 400, body: { code: 400, message: record, detail: 'kind 只接受 like / dislike' } };
  }
  if (record === 'text_required') return refuse(400, record);
  try {
    storeFeedback(record);
  } catch (error) {
    return refuse(500, 'feedback_write_failed', { detail: describeError(error) });
  }
  return success({ ok: true, id: 'id' in record ? record.id : null, record });
}
