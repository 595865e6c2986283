import type { ServerResponse } from 'node:http';
import { cutUnits, installRoot, textOf } from '#common';
import type { RouteContext, RouteSpec } from '#server';
import { ACAO, rawRoute, sendPlain, successOf } from '../http.ts';
import { clearArtifacts, type SessionRefusal, sessionArtifacts } from '../sessions/artifacts.ts';
import {
  createFolder,
  deleteFolder,
  type FolderOutcome,
  type FolderRefusal,
  fileSession,
  renameFolder,
} from '../sessions/folders.ts';
import { listSessions } from '../sessions/list.ts';
import { deleteSession, renameSession, stopTurns } from '../sessions/manage.ts';
import { exportSession, replaySession } from '../sessions/replay.ts';
import { turnTeam } from '../sessions/team.ts';
import { isAgentSessionId, SESSION_TITLE_MAX } from '../sessions/title-index.ts';
import { chooseWorkspace, listWorkspace, readWorkspace } from '../sessions/workspace.ts';

export const routes: RouteSpec[] = [
  rawRoute('GET', '/sessions', async ({ res, query }) => ok(res, await listSessions(query))),
  rawRoute('GET', '/sessions/:id', replay),
  rawRoute('DELETE', '/sessions/:id', async ({ res, params }) => ok(res, await deleteSession(params.id!))),
  rawRoute('GET', '/sessions/:id/export', download),
  rawRoute('GET', '/sessions/:id/artifacts', ({ res, params }) => answer(res, params.id, sessionArtifacts)),
  rawRoute('DELETE', '/sessions/:id/artifacts', ({ res, params }) => answer(res, params.id, clearArtifacts)),
  rawRoute('GET', '/sessions/:id/turns/:turnId/team', team),
  rawRoute('POST', '/sessions/:id/rename', rename),
  rawRoute('POST', '/sessions/:id/folder', async ({ res, params, body }) =>
    answerFolder(res, await fileSession(params.id!, textOf(body?.folderId))),
  ),
  rawRoute('POST', '/folders', async ({ res, body }) => answerFolder(res, await createFolder(body?.name))),
  rawRoute('POST', '/folders/:id/rename', async ({ res, params, body }) =>
    answerFolder(res, await renameFolder(params.id!, body?.name)),
  ),
  rawRoute('DELETE', '/folders/:id', async ({ res, params }) => answerFolder(res, await deleteFolder(params.id!))),
  rawRoute('GET', '/workspace', ({ res }) => ok(res, { path: readWorkspace(), default: installRoot() })),
  rawRoute('POST', '/workspace', setWorkspace),
  rawRoute('GET', '/workspace/files', listFiles),
  rawRoute('POST', '/chat/stop', ({ res, body }) => ok(res, stopTurns(textOf(body?.sessionId)))),
];

function ok(res: ServerResponse, data: unknown): void {
  sendPlain(res, 200, successOf(data));
}

function refuse(res: ServerResponse, status: number, message: string): void {
  sendPlain(res, status, { code: 4000 + status, message });
}

type SessionOutcome = { ok: true; data: unknown } | SessionRefusal;

async function answer(
  res: ServerResponse,
  id: string | undefined,
  ask: (id: string) => Promise<SessionOutcome>,
  missing = 'session_id_required',
): Promise<void> {
  if (!id?.trim()) return refuse(res, 400, missing);
  const outcome = await ask(id);
  if (outcome.ok) return ok(res, outcome.data);
  const { code, message } = outcome;
  sendPlain(res, code === 'store_unavailable' ? 503 : 404, { code, message });
}

function team({ res, params }: RouteContext): Promise<void> {
  const turnId = params.turnId?.trim() ?? '';
  return answer(res, turnId && params.id, (id) => turnTeam(id, turnId), 'session_and_turn_required');
}

const FOLDER_STATUS: Record<FolderRefusal['reason'], number> = {
  name_required: 400,
  name_too_long: 400,
  bad_session_id: 400,
  folder_not_found: 404,
  name_exists: 409,
  folder_read_failed: 500,
  chat_store_unavailable: 503,
};

function answerFolder(res: ServerResponse, outcome: FolderOutcome<unknown>): void {
  if (outcome.ok) {
    ok(res, outcome.data);
    return;
  }
  const { reason, message } = outcome;
  const status = FOLDER_STATUS[reason];
  sendPlain(res, status, { code: status === 503 ? status : 4000 + status, reason, message });
}

async function replay({ res, params }: RouteContext): Promise<void> {
  const session = await replaySession(params.id!);
  if (session) ok(res, session);
  else refuse(res, 404, 'session_not_found');
}

async function download({ res, params }: RouteContext): Promise<void> {
  const id = params.id!;
  const session = await exportSession(id);
  if (!session) return refuse(res, 404, 'session_not_found');
  res.writeHead(200, {
    'content-type': 'application/json; charset=utf-8',
    'content-disposition': `attachment; filename="${id}.json"`,
    'access-control-allow-origin': ACAO,
  });
  res.end(JSON.stringify(session, null, 2));
}

async function rename({ res, params, body }: RouteContext): Promise<void> {
  const title = cutUnits(textOf(body?.title), SESSION_TITLE_MAX);
  if (!title) return refuse(res, 400, 'title_required');
  if (!isAgentSessionId(params.id!)) return refuse(res, 400, 'bad_session_id');
  ok(res, await renameSession(params.id!, title));
}

function setWorkspace({ res, body }: RouteContext): void {
  const path = textOf(body?.path);
  if (!path) refuse(res, 400, 'path_required');
  else if (chooseWorkspace(path)) ok(res, { path });
  else refuse(res, 400, `not_a_directory: ${path}`);
}

const LISTING_STATUS = { outside_workspace: 400, path_not_found: 404, list_failed: 500 };

function listFiles({ res, query }: RouteContext): void {
  const listing = listWorkspace(query.path ?? '');
  if (listing.ok) ok(res, listing.data);
  else refuse(res, LISTING_STATUS[listing.error], listing.error + listing.detail);
}
