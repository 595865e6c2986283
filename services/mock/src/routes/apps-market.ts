import { asRecord, textOf } from '#common';
import { answer, type Envelope, type RouteContext, route, routeGroup } from '#server';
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
  refusal: (refused) => (refused.reason.startsWith('manifest_') ? statusForm : reasonForm).refusal(refused),
};

export const routes = routeGroup({ envelope: marketForm }, [
  route('GET', '/apps/updates', {}, ({ query }) => checkUpdates(query)),
  route('GET', '/apps/:name/backups', {}, ({ params }) => showBackups(params.name!)),
  route('POST', '/apps/:name/upgrade', {}, ({ params, body }) => upgradeApp(params.name!, textOf(body?.appId))),
  route('POST', '/apps/:name/rollback', {}, rollBack),
  route('POST', '/apps/:name/pack', { envelope: statusForm }, pack),
  route('GET', '/apps/market/session', { public: true }, showDevSession),
  route('POST', '/apps/market/login', {}, ({ body }) => {
    const { email, password } = asRecord(body);
    return relayed(() => signInDeveloper(textOf(email), typeof password === 'string' ? password : ''));
  }),
  route('POST', '/apps/market/logout', {}, signOutDeveloper),
  route('POST', '/apps/:name/publish', { envelope: statusForm }, ({ params, body }) =>
    relayed(() => publishDirectly(params.name!, asRecord(body))),
  ),
  route('POST', '/apps/:name/submit', {}, ({ params, body }) =>
    relayed(() => submitApp(params.name!, textOf(body?.note))),
  ),
  route('DELETE', '/apps/:name/market-record', {}, ({ params }) => relayed(() => deleteMarketRecord(params.name!))),
]);

function showBackups(name: string) {
  const app = localFacts(appNamed(name));
  const { version, manifestSha256 } = app;
  return { name: app.name, version, manifestSha256, backups: listBackups(app.name) };
}

/** An answer also when it failed, as for upgrades: nobody who starts without a network is held up. */
async function rollBack({ params, body }: RouteContext) {
  const data = await rollbackApp(params.name!, textOf(body?.version));
  return answer({ body: { ...successOf(data), message: data.ok ? 'success' : 'rollback_failed' } });
}

async function pack({ params, body }: RouteContext) {
  const named = { appId: textOf(body?.appId), version: textOf(body?.version) };
  const { appId, version, file, sha256, size, manifest } = await packWorkspaceApp(params.name!, named);
  return { appId, version, file, sha256, bytes: size, manifest };
}
