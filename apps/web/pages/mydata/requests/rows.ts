/*
 * Brings the user's own requests and those of the apps to one row shape, and merges them with the
 * ones sent from this page. Rows are built anew from the shared state, so their names follow the
 * catalogue. The id ties a local row to its listed one: as soon as a list has it, the listed row
 * is shown instead.
 */
import type { AppKeyRequest } from '#contracts/app-keys';
import type { DataRequest } from '#contracts/data-service';
import type { DataScope } from '#contracts/dataauth';
import { deviceTypeNameOf, domainName, systemNameOf } from '../names.ts';
import type { RequestRow } from '../records.ts';
import { state } from '../state.ts';

export function userRow(request: DataRequest): RequestRow {
  const { system, category } = request;
  return {
    ...rowOf(request),
    at: request.at,
    assetsText: `${systemNameOf(system)} · ${category || '—'}`,
    source: '用户授权',
  };
}

export function appRow(request: AppKeyRequest, appName: string): RequestRow {
  const { createdAt, dataScopes, appId } = request;
  const source = `应用 KEY · ${appName || appId}`;
  return { ...rowOf(request), at: createdAt, assetsText: scopeText(dataScopes), source };
}

function rowOf({ id, purpose, status, reason, decidedBy, decidedAt }: DataRequest | AppKeyRequest) {
  // Ids become text, so that they compare alike in the sets below whether a service sends numbers
  // or strings. An empty status counts as pending.
  return {
    id: String(id ?? ''),
    purpose: purpose ?? '',
    status: status || 'pending',
    reason: reason ?? '',
    decidedBy: decidedBy ?? '',
    decidedAt: decidedAt ?? null,
  };
}

export function scopeText(scopes: readonly DataScope[] = []): string {
  // One scope with two domains gives "system · type · a、b", and a second scope follows after "；".
  const parts = scopes.map(({ system, deviceType, dataDomains = [] }) =>
    [systemNameOf(system), deviceTypeNameOf(system, deviceType), dataDomains.map(domainName).join('、') || '—'].join(
      ' · ',
    ),
  );
  return parts.join('；') || '—';
}

/** Newest first, by whichever clock format; what has no time comes last. */
export function allRequestRows(): RequestRow[] {
  const listed = listedRows();
  const ids = new Set(listed.map(({ id }) => id));
  const local = state.localRequests.filter(({ id }) => !ids.has(id));
  return [...listed, ...local].sort((a, b) => timeOf(b) - timeOf(a));
}

function listedRows(): RequestRow[] {
  const ofApps = [...state.appData.values()].flatMap(({ requests }) => requests);
  return [...state.userRequests.map(userRow), ...ofApps.map((request) => appRow(request, request.appName))];
}

function timeOf({ at }: RequestRow): number {
  // An absent or unreadable time gives NaN and then 0, because a comparison with NaN would upset
  // the sort.
  return new Date(at ?? Number.NaN).getTime() || 0;
}

/** Shows a request that the services' lists may not have yet. */
export function rememberLocalRequest(row: RequestRow): void {
  // A row without an id couldn't be matched with its listed counterpart later, so it isn't kept.
  if (row.id) state.localRequests.push(row);
}

export function dropSyncedLocalRequests(): void {
  // This has an effect only after new lists are in the state. Until it runs, allRequestRows hides
  // the duplicates.
  const ids = new Set(listedRows().map(({ id }) => id));
  state.localRequests = state.localRequests.filter(({ id }) => !ids.has(id));
}
