/*
 * Turns data requests into asset rows and gives the texts for a row's title, scope, source, expiry
 * and last use. Both kinds of row pass through the same functions, which branch on `kind`, as a
 * user's row has a category and no domains, expiry date or usage.
 */
import type { DataRequest } from '#contracts/data-service';
import { dayAndTime, type Tone } from '#kit';
import { daysText, deviceTypeNameOf, domainName, systemNameOf } from '../names.ts';
import type { AssetRow, AssetStatus, UserAsset } from '../records.ts';

/** A request that was turned down or taken back gives nothing. */
export function userAssets(requests: readonly DataRequest[]): UserAsset[] {
  // A request without an id is keyed by system and category instead. Days that are zero or no
  // number become null.
  return requests
    .filter(({ status }) => status === 'approved' || status === 'pending')
    .map(({ id, system, category, status, days }) => ({
      kind: 'user',
      id: `user|${id || `${system}|${category}`}`,
      system,
      category,
      systemName: systemNameOf(system),
      status: status === 'approved' ? 'active' : 'pending',
      days: Number(days) || null,
    }));
}

export function rowTitle(row: AssetRow): string {
  return row.kind === 'user' ? row.category || '数据申请' : row.domains.map(domainName).join('、');
}

export function rowScope(row: AssetRow): string {
  if (row.kind === 'user') return `${row.systemName || row.system} · 本人`;
  return `${systemNameOf(row.system)} · ${deviceTypeNameOf(row.system, row.deviceType)}`;
}

export function rowSource(row: AssetRow): string {
  return row.kind === 'user' ? '用户授权' : row.sourceText || `应用 KEY · ${row.appName || row.appId}`;
}

/**
 * A pending row shows the days asked for, as in `30 天（申请）`. A user's row shows its days, and an
 * app's row its end date, cut to the ten characters of `2026-05-01`; without a date it counts as
 * long-term.
 */
export function rowExpiry(row: AssetRow): string {
  const days = daysText(row.days);
  if (row.status === 'pending') return days === '—' ? days : `${days}（申请）`;
  if (row.kind === 'user') return days === '—' ? days : `${days}（以审批单为准）`;
  return row.expiresAt ? `${dayAndTime(row.expiresAt).slice(0, 10)} 到期` : '长期有效（以审批单为准）';
}

/**
 * Adds up the calls of the usage nodes that fit the row's system, device type and one of its
 * domains, where `*` in a node fits any row. A sum of 0 gives a dash even when the app was used,
 * since that use concerned other data.
 */
export function rowLastUsed(row: AssetRow): string {
  if (row.kind === 'user' || !row.lastUsedAt) return '—';
  const within = (value: string, own: string) => value === '*' || value === own;
  const calls = row.usageNodes
    .filter(({ system, deviceType }) => within(system, row.system) && within(deviceType, row.deviceType))
    .filter(({ dataDomain }) => dataDomain === '*' || row.domains.includes(dataDomain))
    .reduce((sum, node) => sum + node.calls, 0);
  return calls ? `${calls} 次 · ${dayAndTime(row.lastUsedAt)}` : '—';
}

/**
 * The order of the keys is the sorting rank in groups.ts, so moving an entry moves cards.
 */
export const ASSET_STATUS: Readonly<Record<AssetStatus, { text: string; tone: Tone }>> = {
  active: { text: '生效', tone: 'ok' },
  pending: { text: '待审批', tone: 'warn' },
  unknown: { text: '待确认', tone: 'warn' },
  expired: { text: '已过期', tone: 'bad' },
  revoked: { text: '已失效', tone: 'bad' },
};
