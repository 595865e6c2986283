import { Refusal, textOf } from '#common';
import { type RouteContext, route, routeGroup } from '#server';
import { featureForm, reasonCodeForm, reasonForm } from '../http.ts';
import { clearArtifacts, sessionArtifacts } from '../sessions/artifacts.ts';
import { createFolder, deleteFolder, fileSession, renameFolder } from '../sessions/folders.ts';
import { listSessions } from '../sessions/list.ts';
import { deleteSession, renameSession, stopTurns } from '../sessions/manage.ts';
import { exportSession, replaySession } from '../sessions/replay.ts';
import { turnTeam } from '../sessions/team.ts';
import { chooseWorkspace, listWorkspace, workspaceChoice } from '../sessions/workspace.ts';

export const routes = [
  ...routeGroup({ envelope: featureForm }, [
    route('GET', '/sessions', {}, ({ query }) => listSessions(query)),
    route('GET', '/sessions/:id', {}, ({ params }) => replaySession(params.id!)),
    route('DELETE', '/sessions/:id', {}, ({ params }) => deleteSession(params.id!)),
    route('GET', '/sessions/:id/export', { raw: true }, download),
    route('POST', '/sessions/:id/rename', {}, ({ params, body }) => renameSession(params.id!, textOf(body?.title))),
    route('GET', '/workspace', {}, () => workspaceChoice()),
    route('POST', '/workspace', {}, ({ body }) => chooseWorkspace(textOf(body?.path))),
    route('GET', '/workspace/files', {}, ({ query }) => listWorkspace(query.path ?? '')),
    route('POST', '/chat/stop', {}, ({ body }) => stopTurns(textOf(body?.sessionId))),
  ]),
  ...routeGroup({ envelope: reasonCodeForm }, [
    route('GET', '/sessions/:id/artifacts', {}, (ctx) => sessionArtifacts(named(ctx, 'session_id_required'))),
    route('DELETE', '/sessions/:id/artifacts', {}, (ctx) => clearArtifacts(named(ctx, 'session_id_required'))),
    route('GET', '/sessions/:id/turns/:turnId/team', {}, (ctx) => {
      const missing = 'session_and_turn_required';
      return turnTeam(named(ctx, missing), named(ctx, missing, 'turnId').trim());
    }),
  ]),
  ...routeGroup({ envelope: reasonForm }, [
    route('POST', '/sessions/:id/folder', {}, ({ params, body }) => fileSession(params.id!, textOf(body?.folderId))),
    route('POST', '/folders', {}, ({ body }) => createFolder(body?.name)),
    route('POST', '/folders/:id/rename', {}, ({ params, body }) => renameFolder(params.id!, body?.name)),
    route('DELETE', '/folders/:id', {}, ({ params }) => deleteFolder(params.id!)),
  ]),
];

/** A part of the address, which may be nothing but a blank. */
function named({ params }: RouteContext, missing: string, part = 'id'): string {
  const value = params[part] ?? '';
  if (value.trim()) return value;
  throw new Refusal(missing, missing, { code: 4400 });
}

async function download({ res, params }: RouteContext): Promise<void> {
  const id = params.id!;
  const session = await exportSession(id);
  res.writeHead(200, {
    'content-type': 'application/json; charset=utf-8',
    'content-disposition': `attachment; filename="${id}.json"`,
  });
  res.end(JSON.stringify(session, null, 2));
}
