/*
 * Shows an app the capabilities its key opens and invokes them for it. All three ways of invoking
 * meet in `call`, which identifies the caller, checks the key's scopes and passes the grant on.
 * What goes wrong leaves as an error whose reason the two tables turn into a status.
 */
import { AuthzError, EngineError, type ErrorKind, type RefusalReason } from '#capability';
import { asRecord, describeError, Refusal, textOf } from '#common';
import type { CapabilityEntry, CapabilityInvokeResult } from '#contracts/capability';
import * as calls from '#contracts/data-service';
import { type Answer, answer, type RouteContext, type RouteSpec, route, serve } from '#server';
import { apiScopeAllows } from '../identity.ts';
import type { Parts } from '../parts.ts';

/**
 * `approval_required` is no failure: 202 says that the write was taken and waits.
 */
const REFUSED: Record<RefusalReason, number> = {
  unauthorized_app: 403,
  capability_denied: 403,
  capability_unknown_scope: 403,
  out_of_scope: 403,
  device_not_allowed: 403,
  outside_time_window: 403,
  permission_readonly: 403,
  quota_exceeded: 429,
  approval_required: 202,
};

/**
 * Where the engine itself refuses, the answer is 502 and not 401, 403 or 429, which would blame
 * the caller's key. The `Record` type forces a status for each new kind.
 */
const FAILED: Record<ErrorKind, number> = {
  not_found: 404,
  bad_request: 400,
  unreachable: 503,
  not_implemented: 501,
  biz_error: 502,
  bad_response: 502,
  http_error: 502,
  forbidden: 502,
  unauthorized: 502,
  quota: 502,
  internal: 502,
};

/** Applications reach the owner's systems through these alone. Every write waits for an approver. */
export function capabilityRoutes({ gates, capabilities }: Parts): RouteSpec[] {
  const app = { caller: gates.actorOf };
  const statuses = { ...REFUSED, ...FAILED };

  async function call(ctx: RouteContext, capId: string, params: unknown): Promise<Answer<CapabilityInvokeResult>> {
    const { appId, keyId, grant, grantEnded, capabilityScopes } = await gates.actorOf(ctx);
    if (!apiScopeAllows(capabilityScopes, capId)) {
      const detail = { capId, allowed: capabilityScopes };
      throw new Refusal('capability_scope_denied', `这把 KEY 未授权调用能力 ${capId}`, detail);
    }
    capabilities.list(); // a table that can't be read is this service's fault, and not the call's
    // The grant travels with the call, so its limits are judged inside `invoke`; only the key's
    // capability scopes are checked here.
    const context = { appId, keyId, dataGrant: grant, dataGrantEnded: grantEnded, auth: 'key' } as const;
    const data = await capabilities.invoke(capId, asRecord(params), context).catch((error) => failed(capId, error));
    return answer({ status: data.requiresApproval ? 202 : 200, data });
  }

  const callByBody = (ctx: RouteContext) => {
    // `capId` wins over `capabilityId`, which is used when the first is missing or blank.
    const { capId, capabilityId, params } = asRecord(ctx.body);
    const id = textOf(capId) || textOf(capabilityId);
    if (!id) throw new Refusal('capId_required', '需要 capId');
    return call(ctx, id, params);
  };

  return [
    serve(calls.openCapabilities, app, ({ caller: { appId, capabilityScopes } }) => {
      const { capabilities: all, authzEnabled } = capabilities.list();
      // The same test as in `call`, so the list doesn't offer what the key would be refused.
      const open = all.filter(({ id }) => apiScopeAllows(capabilityScopes, id));
      return { appId, count: open.length, authzEnabled, capabilities: open.map(summaryOf) };
    }),
    serve(calls.capabilityDetail, app, ({ params: { capId } }) => {
      const found = capabilities.list().capabilities.find(({ id, tool }) => id === capId || tool === capId);
      if (!found) throw new Refusal('capability_not_found', `没有这个能力：${capId}`);
      return found;
    }),
    // Who calls is asked once the body has been read: a call without a capability is wrong whoever makes it.
    route('POST', '/data/v1/invoke', { statuses }, callByBody),
    route('POST', '/cap/invoke', { statuses }, callByBody),
    serve(calls.invokeCapability, { statuses }, (ctx) => {
      const body = asRecord(ctx.body);
      // The parameters may be wrapped or be the body itself: {"params":{"deviceCode":"P1"}} and
      // {"deviceCode":"P1"} mean the same.
      return call(ctx, ctx.params.capId, body.params ?? body);
    }),
  ];
}

function summaryOf(entry: CapabilityEntry & { params?: unknown }) {
  // Null rather than undefined keeps `params` in the JSON.
  const { id, title, access, sensitivity, tool, params = null } = entry;
  return { id, title, access, sensitivity, tool, params };
}

/**
 * Never returns, so `call` goes on only with a real result. Authorization errors pass unchanged,
 * and engine errors keep their kind as the reason. Anything else is logged and becomes `internal`,
 * a 502.
 */
function failed(capId: string, error: unknown): never {
  if (error instanceof AuthzError) throw error;
  if (error instanceof EngineError) throw new Refusal(error.kind, error.message, { capId });
  console.error(error);
  throw new Refusal('internal', describeError(error) || 'unknown', { capId });
}
