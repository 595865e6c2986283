import { Refusal } from '#common';
import type { ReviewRecord, VersionMeta, VersionStatus } from '#contracts/market-apps';
import { readMeta, serializeMetaWrite, updateMeta } from '../../store.ts';
import { STATUS_LABEL } from '../store/statuses.ts';

/**
 * Moves a version to another status and adds to its history. `decide` sees the record as it is in that moment: it
 * refuses, or gives what else changes.
 */
export function moveVersion(
  dataRoot: string,
  { appId, version }: Pick<VersionMeta, 'appId' | 'version'>,
  status: VersionStatus,
  record: ReviewRecord,
  decide: (meta: VersionMeta) => Partial<VersionMeta>,
): Promise<VersionMeta> {
  return serializeMetaWrite(appId, version, async () => {
    const current = await readMeta(dataRoot, appId, version);
    const reviews = [...(current?.reviews ?? []), record];
    const patch = current && { status, statusLabel: STATUS_LABEL[status], reviews, ...decide(current) };
    const meta = patch && (await updateMeta(dataRoot, appId, version, patch));
    if (meta) return meta;
    const message = `${appId}@${version} 的元数据已不存在（可能被并发删除），请刷新后重试`;
    throw new Refusal('version_missing', message);
  });
}

/** One that was never submitted may lack a status. */
export const statusOf = ({ status = 'dev' }: Pick<VersionMeta, 'status'>) => status;
