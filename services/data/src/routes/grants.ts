/*
 * Shows data grants and decides the requests for them. An app sees its own grant, administrators
 * list requests and grants and approve or reject, and internal callers ask what a given app holds.
 * Each route names the gate its caller must pass. The two decisions take their words through
 * `wordsOf` and hand them on with the audit log, so the change itself is made in the request
 * functions.
 */
import type { IncomingMessage } from 'node:http';
import { asRecord, cutPoints, Refusal, textOf } from '#common';
import * as calls from '#contracts/data-service';
import { describeScopes, findGrant, grantHistory, listGrants, withScopeText } from '#dataauth';
import { type RouteSpec, readJsonBody, serve } from '#server';
import type { Parts } from '../parts.ts';
import { approveRequest, rejectRequest } from '../requests.ts';
import { listRequests } from '../requests-store.ts';

export function grantRoutes({ settings, gates, audit }: Parts): RouteSpec[] {
  const { environmentId, maxBody } = settings;
  const admin = { caller: gates.requireAdmin };
  // The body is left as a stream because `wordsOf` reads it from `req` itself and can then forgive
  // one that is broken.
  const decision = { ...admin, body: 'stream' } as const;

  /** A decision needs no words, so a body that can't be read is none. */
  async function wordsOf(req: IncomingMessage) {
    // A failed read becomes `null`, and a body that isn't `ok` gives no value, so both end in the
    // defaults: actor `market-admin` and an empty reason. Longer texts are cut at 120 and 200.
    const body = await readJsonBody(req, maxBody).catch(() => null);
    const { actor, reason } = asRecord(body?.ok && body.value);
    return { actor: cutPoints(textOf(actor), 120) || 'market-admin', reason: cutPoints(textOf(reason), 200) };
  }

  return [
    serve(calls.ownGrant, { caller: gates.actorOf }, async ({ caller }) => {
      const grant = await findGrant(caller.appId, caller.envId);
      if (!grant) throw new Refusal('no_grant', '这把 KEY 还没有数据授权');
      // The defaults stand in for absent fields only, so the answer has the same fields for every
      // grant.
      const { grantId, appId, envId, status, expiresAt = null, dataScopes = [] } = grant;
      const scopeText = describeScopes(dataScopes);
      return { grantId, appId, environmentId: envId, status, expiresAt, scopeText, dataScopes };
    }),
    serve(calls.listRequests, admin, () => {
      // Turned round, so the request stored last is shown first.
      const requests = listRequests().reverse();
      return { count: requests.length, requests };
    }),
    serve(calls.approveRequest, decision, async ({ req, params }) => {
      const { actor } = await wordsOf(req);
      return { request: approveRequest(params.id, actor, environmentId, audit) };
    }),
    serve(calls.rejectRequest, decision, async ({ req, params }) => {
      const { actor, reason } = await wordsOf(req);
      return { request: rejectRequest(params.id, actor, reason, audit) };
    }),
    serve(calls.listGrants, admin, async ({ query }) => {
      const grants = (await grantHistory({ appId: query.appId })).map(withScopeText);
      return { count: grants.length, grants };
    }),
    serve(calls.appGrant, { caller: gates.requireInternal }, async ({ params }) => {
      const appId = params.appId;
      // The last grant in the list speaks for the app. An app without any isn't refused: `found`
      // is false, the ids and the status are null, and the scopes are empty.
      const grant = (await listGrants({ appId })).at(-1);
      const { grantId = null, envId = null, status = null } = grant ?? {};
      // The status is still told as it is: for a revoked grant `found` is true and `status` is
      // `revoked`, but `dataScopes` is an empty list.
      const dataScopes = (status === 'active' && grant?.dataScopes) || []; // a revoked grant covers no need
      return { appId, found: Boolean(grant), grantId, envId, status, dataScopes, source: 'data-service' };
    }),
  ];
}
