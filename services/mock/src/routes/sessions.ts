/*
 * Binds the calls on sessions, their artifacts, turn teams, workspaces and folders to the code
 * that does the work. The routes fall into three groups because each group answers in a different
 * envelope. Handlers here only pick values out of the address, query or body; the export is the
 * exception and writes its response itself.
 */
import { Refusal, textOf } from '#common';
import * as calls from '#contracts/sessions';
import { type RouteContext, route, routeGroup, serve } from '#server';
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
    serve(calls.listSessions, {}, ({ query }) => listSessions(query)),
    serve(calls.replaySession, {}, ({ params }) => replaySession(params.id)),
    serve(calls.deleteSession, {}, ({ params }) => deleteSession(params.id)),
    route('GET', '/sessions/:id/export', { raw: true }, download),
    serve(calls.renameSession, {}, ({ params, body }) => renameSession(params.id, textOf(body?.title))),
    serve(calls.workspaceChoice, {}, () => workspaceChoice()),
    serve(calls.chooseWorkspace, {}, ({ body }) => chooseWorkspace(textOf(body?.path))),
    serve(calls.listWorkspace, {}, ({ query }) => listWorkspace(query.path ?? '')),
    serve(calls.stopTurns, {}, ({ body }) => stopTurns(textOf(body?.sessionId))),
  ]),
  ...routeGroup({ envelope: reasonCodeForm }, [
    serve(calls.sessionArtifacts, {}, (ctx) => sessionArtifacts(named(ctx, 'session_id_required'))),
    serve(calls.clearArtifacts, {}, (ctx) => clearArtifacts(named(ctx, 'session_id_required'))),
    serve(calls.turnTeam, {}, (ctx) => {
      // Both parts share one code, so the caller learns that something is missing but not which.
      // Only the turn id is trimmed.
      const missing = 'session_and_turn_required';
      return turnTeam(named(ctx, missing), named(ctx, missing, 'turnId').trim());
    }),
  ]),
  ...routeGroup({ envelope: reasonForm }, [
    serve(calls.fileSession, {}, ({ params, body }) => fileSession(params.id, textOf(body?.folderId))),
    serve(calls.createFolder, {}, ({ body }) => createFolder(body?.name)),
    serve(calls.renameFolder, {}, ({ params, body }) => renameFolder(params.id, body?.name)),
    serve(calls.deleteFolder, {}, ({ params }) => deleteFolder(params.id)),
  ]),
];

/** A part of the address, which may be nothing but a blank. */
function named({ params }: RouteContext, missing: string, part = 'id'): string {
  // An absent part becomes an empty string and is refused just like a blank one.
  const value = params[part] ?? '';
  // The blank test works on a trimmed copy; the value goes out as it came, so a caller that needs
  // it trimmed does that itself.
  if (value.trim()) return value;
  throw new Refusal(missing, missing, { code: 4400 });
}

async function download({ res, params }: RouteContext): Promise<void> {
  const id = params.id!;
  // The export has to be complete before the head is written: if it throws here, no status has
  // been sent yet, whereas after writeHead the answer is already a 200.
  const session = await exportSession(id);
  res.writeHead(200, {
    'content-type': 'application/json; charset=utf-8',
    'content-disposition': `attachment; filename="${id}.json"`,
  });
  res.end(JSON.stringify(session, null, 2));
}
