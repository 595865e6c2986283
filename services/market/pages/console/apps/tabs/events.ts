/*
 * Turns audit entries, keys, data access requests and version deployments into events of one
 * common shape and merges them, newest first. Each source has its own converter. An audit entry
 * gives exactly one event, a key or a request up to two, and a version at most one, depending on
 * which times are recorded. The converters share no state, and only the merge puts their results
 * in order. Audit records are taken as given, so records of several apps have to go through the
 * filter here first.
 */
import type { AppKeyRecord, AppKeyRequest } from '#contracts/app-keys';
import type { AdminAppDetail, MarketAuditRecord } from '#contracts/market-admin';
import { scopeText } from '../../../shared/data-access.ts';
import { actionLabel, keyKindLabel, REQUEST_STATUS_LABEL, textOf } from '../../../shared/labels.ts';

/** Something that happened to an app. */
export interface AppEvent {
  /**
   * Compared as plain text when sorting, so the order is right only if every source writes its
   * times in the same format.
   */
  at: string;
  kind: '审核' | 'KEY' | '授权' | '部署';
  /** How it went. */
  mark: 'approve' | 'reject' | 'submit' | 'offline' | '';
  title: string;
  /** Who did it, or where. */
  by: string;
  detail: string;
}

interface Records {
  audit: readonly MarketAuditRecord[];
  keys: readonly AppKeyRecord[];
  requests: readonly AppKeyRequest[];
  versions: AdminAppDetail['versions'];
}

/** What is recorded of an app in several places, the newest first. */
export function appEvents({ audit, keys, requests, versions }: Records): AppEvent[] {
  // The sort is stable, so events of the same time keep the order of this list: audit, keys,
  // requests, deployments.
  return [
    ...audit.map(noted),
    ...keys.flatMap(keyEvents),
    ...requests.flatMap(requestEvents),
    ...versions.flatMap(deployment),
  ].sort((a, b) => (a.at === b.at ? 0 : a.at < b.at ? 1 : -1));
}

/** The records about an app and its versions: `app:pump` begins like `app:pump-2` too. */
export function aboutApp(appId: string, records: readonly MarketAuditRecord[]): MarketAuditRecord[] {
  return records.filter(({ target }) => target === `app:${appId}` || target.startsWith(`app:${appId}@`));
}

const MARKS = ['approve', 'reject', 'submit', 'offline'] as const;

function noted({ at, actor, action, target, detail }: MarketAuditRecord): AppEvent {
  // `app.approve` loses its prefix and matches approve; an action that is not among the marks gets
  // the empty one.
  const mark = MARKS.find((name) => name === action.replace(/^app\./, '')) ?? '';
  const title = `${actionLabel(action)} · ${target}`;
  return { at, kind: '审核', mark, title, by: actor || '—', detail: detail ? JSON.stringify(detail) : '' };
}

function keyEvents(key: AppKeyRecord): AppEvent[] {
  const { keyId, createdAt, createdBy, revokedAt, revokedBy, revokeReason } = key;
  const events: AppEvent[] = [];
  // The two times are looked at separately: a key without a creation time can still give the event
  // of its revocation.
  if (createdAt) {
    const by = `${keyKindLabel(key.kind)} · ${createdBy || '—'}`;
    const detail = scopeText(key.dataScopes);
    events.push({ at: createdAt, kind: 'KEY', mark: 'submit', title: `签发 KEY ${keyId}`, by, detail });
  }
  if (revokedAt) {
    const by = revokedBy || '管理员';
    const detail = revokeReason ?? '';
    events.push({ at: revokedAt, kind: 'KEY', mark: 'reject', title: `吊销 KEY ${keyId}`, by, detail });
  }
  return events;
}

function requestEvents(request: AppKeyRequest): AppEvent[] {
  const { id, createdAt, requester, decidedAt, decidedBy, status, reason, keyId } = request;
  const events: AppEvent[] = [];
  if (createdAt) {
    const detail = scopeText(request.dataScopes);
    const by = requester || '—';
    events.push({ at: createdAt, kind: '授权', mark: 'submit', title: `申请数据授权 ${id}`, by, detail });
  }
  if (decidedAt) {
    // Any decided request that is not approved is marked as rejected, while the title takes its
    // wording from the status itself.
    const mark = status === 'approved' ? 'approve' : 'reject';
    const title = `${textOf(REQUEST_STATUS_LABEL, status)}数据授权 ${id}`;
    // A written reason comes first; the key's ID is shown only where there is none.
    const detail = reason || (keyId ? `keyId ${keyId}` : '');
    events.push({ at: decidedAt, kind: '授权', mark, title, by: decidedBy || '—', detail });
  }
  return events;
}

/** What a version's record says of its last deployment. */
interface Deployment {
  at?: string;
  ok?: boolean;
  /** Nothing had to be deployed, or nothing could be. */
  skipped?: boolean;
  reason?: string;
  envId?: string;
  vmId?: string;
  message?: string | null;
  target?: string;
}

function deployment({ version, envDeploy }: AdminAppDetail['versions'][number]): AppEvent[] {
  // The type is asserted, not checked, so each field is treated as possibly absent. A version
  // without a record becomes an empty object and gives no event, as it has no time.
  const { at, ok, skipped, reason, envId, vmId, message, target } = (envDeploy ?? {}) as Deployment;
  if (!at) return [];
  const event = { at, kind: '部署', title: `环境部署 ${version}`, by: envId || vmId || '环境台' } as const;
  // Failure is tested first, so a record that is both failed and skipped shows as failed. Only an
  // explicit false counts; a missing `ok` goes on to the cases below.
  if (ok === false) return [{ ...event, mark: 'reject', detail: message || '失败' }];
  if (skipped) return [{ ...event, mark: '', detail: `未部署${reason ? `：${reason}` : ''}` }];
  return [{ ...event, mark: 'approve', detail: target ?? '' }];
}
