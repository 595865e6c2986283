import { cutUnits, Refusal, serial } from '#common';
import { createVm, type NewVm, type PublicVm } from '#contracts/environments';
import { envRequestHistory } from '#contracts/market-environments';
import { RelayedRefusal } from '#server';
import { type AppOwnership, appOwnerInfo } from '../../apps/owners.ts';
import { audit } from '../../audit.ts';
import { readEnvironments } from '../../environment-service/all-environments.ts';
import type { EnvironmentClient, EnvironmentReply } from '../../environment-service/client.ts';
import { changeEnvRequests, loadEnvRequests, publicEnvRequest, roundOf, type StoredRequest } from './records.ts';

/** Whoever approves waits for minutes if need be. */
const LIST_MS = 15_000;

export interface Approved {
  request: StoredRequest;
  env: PublicVm | null;
}

/**
 * Makes the environment that somebody has asked for, and notes it. When that fails the request stays as it was, so that
 * a later approval can succeed. The caller sees to it that nobody else decides about the request meanwhile.
 */
export async function approveEnvRequest(
  dataRoot: string,
  environments: EnvironmentClient,
  request: StoredRequest,
  actor: string,
): Promise<Approved> {
  const { id, appId } = request;
  const note = (detail: Record<string, unknown>) =>
    audit(dataRoot, {
      actor,
      action: 'env.request.approve',
      target: `env-request:${id}`,
      detail: { requestId: id, appId, ...detail },
    });

  /** The request may have been dropped meanwhile as the oldest of too many; what was made for it keeps its record. */
  const change = (edit: (one: StoredRequest, now: string) => void) =>
    changeEnvRequests(dataRoot, (requests) => {
      const stored = requests.find((one) => one.id === id) ?? structuredClone(request);
      edit(stored, new Date().toISOString());
      if (!requests.includes(stored)) requests.push(stored);
      return structuredClone(stored);
    });

  const app = await appOwnerInfo(dataRoot, appId);
  if (!app) {
    const message = '应用已不在市场台账里，暂时不能创建环境';
    const kept = await change((one) => {
      one.lastError = message;
    });
    throw new Refusal('app_not_found', message, { request: publicEnvRequest(kept) });
  }

  // one after another: a request takes no environment that was just made for another one like it
  return serial(`env-request:${appId}`, async () => {
    const reply = await environmentFor(dataRoot, environments, request, app, actor);
    if (!reply.ok) {
      const { status, code, message } = faultOf(reply);
      const kept = await change((one, now) => {
        one.lastError = cutUnits(message, 200);
        one.lastErrorAt = one.updatedAt = now;
        one.history = [
          ...envRequestHistory(one),
          { action: 'approve_failed', at: now, by: actor, note: one.lastError },
        ];
      });
      note({ decidedBy: actor, result: code });
      throw new RelayedRefusal(status, code, message, { request: publicEnvRequest(kept) });
    }
    const envId = reply.data?.id ?? null;
    const approved = await change((one, now) => {
      const step = { action: 'approve', at: now, by: actor, note: envId ? `环境 ${envId}` : '' } as const;
      const history = [...envRequestHistory(one), step];
      const decided = { decidedAt: now, decidedBy: actor, updatedAt: now, lastError: null };
      Object.assign(one, { status: 'approved', envId, attempt: roundOf(one), ...decided, history });
    });
    note({ envId, decidedBy: actor, result: 'approved' });
    return { request: approved, env: reply.data };
  });
}

/** The environment of a request: made now, or by an approval that broke off before it could be noted. */
async function environmentFor(
  dataRoot: string,
  environments: EnvironmentClient,
  request: StoredRequest,
  app: AppOwnership,
  actor: string,
): Promise<EnvironmentReply<PublicVm>> {
  const { name, cpu, memMB, diskGB, reason, appId, envType } = request;
  const listed = await readEnvironments(environments, LIST_MS);
  if (!listed.data) return { ...listed, data: null };
  const taken = new Set(loadEnvRequests(dataRoot).map(({ envId }) => envId));
  const left = listed.data.find(
    (vm) =>
      vm.createdBy?.startsWith(MADE_FOR_REQUEST) &&
      vm.createdAt > request.createdAt &&
      !taken.has(vm.id) &&
      [vm.appId, vm.envType, vm.name, vm.purpose].join('\n') === [appId, envType, name, reason].join('\n'),
  );
  if (left) return { ...listed, data: left };
  const wanted: NewVm = {
    name,
    cpu,
    memMB,
    diskGB,
    purpose: reason,
    appId,
    envType,
    appName: request.appName || app.appName,
    ...(app.ownerId && { ownerId: app.ownerId }),
    ...(app.ownerName && { ownerName: app.ownerName }),
    ...(app.ownerEmail && { ownerEmail: app.ownerEmail }),
    createdBy: cutUnits(MADE_FOR_REQUEST + actor, 80),
  };
  return environments.change(createVm, {}, wanted);
}

const MADE_FOR_REQUEST = 'env-request:';

/** Without a reply of the service. */
const NO_REPLY = {
  env_not_configured: { status: 503, message: '环境服务未配置（MARKET_ENV_BASE），暂时不能创建环境' },
  env_unreachable: { status: 502, message: '环境服务暂不可达，请稍后重试' },
};

function faultOf({ status, reason, message }: EnvironmentReply<unknown>) {
  if (status === 409 && ['quota_exceeded', 'no_host_capacity'].includes(reason)) {
    const why = message || '环境配额或宿主容量不足';
    return { status, code: 'quota_exceeded', message: `配额不足，申请保持待审批：${why}` };
  }
  const silent = status === 0 ? NO_REPLY[reason === 'env_not_configured' ? reason : 'env_unreachable'] : null;
  const why = silent?.message ?? (message || '创建环境失败');
  return {
    status: silent?.status ?? (status >= 400 ? status : 502),
    code: reason || 'env_create_failed',
    message: `${why}（申请保持待审批，可稍后重试）`,
  };
}
