import { randomInt } from 'node:crypto';
import type { AuditLog } from '#audit';
import { asRecord, newId, numberOf, Refusal, recordsIn, textOf } from '#common';
import type { Unchecked } from '#contracts/call';
import { domainsIn } from '#contracts/data-domains';
import type { DataRequest, DataWish } from '#contracts/data-service';
import type { DataGrant, DataScope } from '#contracts/dataauth';
import { isValidAppId } from '#contracts/manifest';
import { changeGrant, grantInForce } from '#dataauth';
import type { DataActor } from './identity.ts';
import { addRequest, listRequests, updateRequest } from './requests-store.ts';

const SHOWN = 30;
const USUAL_DAYS = 30;
const MOST_DAYS = 365;

/** Files a user's request for one kind of data of one system. The client's own key may ask for another app. */
export function fileRequest(requester: string, caller: DataActor, wanted: unknown): DataRequest {
  if (!requester) throw new Refusal('login_required', 'login_required（申请数据服务需要先登录Tarnello 账号）');
  const body: Unchecked<DataWish> = asRecord(wanted);
  const appId = textOf(body.appId) || caller.appId;
  if (!isValidAppId(appId)) {
    throw new Refusal('bad_app_id', `appId 不合法：${appId}（小写字母开头，2–39 位 a-z0-9-）`);
  }
  const [system, category, purpose] = [textOf(body.system), textOf(body.category), textOf(body.purpose)];
  if (!system || !category || !purpose) throw new Refusal('fields_required', 'system/category/purpose 必填');
  if (!domainsIn(category).length) throw new Refusal('fields_required', `category 里没有数据类别：${category}`);
  const at = Date.now();
  const random = randomInt(36 ** 4).toString(36);
  const request: DataRequest = {
    id: `req_${at.toString(36)}_${random.padStart(4, '0')}`,
    appId,
    requesterKeyId: caller.keyId,
    keyId: caller.keyId,
    envId: caller.envId,
    requester,
    system,
    category,
    purpose,
    days: Math.min(Math.max(numberOf(body.days) || USUAL_DAYS, 1), MOST_DAYS),
    status: 'pending',
    progress: 25,
    at,
  };
  addRequest(request);
  return request;
}

/** The latest requests of a caller, newest first. Where a person is named, only that person's: clients share a key. */
export function ownRequests(requester: string, { appId, keyId }: DataActor): DataRequest[] {
  return listRequests()
    .filter((request) => request.appId === appId || request.requesterKeyId === keyId)
    .filter((request) => !requester || request.requester === requester)
    .slice(-SHOWN)
    .reverse();
}

/** Grants what was asked for, whatever was decided about it before. */
export function approveRequest(id: string, actor: string, environmentId: string, audit: AuditLog): DataRequest {
  const request = listRequests().find((one) => one.id === id) ?? unknownRequest();
  const { appId, system, category, days, envId = environmentId } = request;
  changeGrant(appId, envId, (standing) => extendedGrant(grantInForce(standing), { ...request, envId }, actor));
  const decision = { status: 'approved', progress: 100, decidedAt: Date.now(), decidedBy: actor } as const;
  const decided = updateRequest(id, decision) ?? unknownRequest();
  audit.append({
    capabilityId: 'data:request:approve',
    capabilityTitle: '数据申请审批',
    actor,
    outcome: 'success',
    appId,
    params: { requestId: id, system, category, scope: `${system}/${category}`, days },
  });
  return decided;
}

/** What was granted for the request before stays granted. */
export function rejectRequest(id: string, actor: string, reason: string, audit: AuditLog): DataRequest {
  const why = reason ? { reason } : {};
  const decision = { status: 'rejected', progress: 0, decidedAt: Date.now(), decidedBy: actor } as const;
  const decided = updateRequest(id, { ...decision, ...why }) ?? unknownRequest();
  const { appId, system, category } = decided;
  audit.append({
    capabilityId: 'data:request:reject',
    capabilityTitle: '数据申请驳回',
    actor,
    outcome: 'denied',
    appId,
    params: { requestId: id, system, category, ...why },
  });
  return decided;
}

/**
 * The app's grant with reading of what was requested, for every type of device. Only what says no more than that gives way:
 * nobody loses other data, or writing, by asking. Nor is any of it prolonged: an older key of the app may last longer than
 * the grant.
 */
function extendedGrant(standing: DataGrant | null, request: DataRequest, createdBy: string): DataGrant {
  const { appId, envId, system } = request;
  const dataDomains = domainsIn(request.category);
  const isReplaced = (scope: DataScope) =>
    scope.system === system &&
    (scope.access ?? 'read') === 'read' &&
    Array.isArray(scope.dataDomains) &&
    scope.dataDomains.every((domain) => dataDomains.includes(domain));
  const kept: DataScope[] = recordsIn(standing?.dataScopes).filter((scope) => !isReplaced(scope));
  return {
    grantId: standing?.grantId ?? newId('g_', 8),
    appId,
    envId,
    dataScopes: [...kept, { system, dataDomains, access: 'read' }],
    ...(standing?.expiresAt && { expiresAt: standing.expiresAt }),
    status: 'active',
    createdAt: standing?.createdAt ?? new Date().toISOString(),
    createdBy,
    updatedAt: Date.now(),
  };
}

function unknownRequest(): never {
  throw new Refusal('request_not_found', '没有这个申请单');
}
