/*
 * Serves the life of an app between workspace and market: updates, backups, upgrade and rollback,
 * packing, the publisher's session, submission and deletion of its record. Handlers turn loose
 * body fields into text and leave the work to the apps and market modules. The group answers in
 * marketForm, which single routes replace where their readers need another shape.
 */
import { asRecord, textOf } from '#common';
import type { Rollback } from '#contracts/app-work';
import * as calls from '#contracts/app-work';
import { type Envelope, route, routeGroup, serve } from '#server';
import { appNamed } from '../apps/folders.ts';
import { publishDirectly } from '../apps/publish/direct.ts';
import { packWorkspaceApp } from '../apps/publish/packing.ts';
import { deleteMarketRecord, submitApp } from '../apps/publish/submission.ts';
import { listBackups } from '../apps/upgrade/backups.ts';
import { upgradeApp } from '../apps/upgrade/install.ts';
import { localFacts } from '../apps/upgrade/local-app.ts';
import { rollbackApp } from '../apps/upgrade/rollback.ts';
import { checkUpdates } from '../apps/upgrade/updates.ts';
import { reasonForm, statusForm, successOf } from '../http.ts';
import { showDevSession, signInDeveloper, signOutDeveloper } from '../market/developer-login.ts';
import { relayed } from '../market/refusal.ts';

/** Of an app that can't be packed, scripts read the status as code. */
const marketForm: Envelope = {
  ...reasonForm,
  // The prefix decides, so a new reason that begins with manifest_ gets the status form without a
  // change here.
  refusal: (refused) => (refused.reason.startsWith('manifest_') ? statusForm : reasonForm).refusal(refused),
};

/** An answer also when it failed, as for upgrades: nobody who starts without a network is held up. */
const rollbackForm: Envelope = {
  ...marketForm,
  // The message is set after the spread and so replaces the one from successOf. A rollback with ok
  // false still goes out as a success answer, and callers have to read ok or the message.
  success: (data) => ({ ...successOf(data), message: (data as Rollback).ok ? 'success' : 'rollback_failed' }),
};

export const routes = routeGroup({ envelope: marketForm }, [
  serve(calls.appUpdates, {}, ({ query }) => checkUpdates(query)),
  route('GET', '/apps/:name/backups', {}, ({ params }) => showBackups(params.name!)),
  serve(calls.upgradeApp, {}, ({ params, body }) => upgradeApp(params.name, textOf(body?.appId))),
  serve(calls.rollBackApp, { envelope: rollbackForm }, ({ params, body }) =>
    rollbackApp(params.name, textOf(body?.version)),
  ),
  serve(calls.packApp, { envelope: statusForm }, async ({ params, body }) => {
    // Both fields are optional in the request. The reply picks its fields one by one and sends the
    // size under the name bytes.
    const named = { appId: textOf(body?.appId), version: textOf(body?.version) };
    const { appId, version, file, sha256, size, manifest } = await packWorkspaceApp(params.name, named);
    return { appId, version, file, sha256, bytes: size, manifest };
  }),
  serve(calls.publishSession, { public: true }, showDevSession),
  serve(calls.signInPublisher, {}, ({ body }) => {
    // The password doesn't go through textOf, which trims: spaces at its ends would be lost.
    // Anything but a string becomes an empty password.
    const { email, password } = body ?? {};
    return relayed(() => signInDeveloper(textOf(email), typeof password === 'string' ? password : ''));
  }),
  route('POST', '/apps/market/logout', {}, signOutDeveloper),
  route('POST', '/apps/:name/publish', { envelope: statusForm }, ({ params, body }) =>
    relayed(() => publishDirectly(params.name!, asRecord(body))),
  ),
  serve(calls.submitApp, {}, ({ params, body }) => relayed(() => submitApp(params.name, textOf(body?.note)))),
  serve(calls.deleteMarketRecord, {}, ({ params }) => relayed(() => deleteMarketRecord(params.name))),
]);

function showBackups(name: string) {
  // From here on the name is the one that localFacts reports, not the one in the path, so the
  // backups are listed under the same name that the reply shows.
  const app = localFacts(appNamed(name));
  const { version, manifestSha256 } = app;
  return { name: app.name, version, manifestSha256, backups: listBackups(app.name) };
}
