import { setTimeout as wait } from 'node:timers/promises';
import { asList, cutUnits, describeError, isAbsent, Refusal, serial, textOf } from '#common';
import type { AppGrantSummary, AppKeyRequest } from '#contracts/app-keys';
import { type KeyValidation, listKeys } from '#contracts/data-service';
import type { DataScope, PublicKeyView } from '#contracts/dataauth';
import { describeScopes, earlierEnd, scopeCoverage } from '#dataauth';
import * as requests from '../app-key-requests.ts';
import { hasExpired, listKeys as keptKeys } from '../appkeys.ts';
import type { DataKeyChecks } from '../apps/review/data-keys.ts';
import { type DataChannel, refusedByData } from './channel.ts';
import type { AppKeyIssuing } from './key-issuing.ts';

/** What becomes of a developer's request. Each is decided once, however often it is asked. */
export interface RequestDecisions {
  /** Requests as their approver has to read them: with what their apps keep, as far as the data service tells. */
  inFull(requests: AppKeyRequest[]): Promise<AppKeyRequest[]>;
  /** `keptAsRead`: what the app keeps, as the approver was shown it. If it is something else by now, nothing is issued. */
  approve(id: string, actor: string, keptAsRead?: unknown): Promise<AppKeyRequest>;
  reject(id: string, actor: string, reason: unknown): Promise<AppKeyRequest>;
  withdraw(id: string, developer: { id: string; email: string }): Promise<AppKeyRequest>;
}

/** A list of requests doesn't wait longer for a data service that is silent. An approval does, or it is refused. */
const SILENCE_MS = 5000;

interface Collaborators {
  dataChannel: DataChannel;
  appKeys: AppKeyIssuing;
  keyChecks: DataKeyChecks;
}

export function createRequestDecisions(dataRoot: string, collaborators: Collaborators): RequestDecisions {
  const { dataChannel, appKeys, keyChecks } = collaborators;
  const underWay = new Set<string>();

  /** The request while it is decided: until then nobody else decides about it. */
  async function deciding<T>(id: string, verb: string, decide: (request: AppKeyRequest) => Promise<T>): Promise<T> {
    const request = pending(id, verb);
    if (underWay.has(id)) throw new Refusal('request_being_decided', '这张申请单正在处理中，请稍后刷新');
    underWay.add(id);
    try {
      return await decide(request);
    } finally {
      underWay.delete(id);
    }
  }

  function pending(id: string, verb: string): AppKeyRequest {
    const request = find(id);
    if (request.status !== 'pending') throw new Refusal('request_not_pending', `只有待审批的申请单可以${verb}`);
    return request;
  }

  function find(id: string): AppKeyRequest {
    const request = requests.get(dataRoot, id);
    if (!request) throw new Refusal('request_not_found', '申请单不存在');
    return request;
  }

  async function note(id: string, decision: Partial<AppKeyRequest>): Promise<AppKeyRequest> {
    const noted = await requests.update(dataRoot, id, { decidedAt: new Date().toISOString(), ...decision });
    if (!noted) throw new Error(`request ${id} is gone`);
    return noted;
  }

  /** An approval may have broken off after it had issued a key, and before that was noted. */
  const leftKey = ({ id, appId }: AppKeyRequest) =>
    keptKeys(dataRoot, { appId, status: 'active' }).find(({ label }) => label === labelOf(id));

  /**
   * What the app has now beside what is asked for. The next key takes the place of all that was granted, so it opens this as
   * well, for the new term: nobody asked to lose anything.
   */
  async function keptFor(request: AppKeyRequest): Promise<AppKeyRequest['kept']> {
    const present = await presentKey(request);
    const opened = present && (await openedBy(present));
    if (!opened?.dataScopes.length) return;
    const { uncovered } = scopeCoverage(request.dataScopes, opened.dataScopes.map(inFullWords));
    const dataScopes = uncovered.toSorted((one, next) => Number(mayWrite(next)) - Number(mayWrite(one))); // first of all
    return { dataScopes, expiresAt: opened.expiresAt };
  }

  /** The app's newest key, whoever has issued it; none if it is another developer's: new apps may share an id. */
  async function presentKey({ appId, devId }: AppKeyRequest): Promise<PublicKeyView | null> {
    const reply = await dataChannel.ask(listKeys, {}, { appId, status: 'active' });
    if (!reply.ok) throw refusedByData(reply, 'data_check_failed', '数据服务没有说明应用现有的授权');
    const newest = reply.data.keys.find((key) => !hasExpired(key));
    const source = newest && requests.list(dataRoot, { appId }).find(({ keyId }) => keyId === newest.keyId);
    return newest && (!source || source.devId === devId) ? newest : null;
  }

  async function keyFor(request: AppKeyRequest, actor: string): Promise<string> {
    const { id, appId, dataScopes, days } = request;
    const left = leftKey(request);
    if (left && scopeCoverage((await openedBy(left))?.dataScopes, dataScopes).ok) return left.keyId;
    const terms = { appId, label: labelOf(id), dataScopes, ttlDays: days || 365, createdBy: `market-admin:${actor}` };
    return (await appKeys.issueAppKey(terms)).keyId;
  }

  /** What a key opens now, and until when. Without the data service nobody can say what would be lost. */
  async function openedBy({ appId, keyId }: Pick<PublicKeyView, 'appId' | 'keyId'>): Promise<AppGrantSummary | null> {
    const { ok, reason, message, checks, grant, key } = await keyChecks.validateDataKey(appId, keyId);
    if (!checks && reason !== 'key_not_found') throw new Refusal('data_unreachable', message ?? '数据服务没有答复');
    return ok && grant ? grantSummary(grant, key?.expiresAt) : null;
  }

  /** Ends a request that gets no key. */
  async function close(request: AppKeyRequest, decision: Partial<AppKeyRequest>): Promise<AppKeyRequest> {
    const left = leftKey(request);
    if (left) await appKeys.revokeAppKey(left.keyId, { by: 'market', reason: `request_${decision.status}` });
    return note(request.id, decision);
  }

  /** Whatever the data service has not confirmed stays empty. */
  async function grantFromData(appId: string, keyId: string): Promise<AppGrantSummary | null> {
    const { grant, key } = await keyChecks.validateDataKey(appId, keyId);
    return grant ? grantSummary(grant, key?.expiresAt) : null;
  }

  /** A key that no request names would live on unseen. */
  async function revokeUnnoted(keyId: string, actor: string, fault: unknown): Promise<Refusal> {
    const revocation = { by: `market-admin:${actor}`, reason: 'market_request_save_failed' };
    const outcome = await appKeys.revokeAppKey(keyId, revocation).then(
      () => '已吊销该 KEY',
      () => `该 KEY（${keyId}）未能吊销，再次处理该申请时会沿用或吊销`,
    );
    return new Refusal('request_save_failed', `签发成功但写入申请台账失败，${outcome}：${describeError(fault)}`);
  }

  return {
    inFull(found) {
      const nobody = wait(SILENCE_MS, undefined, { ref: false });
      return Promise.all(
        found.map(async (one) => {
          const kept = one.status === 'pending' && (await Promise.race([keptFor(one), nobody]).catch(() => undefined));
          return kept ? { ...one, kept } : one;
        }),
      );
    },
    approve: (id, actor, keptAsRead) =>
      // one after another: each key opens what the one before it did
      deciding(id, '批准', (request) =>
        serial(`key of ${request.appId}`, async () => {
          dataChannel.requireConfigured();
          const { dataScopes: kept } = (await keptFor(request)) ?? { dataScopes: [] };
          if (!isAbsent(keptAsRead) && JSON.stringify(keptAsRead) !== JSON.stringify(kept)) {
            throw new Refusal('request_changed', '应用现有的数据授权刚刚变了，请刷新后重新确认范围');
          }
          const keyId = await keyFor({ ...request, dataScopes: [...request.dataScopes, ...kept] }, actor);
          const grant = await grantFromData(request.appId, keyId);
          try {
            return await note(id, { status: 'approved', keyId, decidedBy: actor, grant });
          } catch (error) {
            throw await revokeUnnoted(keyId, actor, error);
          }
        }),
      ),
    reject: (id, actor, given) =>
      deciding(id, '驳回', async (request) => {
        const reason = textOf(given);
        if (reason.length < 2) throw new Refusal('reason_required', '驳回必须填写原因（会展示给开发者）');
        if (reason.length > 200) throw new Refusal('reason_too_long', '驳回原因最多 200 字');
        return close(request, { status: 'rejected', reason, decidedBy: actor });
      }),
    async withdraw(id, developer) {
      const { devId } = find(id);
      if (devId && devId !== developer.id) throw new Refusal('not_owner', '只能撤回自己的申请单');
      const decidedBy = developer.email || developer.id;
      return deciding(id, '撤回', (request) => close(request, { status: 'withdrawn', decidedBy }));
    },
  };
}

/** A scope may leave out what it doesn't narrow down, and `*` opens writing too. */
function inFullWords(scope: DataScope): DataScope {
  const { system, deviceType, dataDomains } = scope;
  const access = mayWrite(scope) ? 'write' : 'read';
  return { system: system || '*', deviceType: deviceType || '*', dataDomains, access };
}

const mayWrite = ({ access }: DataScope) => access === 'write' || access === '*';

const labelOf = (id: string) => cutUnits(`数据授权申请 ${id}`, 60);

/** What a key with this end opens under its grant. */
export function grantSummary(grant: NonNullable<KeyValidation['grant']>, keyEnd?: string | null): AppGrantSummary {
  const dataScopes = asList<DataScope>(grant.dataScopes);
  return {
    grantId: grant.grantId ?? null,
    scopeText: grant.scopeText || describeScopes(dataScopes),
    dataScopes,
    expiresAt: earlierEnd(keyEnd ?? null, grant.expiresAt ?? null),
  };
}
