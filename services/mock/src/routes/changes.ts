import type { RouteSpec } from '#server';
import { changeDiff, type ReviewRefusal, turnChanges } from '../outcomes/change-review.ts';
import { type Answer, answerRoute } from '../plane/answer.ts';

export const routes: RouteSpec[] = [
  answerRoute('GET', '/sessions/:id/turns/:turnId/changes', async ({ params }) =>
    answerOf(await turnChanges(params.id!, params.turnId!)),
  ),
  answerRoute('GET', '/changes/:changeId/diff', async ({ params }) => answerOf(await changeDiff(params.changeId!))),
];

const STATUS_BY_CODE: Partial<Record<ReviewRefusal['code'], number>> = {
  change_not_found: 404,
  turn_not_found: 404,
  session_not_found: 404,
  store_unavailable: 503,
  outside_workspace: 403,
  symlink_rejected: 403,
  not_a_file: 403,
  unsupported_type: 415,
  too_large: 413,
};

function answerOf(outcome: { ok: true; data: unknown } | ReviewRefusal): Answer {
  if (outcome.ok) return { status: 200, body: outcome.data };
  const { code, message } = outcome;
  return { status: STATUS_BY_CODE[code] ?? 400, body: { code, message } };
}
