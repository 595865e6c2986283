import { Refusal } from '#common';
import type { AppSummary, VersionMeta } from '#contracts/market-apps';
import { readMeta } from '../../store.ts';
import { statusLabel } from '../store/statuses.ts';

interface Words {
  /** Follows "taken offline". */
  gone?: string;
  /** What an unpublished version isn't good for. */
  barred(status: string): string;
}

export const AS_DOWNLOAD: Words = {
  gone: '（410，不再提供）',
  barred: (status) => `${status}，未发布版本不可下载`,
};
export const AS_PACKAGE: Words = { ...AS_DOWNLOAD, barred: (status) => `${labelled(status)}，未发布版本不可下载` };
export const AS_CONTRACT: Words = { barred: (status) => `${status}，不是发布版` };

/** A version that everybody may have. One that is gone differs from one that never was and from one to come. */
export async function publishedVersion(
  dataRoot: string,
  appId: string,
  version: string,
  { gone = '', barred }: Words,
): Promise<VersionMeta> {
  const name = `${appId}@${version}`;
  const meta = await readMeta(dataRoot, appId, version);
  if (!meta) throw new Refusal('artifact_not_found', `${name} 尚未上传`);
  if (meta.status === 'offline') throw new Refusal('artifact_offline', `${name} 已下架${gone}`);
  if (meta.status === 'published') return meta;
  throw new Refusal('not_published', `${name} 当前状态 ${barred(meta.status ?? 'dev')}`);
}

/** The number of an app's highest published version. */
export function latestPublished({ appId, publishedVersion, versions }: AppSummary, use: '运行' | '下载'): string {
  if (publishedVersion) return publishedVersion;
  if (versions[0]?.status === 'offline') throw new Refusal('artifact_offline', `${appId} 已下架，不再提供${use}`);
  throw new Refusal('not_published', `${appId} 还没有已发布版本，不能${use}`);
}

const labelled = (status: string) => `${status}（${statusLabel(status)}）`;
