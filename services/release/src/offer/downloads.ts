import { Refusal } from '#common';
import type { ClientRelease } from '#contracts/releases';
import { stageLabel } from '../state.ts';
import { changeLedger, currentRelease, readRelease, writeRelease } from '../store.ts';

/** The public gets the current release of each platform and nothing else, so that no test build ends up in a station. */
export async function admitDownload(root: string, { version, status, platform }: ClientRelease): Promise<void> {
  if (status === 'offline') throw new Refusal('gone', `${version} 已下架，请到官网下载当前发布版`);
  if (status !== 'published') {
    throw new Refusal('not_published', `${version} 是${stageLabel(status)}，只有发布版可以公开下载`);
  }
  const current = await currentRelease(root, platform);
  if (current && current.version !== version) {
    throw new Refusal('archived', `${version} 已归档，官网只提供最新发布版 ${current.version} 的下载`);
  }
}

/** A count that can't be written costs nobody the download. */
export async function countDownload(root: string, version: string): Promise<void> {
  const count = async () => {
    const record = await readRelease(root, version);
    if (record) await writeRelease(root, { ...record, downloads: (record.downloads ?? 0) + 1 });
  };
  await changeLedger(root, count).catch((error) => console.warn('[release] 下载计数失败：', error));
}
