import { cutUnits, recordsIn, textOf } from '#common/text';
import type { AppListItem, MarketVersion } from '#contracts/apps';
import type { AppStatus } from './state.ts';

const COMMENT_MAX = 60;

/** The version that a card speaks of: the adopted one, or what the market got last. */
export function latestVersion({ market, local }: Partial<AppStatus>): MarketVersion | undefined {
  const versions = market?.versions ?? [];
  const timeOf = ({ uploadedAt }: MarketVersion) => Date.parse(uploadedAt ?? '') || 0;
  const newest = Math.max(...versions.map(timeOf));
  return (
    versions.find(({ version }) => version === local?.adopted?.version) ??
    versions.find((version) => timeOf(version) === newest)
  );
}

/** The user has adopted a version that the market has not seen: its state is that of the version before. */
export function isNewToMarket({ market, local }: Partial<AppStatus>): boolean {
  const adopted = local?.adopted?.version;
  return Boolean(adopted && market?.versions.length) && !market!.versions.some(({ version }) => version === adopted);
}

/** What the reviewer wrote last. */
export function reviewComment(status: Partial<AppStatus>): string {
  return textOf(latestVersion(status)?.reviews?.at(-1)?.comment);
}

export function submittedAt(status: Partial<AppStatus>): string {
  return latestVersion(status)?.uploadedAt || status.local?.adopted?.at || '';
}

/** Why a version came back, and the whole of it where a card has no room. */
export function reviewNote(status: Partial<AppStatus>): { text: string; whole: string } {
  const comment = reviewComment(status);
  if (!comment) return { text: '审核退回：请按上个版本的反馈修改后重新纳管提交', whole: '市场未填审核意见' };
  return { text: `审核退回：${cutUnits(comment, COMMENT_MAX, '…')}`, whole: comment };
}

/** What an app calls. One with a back end says it in the market's way. */
export function capabilitiesOf({ manifest }: Pick<AppListItem, 'manifest'>): string[] {
  const ids = manifest?.capabilities ?? manifest?.requestedCapabilities;
  return Array.isArray(ids) ? ids.map(String) : [];
}

/** Whether an app says in its manifest that it reads data of the station. */
export function declaresScopes({ manifest }: Pick<AppListItem, 'manifest'>): boolean {
  const scopes = manifest?.requestedScopes;
  if (!Array.isArray(scopes))
    return typeof scopes === 'object' ? Object.keys(scopes ?? {}).length > 0 : Boolean(scopes);
  const isFilled = (value: unknown) => (Array.isArray(value) ? value.length > 0 : Boolean(value));
  return recordsIn(scopes).some(({ system, dataDomains }) => isFilled(system) || isFilled(dataDomains));
}
