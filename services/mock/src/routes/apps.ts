/*
 * Serves the workspace's apps: listing, creating, renaming, deleting, adoption, revisions, tokens,
 * previews and export. Most handlers first turn the name in the path into an app through appIn and
 * pass that on. Results go out in appForm, and a thrown Refusal is shaped by its reason; file
 * previews write the response themselves, and the export brings its own headers. Routes marked
 * open are public, the others are not.
 */
import { Refusal, textOf } from '#common';
import * as calls from '#contracts/app-work';
import { type Answer, answer, type Envelope, type RouteContext, route, routeGroup, sendFile, serve } from '#server';
import { adoptApp } from '../apps/adoption.ts';
import { assertAppIdAvailable, type FreeAppId } from '../apps/availability.ts';
import { createFromTemplate } from '../apps/create.ts';
import { mintAppToken } from '../apps/data/tokens.ts';
import { deleteApp, exportApp, mergeManifest, renameApp } from '../apps/edit.ts';
import { appNamed, findApp, safeName, type WorkspaceApp } from '../apps/folders.ts';
import { appIdOf, readAdoption, readManifest } from '../apps/identity.ts';
import { appList, templateList } from '../apps/list.ts';
import { previewFile, previewHeaders } from '../apps/preview.ts';
import { createRevision, revisionsOf } from '../apps/revisions.ts';
import { appStatus } from '../apps/status.ts';
import { contentDisposition, reasonForm, statusForm } from '../http.ts';

/** Of an app's files that could not be kept, the agent's tools read the status as code. */
const SNAPSHOT_FAULTS = new Set(['empty_app', 'snapshot_failed', 'index_write_failed']);

const appForm: Envelope = {
  ...reasonForm,
  // The three snapshot reasons get the status form, all others the reason form.
  refusal: (refused) => (SNAPSHOT_FAULTS.has(refused.reason) ? statusForm : reasonForm).refusal(refused),
};

const open = { public: true };

export const routes = routeGroup({ envelope: appForm }, [
  serve(calls.listApps, open, appList),
  serve(calls.appTemplates, open, () => ({ templates: templateList() })),
  route('GET', '/apps/app-id-availability', {}, ({ query }) => checkAppId(query)),
  serve(calls.createApp, {}, ({ body }) => createFromTemplate(textOf(body?.template), textOf(body?.name))),
  serve(calls.renameApp, {}, ({ params, body }) => renameApp(params.name, body?.name)),
  route('POST', '/apps/:name/manifest', {}, (ctx) => mergeManifest(appIn(ctx), ctx.body)),
  route('POST', '/apps/:name/data-token', {}, ({ params, body }) => showToken(params.name!, body?.force === true)),
  route('GET', '/apps/:name/file', { ...open, raw: true }, sendAppFile),
  serve(calls.appRevisions, open, (ctx) => revisionsOf(appIn(ctx))),
  serve(calls.reviseApp, {}, (ctx) => createRevision(appIn(ctx), ctx.body ?? {})),
  serve(calls.appAdoption, open, (ctx) => ({ adopted: readAdoption(appIn(ctx)) })),
  serve(calls.adoptApp, {}, async ({ params, body }) => {
    // Only these fields of the adoption leave the server; whatever else adoptApp returns stays
    // here.
    const { appId, name, version, rev, at } = await adoptApp(params.name, body ?? {});
    return { appId, name, version, rev, at, status: 'adopted' as const };
  }),
  serve(calls.appStatus, open, (ctx) => appStatus(appIn(ctx))),
  route('GET', '/apps/:name/export', {}, downloadList),
  serve(calls.deleteApp, {}, async (ctx) => {
    // Nothing but the exact text 1 forces the deletion: force=true in the query counts as not
    // forced.
    await deleteApp(appIn(ctx), ctx.query.force === '1');
    return { deleted: ctx.params.name };
  }),
]);

function appIn({ params }: Pick<RouteContext, 'params'>): WorkspaceApp {
  return appNamed(params.name!);
}

/**
 * Answers whether an app id is free. An id that is taken or not acceptable is thrown as a refusal,
 * so it goes through the group's form like any other error.
 */
async function checkAppId({ appId, name = '', self }: Record<string, string>): Promise<FreeAppId> {
  const app = findApp(name);
  // An id in the query comes first. Without one it is derived from the manifest of the named app,
  // if there is such an app, and from the cleaned name.
  const wanted = textOf(appId) || appIdOf(app && readManifest(app), safeName(name));
  // The folder of the app named by self goes along; without self, or when no such app is found,
  // nothing does.
  const found = await assertAppIdAvailable(wanted, self ? findApp(self)?.folder : undefined);
  if (found.ok) return found;
  const { code, message, suggestion } = found;
  // A taken id always carries a suggestion field, empty when there is none. For other codes the
  // field is left out.
  const hint = code === 'app_id_taken' ? { suggestion: suggestion ?? '' } : {};
  throw new Refusal(code, message, { appId: found.appId, ...hint, data: found });
}

async function showToken(name: string, force: boolean) {
  const found = await mintAppToken(name, force);
  // Returned as an answer instead of thrown, so the refusal keeps the status that minting gave it
  // and the status form, whatever appForm would choose.
  if (!found.ok) return answer({ status: found.status, body: statusForm.refusal(found) });
  const { appId, keyId, source, token, expiresIn, expiresAt } = found;
  // The fields are listed by hand, and the expiry is sent as ISO text. An expiry that is no valid
  // date would make toISOString throw.
  return { appId, keyId, source, token, expiresIn, expiresAt: new Date(expiresAt).toISOString() };
}

async function sendAppFile(ctx: RouteContext): Promise<void> {
  const file = previewFile(appIn(ctx), ctx.query);
  // sendFile reports false when it could not send the file, and the refusal then becomes the
  // answer.
  if (!(await sendFile(ctx.req, ctx.res, file, previewHeaders(file)))) throw new Refusal('not_found');
}

function downloadList({ params }: RouteContext): Answer {
  const name = `${safeName(params.name!)}.manifest.json`;
  // Printable ASCII, from space to tilde, can stand in the header as it is. A name with Chinese
  // characters fails this test and is left to contentDisposition, because Node rejects header
  // values with such characters.
  const plain = /^[\x20-\x7e]*$/.test(name);
  return answer({
    headers: {
      'content-type': 'application/json; charset=utf-8',
      'content-disposition': plain ? `attachment; filename="${name}"` : contentDisposition('attachment', name),
    },
    body: JSON.stringify(exportApp(params.name!), null, 2),
  });
}
