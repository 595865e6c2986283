/*
 * Turns data scopes into rows of one domain each and decides how well an app's key covers them.
 * Declarations and earlier requests both pass through permissionRow, whose id makes rows from
 * different sources comparable. rowStatus settles the states where coverage can't be judged, then
 * coverage gathers the fitting scopes and compares domains in two vocabularies, the app's names
 * and the catalogue's ids. The permission list and the application form both rely on this verdict.
 */
import type { DataKeyStatus } from '#contracts/app-keys';
import { catalogDomains, DOMAIN_ALIASES } from '#contracts/data-domains';
import type { DataScope } from '#contracts/dataauth';
import type { Tone } from '#kit';
import { accessOf } from '../../cards/data-words.ts';
import { type Granted, grantScopes, keptScopes } from '../../cards/key-scopes.ts';
import { declaredScopes } from '../data-scopes.ts';
import type { PermissionRow } from './records.ts';

/**
 * Unknown and pending are taken over from the key's status. None means there are no granted scopes
 * at all, uncovered that they don't reach the row, and unaligned that they match it partly or
 * can't be compared.
 */
export type RowStatus = 'unknown' | 'pending' | 'covered' | 'uncovered' | 'unaligned' | 'none';

export const ROW_STATUS: Readonly<Record<RowStatus, { text: string; tone: Tone }>> = {
  unknown: { text: '状态未知', tone: 'plain' },
  pending: { text: '待授权', tone: 'warn' },
  covered: { text: '已授权', tone: 'ok' },
  uncovered: { text: '未覆盖', tone: 'bad' },
  unaligned: { text: '待对齐', tone: 'warn' },
  none: { text: '未授权', tone: 'plain' },
};

export function permissionRow(
  row: Pick<PermissionRow, 'system' | 'deviceType' | 'domain' | 'source'> & Partial<PermissionRow>,
): PermissionRow {
  // Access is settled before the id is built, because it is part of it, as in S1|*|level|read.
  // Lines and stations are not, so rows that differ only there share an id and count as the same.
  const access = accessOf([row.domain], row.access);
  return {
    lines: [],
    stations: [],
    ...row,
    access,
    id: [row.system, row.deviceType, row.domain, access].join('|'),
  };
}

/** What the manifest declares, one row for each kind of data. */
export function declaredRows(requested: unknown): PermissionRow[] {
  // A scope with three domains becomes three rows, each carrying the remaining fields of that
  // scope.
  return declaredScopes(requested).flatMap(({ dataDomains, ...scope }) =>
    dataDomains.map((domain) => permissionRow({ ...scope, domain, source: 'declared' })),
  );
}

/** What an earlier request asked for. */
export function requestRows(scopes: readonly DataScope[]): PermissionRow[] {
  // A missing system or device type means any, while missing domains yield no rows. Access of *
  // becomes write, the wider of the two kinds a row can have.
  return scopes.flatMap(({ system = '*', deviceType = '*', dataDomains = [], access }) =>
    dataDomains.map((domain) =>
      permissionRow({
        system,
        deviceType,
        domain,
        source: 'request',
        access: access === 'write' || access === '*' ? 'write' : 'read',
      }),
    ),
  );
}

/**
 * What an app's own key opens beyond the app's declaration. The next key takes the place of this one, so whoever asks for
 * more asks for this again.
 */
export function grantedBeside(declared: PermissionRow[], status: Granted): PermissionRow[] {
  // Each declared row is entered under its own domain and under the matching catalogue ids. A
  // grant that uses the other vocabulary is thus recognised and not offered a second time as an
  // extra.
  const known = declared.flatMap((row) =>
    [row.domain, ...catalogDomains([row.domain])].map((domain) => permissionRow({ ...row, domain }).id),
  );
  const rows = requestRows(keptScopes(status).scopes).filter(({ id }) => !known.includes(id));
  // Scopes of one key can overlap, and the Map leaves one row for each id.
  return [...new Map(rows.map((row) => [row.id, row])).values()];
}

export function rowStatus(row: PermissionRow, status: DataKeyStatus): RowStatus {
  if (status.status === 'unknown' || status.status === 'pending') return status.status;
  const scopes = grantScopes(status);
  return scopes.length ? coverage(row, scopes) : 'none';
}

/** As the data service decides it: all scopes that fit count together, and either vocabulary will do. */
function coverage(row: PermissionRow, scopes: DataScope[]): 'covered' | 'uncovered' | 'unaligned' {
  // Domains are pooled over all fitting scopes. If one scope grants the first needed id and
  // another the second, the row is covered though neither is enough alone.
  const fitting = scopes.filter((scope) => fits(scope, row));
  const named = fitting.flatMap(({ dataDomains }) => dataDomains ?? []);
  const granted = new Set([...named, ...catalogDomains(named)]);
  if (!fitting.length) return 'uncovered';
  if (granted.has('*') || granted.has(row.domain)) return 'covered';
  // Without an alias entry there are no catalogue ids to look for, so the result is unaligned and
  // not a definite refusal.
  if (!Object.hasOwn(DOMAIN_ALIASES, row.domain)) return 'unaligned';
  const needed = DOMAIN_ALIASES[row.domain]!;
  const found = needed.filter((id) => granted.has(id)).length;
  if (found === needed.length) return 'covered';
  // For a domain that stands for two catalogue ids, both granted means covered, one means
  // unaligned and none means uncovered.
  return found ? 'unaligned' : 'uncovered';
}

function fits({ system, deviceType, access = 'read' }: DataScope, row: PermissionRow): boolean {
  // A grant without a value, or with *, fits any row. The reverse doesn't hold: a row that wants *
  // isn't met by a grant for one particular system.
  const isIn = (granted: string | undefined, wanted: string) => !granted || granted === '*' || granted === wanted;
  // Write access opens read rows as well, but a read grant never opens a write row. A scope
  // without access counts as read.
  const opens = access === '*' || access === 'write' || (access === 'read' && row.access === 'read');
  return opens && isIn(system, row.system) && isIn(deviceType, row.deviceType);
}
