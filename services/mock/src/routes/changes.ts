import type { ServerResponse } from 'node:http';
import type { RouteSpec } from '#common';
import { sendJson } from '../http.ts';
import { changeDiff, type ReviewRefusal, turnChanges } from '../outcomes/change-review.ts';

export const routes: RouteSpec[] = [
  {
    method: 'GET',
    path: '/sessions/:id/turns/:turnId/changes',
    raw: true,
    handle: async ({ res, params }) => answer(res, await turnChanges(params.id!, params.turnId!)),
  },
  {
    method: 'GET',
    path: '/changes/:changeId/diff',
    raw: true,
    handle: async ({ res, params }) => answer(res, await changeDiff(params.changeId!)),
  },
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

function answer(res: ServerResponse, outcome: { ok: true; data: unknown } | ReviewRefusal): void {
  if (outcome.ok) sendJson(res, 200, outcome.data);
  else sendJson(res, STATUS_BY_CODE[outcome.code] ?? 400, { code: outcome.code, message: outcome.message });
}
