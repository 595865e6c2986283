import { asRecord, textOf } from '#common';
import type { Grant } from '#contracts/authorization';
import type { CapabilityEntry } from '#contracts/capability';
import type { RouteContext } from '#server';
import { resolveActor } from '../accounts/current.ts';
import { type Answer, answerRoute, refuse, success } from '../plane/answer.ts';
import { callFailure } from '../plane/call-failure.ts';
import { appContext, permissionTier } from '../plane/caller.ts';
import { SERVICE } from '../plane/service.ts';

export const routes = [
  answerRoute('GET', '/cap/list', () => explained(() => success(SERVICE.list()))),
  answerRoute('GET', '/cap/grants', listGrants),
  answerRoute('GET', '/cap/:capId', ({ params }) => explained(() => findCapability(params.capId!))),
  answerRoute('POST', '/cap/invoke', (ctx) => {
    const { capId, params } = asRecord(ctx.body);
    if (!textOf(capId)) return refuse(400, 'capId_required');
    return explained(() => invoke(ctx, textOf(capId), params, ['set', 'control']));
  }),
  answerRoute('POST', '/cap/:capId/invoke', (ctx) =>
    explained(() => invoke(ctx, ctx.params.capId!, ctx.body, ['set'])),
  ),
];

async function explained(answer: () => Answer | Promise<Answer>): Promise<Answer> {
  try {
    return await answer();
  } catch (error) {
    return callFailure(error);
  }
}

/** A viewer may call nothing that writes, nor anything whose name has one of `writeWords` in it. */
async function invoke({ req }: RouteContext, capId: string, params: unknown, writeWords: string[]): Promise<Answer> {
  const app = await appContext(req);
  const { username: actor, role } = resolveActor(req);
  const isWrite = () => writeWords.some((word) => capId.includes(word)) || entryOf(capId)?.access === 'write';
  if (role === 'viewer' && isWrite()) {
    return refuse(403, 'viewer 角色无写权限', { reason: 'role_viewer' });
  }
  const context = { ...app, ...permissionTier(), actor };
  const result = await SERVICE.invoke(capId, asRecord(params), context);
  return success(result, result.requiresApproval ? 202 : 200);
}

function entryOf(capId: string): CapabilityEntry | undefined {
  return SERVICE.list().capabilities.find(({ id, tool }) => id === capId || tool === capId);
}

function findCapability(capId: string): Answer {
  const entry = entryOf(capId);
  return entry ? success(entry) : refuse(404, `capability_not_found: ${capId}`);
}

function listGrants(): Answer {
  const grants = SERVICE.guard.store.list().map(grantView);
  return success({ authzEnabled: SERVICE.authzEnabled, count: grants.length, grants });
}

function grantView(grant: Grant) {
  const { grantId, appId, capabilityId, access, scope, requireApproval, expiresAt, timeWindow, status } = grant;
  const hours = timeWindow && { from: timeWindow.from, to: timeWindow.to, rule: timeWindow.rule };
  const deviceIds = scope.deviceIds ?? null;
  return { grantId, appId, capabilityId, access, deviceIds, requireApproval, expiresAt, timeWindow: hours, status };
}
