/*
 * Lists capabilities, looks one up, shows the grants and invokes a capability, all through the
 * shared `SERVICE`. Two routes lead to `invoke`, one with the id in the body and one with it in
 * the path, and they differ in the words that mark a write. `invoke` adds the app, the permission
 * tier and the actor before it hands the call on, and `explained` turns what fails on the way into
 * an answer.
 */
import { asRecord, Refusal, textOf } from '#common';
import type { Grant } from '#contracts/authorization';
import {
  type CapabilityEntry,
  type CapabilityInvokeResult,
  callCapability,
  listCapabilities,
} from '#contracts/capability';
import { type Answer, answer, type RouteContext, route, routeGroup, serve } from '#server';
import { resolveActor } from '../accounts/current.ts';
import { featureForm } from '../http.ts';
import { callFailure } from '../plane/call-failure.ts';
import { appContext, permissionTier } from '../plane/caller.ts';
import { SERVICE } from '../plane/service.ts';

export const routes = routeGroup({ envelope: featureForm }, [
  serve(listCapabilities, {}, () => explained(() => SERVICE.list())),
  route('GET', '/cap/grants', {}, listGrants),
  route('GET', '/cap/:capId', {}, ({ params }) => explained(() => findCapability(params.capId!))),
  route('POST', '/cap/invoke', {}, (ctx) => {
    const { capId, params } = asRecord(ctx.body);
    // Thrown outside `explained`, so this refusal does not pass through `callFailure`.
    if (!textOf(capId)) throw new Refusal('capId_required');
    return explained(() => invoke(ctx, textOf(capId), params, ['set', 'control']));
  }),
  serve(callCapability, {}, (ctx) => explained(() => invoke(ctx, ctx.params.capId, ctx.body, ['set']))),
]);

/**
 * Takes a function and not a promise, so that a synchronous throw is caught as well. The `await`
 * in the return is needed: without it a rejected promise would leave the `try` before the catch
 * could see it.
 */
async function explained<Data>(work: () => Data): Promise<Awaited<Data> | Answer<never>> {
  try {
    return await work();
  } catch (error) {
    return callFailure(error);
  }
}

/** A viewer may call nothing that writes, nor anything whose name has one of `writeWords` in it. */
async function invoke(
  { req }: Pick<RouteContext, 'req'>,
  capId: string,
  params: unknown,
  writeWords: string[],
): Promise<Answer<CapabilityInvokeResult>> {
  const app = await appContext(req);
  const { username: actor, role } = resolveActor(req);
  // A function, so the list is searched for viewers only. An id containing `control` is a write by
  // its name on `/cap/invoke`; on the other route it is one only if it also contains `set` or its
  // entry says `write`.
  const isWrite = () => writeWords.some((word) => capId.includes(word)) || entryOf(capId)?.access === 'write';
  if (role === 'viewer' && isWrite()) {
    throw new Refusal('role_viewer', 'viewer 角色无写权限', { reason: 'role_viewer' });
  }
  // `actor` comes last, so neither the app context nor the tier can replace the name taken from
  // the request.
  const context = { ...app, ...permissionTier(), actor };
  const data = await SERVICE.invoke(capId, asRecord(params), context);
  return answer({ status: data.requiresApproval ? 202 : 200, data });
}

/**
 * An entry answers to its id or to its tool name; the first match in list order wins.
 */
function entryOf(capId: string): CapabilityEntry | undefined {
  return SERVICE.list().capabilities.find(({ id, tool }) => id === capId || tool === capId);
}

function findCapability(capId: string): CapabilityEntry {
  const entry = entryOf(capId);
  if (!entry) throw new Refusal('capability_not_found', `capability_not_found: ${capId}`);
  return entry;
}

function listGrants() {
  const grants = SERVICE.guard.store.list().map(grantView);
  return { authzEnabled: SERVICE.authzEnabled, count: grants.length, grants };
}

function grantView(grant: Grant) {
  const { grantId, appId, capabilityId, access, scope, requireApproval, expiresAt, timeWindow, status } = grant;
  const hours = timeWindow && { from: timeWindow.from, to: timeWindow.to, rule: timeWindow.rule };
  // Null instead of undefined, since JSON would drop the field altogether.
  const deviceIds = scope.deviceIds ?? null;
  return { grantId, appId, capabilityId, access, deviceIds, requireApproval, expiresAt, timeWindow: hours, status };
}
