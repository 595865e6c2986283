/*
 * Takes in feedback, with the app named by a header, and lists recent records; its envelope
 * changes the code of one kind of refusal.
 */
import { textOf } from '#common';
import { type FeedbackRecord, type FeedbackReply, sendFeedback } from '#contracts/diagnostics';
import { type Envelope, route, routeGroup, serve } from '#server';
import { recentFeedback, takeFeedback } from '../diagnostics/feedback.ts';
import { featureForm } from '../http.ts';

/** A rating that is none is the one refusal whose code is the status itself. */
const feedbackForm: Envelope = {
  ...featureForm,
  refusal: (refused) => {
    const body = featureForm.refusal(refused) as object;
    // `code` comes after the spread so that it replaces the one from `featureForm`.
    return refused.reason === 'bad_kind' ? { ...body, code: refused.status } : body;
  },
};

export const routes = routeGroup({ envelope: feedbackForm }, [
  serve(sendFeedback, {}, ({ req, body }) => replyOf(takeFeedback(body ?? {}, textOf(req.headers['x-app-id'])))),
  route('GET', '/feedback', {}, () => recentFeedback()),
]);

function replyOf(record: FeedbackRecord): FeedbackReply {
  // Some records have no id; the reply then says null and is still `ok`.
  return { ok: true, id: 'id' in record ? record.id : null, record };
}
