import { Refusal } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { compareVersion, damagedVersions, getApp, readMeta } from '../../store.ts';

type LockState = '已下架' | '已发布' | '已送审';

/** Why a version can't change any more; null while nobody has submitted it. */
export async function versionLockState(dataRoot: string, appId: string, version: string): Promise<LockState | null> {
  return lockOf(await readMeta(dataRoot, appId, version));
}

function lockOf(meta: VersionMeta | null): LockState | null {
  if (!meta) return null;
  if (meta.status === 'offline') return '已下架';
  if (meta.status === 'published') return '已发布';
  const submitted = (meta.status ?? 'dev') !== 'dev' || (meta.reviews ?? []).length > 0;
  return submitted ? '已送审' : null;
}

/** While a record can't be read nobody knows whose the app is, nor what was published of it. */
export function requireRecords(dataRoot: string, appId: string): void {
  const [damaged] = damagedVersions(dataRoot, appId);
  if (!damaged) return;
  const message = `${appId}@${damaged} 的版本记录已损坏，管理员修复之前不能更改这个应用`;
  throw new Refusal('version_record_damaged', message);
}

/** Refuses a version that may not be stored. `force` lets an equal or lower one in, never one that is locked. */
export async function requireNewVersion(
  dataRoot: string,
  appId: string,
  version: string,
  force: boolean,
): Promise<void> {
  requireRecords(dataRoot, appId);
  const locked = await versionLockState(dataRoot, appId, version);
  if (locked) throw new Refusal('version_locked', `该版本${locked}，不能覆盖；请提升版本号后重新上传`);
  const highest = force ? null : (await getApp(dataRoot, appId))?.latestVersion;
  if (!highest || compareVersion(version, highest) > 0) return;
  const how = '新版本必须更大（或带 X-Market-Force: 1 覆盖）';
  throw new Refusal('version_not_increasing', `已存在版本 ${highest}；${how}`);
}
