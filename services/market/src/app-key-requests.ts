/*
 * Keeps the requests of developers for data access in one JSON document below the data root.
 * Reading goes through the store's read and writing through its change, whose callback edits the
 * ledger in place and returns the answer for the caller. Entries leave as views, without the
 * digest and with defaults for fields that are missing. The digest serves create alone, which uses
 * it to recognise a request that is already open.
 */
import { randomBytes } from 'node:crypto';
import path from 'node:path';
import { type DocumentStore, documentStore, isRecord, newestFirst, recordsIn } from '#common';
import type { AppKeyRequest } from '#contracts/app-keys';
import type { DataScope } from '#contracts/dataauth';

/** What a developer fills in. */
export type NewRequest = Pick<
  AppKeyRequest,
  'appId' | 'devId' | 'requester' | 'dataScopes' | 'purpose' | 'writePurpose' | 'days' | 'contact' | 'note'
>;

/** As it is stored: two requests for the same data of the same app have the same digest. */
type Entry = AppKeyRequest & { scopeDigest: string };

interface Ledger {
  requests: Entry[];
}

interface RequestFilter {
  appId?: string;
  devId?: string | null;
  status?: string;
}

/** The newest first. */
export function list(dataRoot: string, { appId, devId, status }: RequestFilter = {}): AppKeyRequest[] {
  // Entries become views before they are filtered, so one stored without a status is found under
  // 'pending'. A filter that is undefined or null lets everything through: devId null does not
  // mean requests without a developer.
  return ledger(dataRoot)
    .read()
    .requests.map(viewOf)
    .filter((one) => (!appId || one.appId === appId) && (!devId || one.devId === devId))
    .filter((one) => !status || one.status === status)
    .sort(newestFirst(({ createdAt }) => createdAt ?? ''));
}

export function get(dataRoot: string, id: string): AppKeyRequest | null {
  const entry = entryOf(ledger(dataRoot).read(), id);
  return entry ? viewOf(entry) : null;
}

export function latestForApp(dataRoot: string, appId: string, devId?: string): AppKeyRequest | null {
  return list(dataRoot, { appId, devId })[0] ?? null;
}

export function hasPending(dataRoot: string, appId: string, devId?: string): boolean {
  return list(dataRoot, { appId, devId, status: 'pending' }).length > 0;
}

/** Whoever asks for the same again, while it is undecided, gets the request that is there. */
export function create(dataRoot: string, asked: NewRequest): Promise<{ request: AppKeyRequest; existing: boolean }> {
  // The search and the push share one synchronous callback, so no other call in this process can
  // add the same request between them.
  return ledger(dataRoot).change(({ requests }) => {
    const scopeDigest = digestOf(asked.appId, asked.dataScopes);
    // Purpose, days, contact and note aren't compared. Whoever asks again with other values there
    // gets the open request back unchanged. A decided request doesn't match, so the same data can
    // be asked for anew.
    const open = requests.find(
      (one) => one.status === 'pending' && one.scopeDigest === scopeDigest && one.devId === asked.devId,
    );
    if (open) return { request: viewOf(open), existing: true };
    const { appId, devId, requester, dataScopes, purpose, writePurpose, days, contact, note } = asked;
    const entry: Entry = {
      id: `req_${Date.now()}_${randomBytes(3).toString('hex')}`,
      appId,
      devId,
      requester,
      dataScopes,
      scopeDigest,
      purpose,
      writePurpose,
      days,
      contact,
      note,
      status: 'pending',
      keyId: null,
      reason: null,
      grant: null,
      createdAt: new Date().toISOString(),
      decidedAt: null,
      decidedBy: null,
    };
    requests.push(entry);
    return { request: viewOf(entry), existing: false };
  });
}

/** Whether the request may still be decided is for the caller to know. */
export function update(dataRoot: string, id: string, patch: Partial<AppKeyRequest>): Promise<AppKeyRequest | null> {
  return ledger(dataRoot).change((document) => {
    const entry = entryOf(document, id);
    // Only fields that the patch names are overwritten, but a field named with the value undefined
    // is overwritten too. An unknown id gives null.
    return entry ? viewOf(Object.assign(entry, patch)) : null;
  });
}

function ledger(dataRoot: string): DocumentStore<Ledger> {
  return documentStore(path.join(dataRoot, 'app-key-requests.json'), ledgerIn, {
    damaged: 'set-aside',
    onDamage: () => console.error('[market] 数据授权申请台账已损坏：按空台账读取，下次写入前另存原文件'),
  });
}

/**
 * The default applies to undefined and makes an empty ledger. Only the outline is checked here,
 * not the fields of each request, so viewOf must cope with gaps.
 */
function ledgerIn(found: unknown = { requests: [] }): Ledger | null {
  const isLedger = isRecord(found) && Array.isArray(found.requests) && found.requests.every(isRecord);
  return isLedger ? (found as unknown as Ledger) : null;
}

const entryOf = ({ requests }: Ledger, id: string) => requests.find((one) => one.id === id);

/**
 * Writes the scopes as plain text in which order and repeats don't matter. A scope with only the
 * domains b, a, b gets '*' for system and device type, 'read' for access and the domains a, b,
 * just like one that names a, b.
 */
function digestOf(appId: string, scopes: DataScope[]): string {
  const entries = recordsIn(scopes).map(({ system, deviceType, access, dataDomains }: DataScope) => ({
    system: system || '*',
    deviceType: deviceType || '*',
    access: access || 'read',
    dataDomains: [...new Set(dataDomains)].sort(),
  }));
  // The keys of each entry stand in a fixed order, so equal scopes give equal texts. The digest is
  // stored: after a change to this format, requests that are still open would no longer match new
  // ones.
  return `${appId}:[${entries.map((entry) => JSON.stringify(entry)).sort()}]`;
}

/**
 * The view is a new object, but nested values such as dataScopes are still those of the entry.
 */
function viewOf({ scopeDigest: _, ...entry }: Entry): AppKeyRequest {
  return {
    ...entry,
    devId: entry.devId ?? null,
    requester: entry.requester ?? '',
    dataScopes: Array.isArray(entry.dataScopes) ? entry.dataScopes : [],
    purpose: entry.purpose ?? '',
    writePurpose: entry.writePurpose ?? '',
    days: entry.days || 0,
    contact: entry.contact ?? '',
    note: entry.note ?? '',
    status: entry.status ?? 'pending',
    keyId: entry.keyId ?? null,
    reason: entry.reason ?? null,
    grant: entry.grant ?? null,
    createdAt: entry.createdAt ?? null,
    decidedAt: entry.decidedAt ?? null,
    decidedBy: entry.decidedBy ?? null,
  };
}
