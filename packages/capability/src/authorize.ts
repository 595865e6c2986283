import { textOf } from '#common';
import { type CapabilityEntry, type CapabilityParams, GRANT_ENDED } from '#contracts/capability';
import { deviceTypeOf } from '#contracts/catalog';
import { DATA_DOMAINS } from '#contracts/data-domains';
import type { DataGrant, ScopeCheck } from '#contracts/dataauth';
import type { Decision } from '#contracts/decisions';
import { checkScope, dependsOnEngineNames } from '#dataauth';
import type { CallRecord } from './audit-trail.ts';
import type { EngineClient } from './engine-client.ts';
import { AuthzError, type RefusalReason } from './errors.ts';
import type { Guard } from './guard.ts';

/** Who calls, as the serving process has established it; nothing here is taken from the call's parameters. */
export interface CallContext {
  appId?: string | null;
  keyId?: string | null;
  auth?: 'key' | 'legacy' | null;
  /** What the app's key may touch. */
  dataGrant?: DataGrant | null;
  /** The app had such a grant, and it was revoked or has expired. */
  dataGrantEnded?: boolean;
  /** `readonly`, `standard` or `full`; anything else counts as `standard`. */
  permission?: string;
  /** Whether `permission` comes from this server's own configuration. */
  permissionTrusted?: boolean;
  /** The person behind the call. */
  actor?: string | null;
}

export type Permit =
  | { kind: 'allowed'; matchedGrantId: string | null; autoApproved: boolean }
  | { kind: 'held'; matchedGrantId: string | null; message: string }
  | { kind: 'refused'; error: AuthzError; record: CallRecord };

/**
 * Whether a call may run: may the key touch the data, do the grants allow the call, and must somebody approve it. Fails
 * with an `EngineError` where only the engine could say what the device is, and it is silent.
 */
export async function authorize(
  { guard, engine }: { guard: Guard; engine: EngineClient },
  entry: CapabilityEntry,
  params: CapabilityParams,
  context: CallContext,
): Promise<Permit> {
  const { appId = null, dataGrant, actor = null } = context;
  const capabilityId = entry.id;
  // A registered app has rights of its own. They must not open to its key what the end of its data grant has closed.
  if (dataGrant || (context.dataGrantEnded && appId && guard.isRegistered(appId))) {
    const scope = await checkData(engine, dataGrant, { capabilityId, deviceCode: deviceOf(params) });
    if (!scope.ok) {
      return refuse(scope.reason, outsideText(scope.detail.missing), scope.detail, { detail: scope.detail });
    }
  }
  const { reason, message, matchedGrantId = null } = decide(guard, entry, params, context);
  if (reason && reason !== 'approval_required') {
    const text = context.dataGrantEnded ? GRANT_ENDED : message || '授权拒绝';
    return refuse(reason, text, { appId, capabilityId, matchedGrantId }, { matchedGrantId });
  }
  const tier = textOf(context.permission).toLowerCase();
  if (tier === 'readonly' && entry.access === 'write') {
    const text = '当前为只读权限，写操作被拒绝';
    return refuse('permission_readonly', text, { appId, capabilityId }, { actor, matchedGrantId });
  }
  const autoApproved = tier === 'full' && context.permissionTrusted === true;
  if (reason && !autoApproved) {
    // The guard's own words would say that nobody can approve it: it knows of no approvers, and nothing of tickets.
    return { kind: 'held', matchedGrantId, message: '该操作需要审批，未下发' };
  }
  return { kind: 'allowed', matchedGrantId, autoApproved };
}

/** Reading takes several kinds of data at once, so a key for most of them opens nothing. */
function outsideText(missing: unknown): string {
  if (!Array.isArray(missing)) return '数据范围不足：请求的数据资产不在该应用授权范围内';
  const titles = DATA_DOMAINS.filter(({ id }) => missing.includes(id)).map(({ title }) => title);
  return `数据范围不足：该应用的授权还缺「${titles.join('」「')}」，补齐后才能读取`;
}

/** The device that a call names. */
export function deviceOf(params: CapabilityParams): string | null {
  return textOf(params?.deviceCode) || textOf(params?.deviceId) || null;
}

/** Grants may name systems and types as the engine's catalogue does, which is asked only where its answer can matter. */
async function checkData(
  engine: EngineClient,
  grant: DataGrant | null | undefined,
  call: { capabilityId: string; deviceCode: string | null },
): Promise<ScopeCheck> {
  const check = checkScope(grant, call);
  const depends = check.ok || !grant ? null : dependsOnEngineNames(grant, call);
  if (!depends) return check;
  const devices = await engine.catalog().catch((fault) => {
    if (depends === 'verdict') throw fault;
    return []; // it is refused in any case
  });
  const device = devices.find(({ deviceCode }) => deviceCode === call.deviceCode);
  if (!device) return check;
  const engineNames = { system: device.systemCode, deviceType: deviceTypeOf(device) };
  return checkScope(grant, { ...call, engineNames });
}

type Judgement = Pick<Decision, 'reason' | 'matchedGrantId'> & { message?: string };

/** An app that is known only by its key has the key's data scope as its whole permission; its writes need approval. */
function decide(guard: Guard, entry: CapabilityEntry, params: CapabilityParams, context: CallContext): Judgement {
  const { appId, dataGrant } = context;
  if (appId && dataGrant && !guard.isRegistered(appId)) {
    const reason = entry.access === 'write' ? 'approval_required' : undefined;
    return { reason, matchedGrantId: `data:${dataGrant.grantId || 'grant'}` };
  }
  return guard.check({ appId, capabilityId: entry.id, access: entry.access, deviceId: deviceOf(params) });
}

function refuse(reason: RefusalReason, message: string, detail: Record<string, unknown>, record: CallRecord): Permit {
  return { kind: 'refused', error: new AuthzError(reason, message, detail), record };
}
