import type { VersionRow } from '#contracts/market-apps';
import type { AppReleaseView, ReleaseStatusView } from '#contracts/market-releases';
import { dayAndTime } from '#kit';

/** An app's versions, with the pointers to two of them; null where these could not be read. */
export interface Versions {
  versions: VersionRow[];
  release: AppReleaseView | null;
  status: ReleaseStatusView | null;
}

export const isOnline = ({ status, version }: VersionRow, { release }: Pick<Versions, 'release'>) =>
  status === 'published' && version === release?.version;
export const isTrial = ({ status, version }: VersionRow, { release }: Pick<Versions, 'release'>) =>
  status !== 'offline' && version === release?.trial.version;

/** Which versions are online and on trial, and since when. */
export function pointers(release: AppReleaseView | null): string {
  if (!release) return '线上版本未知';
  const { version, releasedAt, trial } = release;
  const since = releasedAt ? ` · ${dayAndTime(releasedAt)}` : '';
  const online = version ? `线上 v${version}${since}` : '尚无线上版本';
  if (!trial.version) return online;
  return `${online} · 体验版 v${trial.version}${trial.at ? `（${dayAndTime(trial.at)}）` : ''}`;
}

/** `线上 v1.2.0 · 体验版 v1.3.0 · prod 3 台（1 台漂移）`; null when that could not be read. */
export function releaseSummary(release: ReleaseStatusView | null): string {
  if (!release) return '发布状态暂不可用；下方版本与线上指针仍可查看';
  const { online, trial, envUnavailable, prodEnvCount = 0, driftCount } = release;
  const drift = driftCount > 0 ? `（${driftCount} 台漂移）` : '';
  const parts = [
    online?.version ? `线上 v${online.version}` : '尚无线上版本',
    trial?.version ? `体验版 v${trial.version}` : '',
    envUnavailable ? 'prod 环境暂不可达' : `prod ${prodEnvCount} 台${drift}`,
  ];
  return parts.filter(Boolean).join(' · ');
}
