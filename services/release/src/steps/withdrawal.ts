import { Refusal } from '#common';
import type { ClientRelease } from '#contracts/releases';
import { validateObject } from '../state.ts';
import {
  appendAudit,
  archiveRelease,
  changeLedger,
  compareVersion,
  currentRelease,
  deleteRelease,
  listReleases,
  setCurrent,
  writeRelease,
} from '../store.ts';
import { existing, refuseFor } from './checks.ts';

interface Withdrawal {
  reason: string;
  actor: string;
}

/** Takes a release back. Gives the version that is offered instead, if there is an older one. */
export function takeOffline(
  root: string,
  version: string,
  { reason, actor }: Withdrawal,
): Promise<{ release: ClientRelease; current: string | null }> {
  return changeLedger(root, async () => {
    const published = await publishedRelease(root, version, '下架');
    if (!reason) throw new Refusal('reason_required', '下架必须写明原因（会写进审计）');
    const fallback = await stepBackFrom(root, published);
    const at = new Date().toISOString();
    const release = await writeRelease(root, {
      ...published,
      status: 'offline',
      offlineAt: at,
      offlineReason: reason,
      history: [...published.history, { at, action: 'offline', version, actor, reason }],
    });
    await appendAudit(root, { action: 'offline', version, actor, reason, fallback });
    console.log(`[release] 下架 ${version}（回退到 ${fallback ?? '无'}）`);
    return { release, current: fallback };
  });
}

/** Makes a release that was taken back the current one, even where newer ones are published. */
export function republishRelease(root: string, version: string, actor: string): Promise<ClientRelease> {
  return changeLedger(root, async () => {
    const offline = await existing(root, version);
    if (offline.status !== 'offline') {
      throw new Refusal('bad_state', `当前状态 ${offline.status}，只有已下架版本可以重新上架`);
    }
    if (!actor || actor === 'unknown') throw new Refusal('actor_required', '回滚/重上架必须署操作人');
    refuseFor(validateObject(offline));
    const event = { at: new Date().toISOString(), action: 'republish', version, actor };
    const release = await writeRelease(root, {
      ...offline,
      status: 'published',
      offlineAt: null,
      offlineReason: null,
      history: [...offline.history, event],
    });
    await setCurrent(root, release.platform, version);
    await appendAudit(root, { action: 'republish', version, actor });
    console.log(`[release] 重新上架（回滚） ${version}`);
    return release;
  });
}

/**
 * Moves a release into the archive. Taking it offline keeps its number taken; a release whose bytes were wrong can be
 * built again under the same number only after this.
 */
export function supersedeRelease(
  root: string,
  version: string,
  { reason, actor }: Withdrawal,
): Promise<{ archivedAt: string; current: string | null }> {
  return changeLedger(root, async () => {
    const published = await publishedRelease(root, version, '取代');
    if (!reason) throw new Refusal('reason_required', '取代必须写明原因（会写进审计）');
    const fallback = await stepBackFrom(root, published);
    const archivedAt = await archiveRelease(root, version, { reason });
    const { sha256, size } = published;
    await appendAudit(root, { action: 'supersede', version, actor, reason, sha256, size, archivedAt, fallback });
    console.log(`[release] 取代 ${version}（归档 ${archivedAt}，当前回退到 ${fallback ?? '无'}）`);
    return { archivedAt, current: fallback };
  });
}

/** Removes a build that never went out. */
export function removeBuild(root: string, version: string, actor: string): Promise<void> {
  return changeLedger(root, async () => {
    const { status, review } = await existing(root, version);
    if (status !== 'dev' && !(status === 'review' && review?.decision === 'rejected')) {
      throw new Refusal('delete_forbidden', '只能删除开发版或已驳回的评审版；发布版请用下架');
    }
    await deleteRelease(root, version);
    await appendAudit(root, { action: 'delete', version, actor });
    console.log(`[release] 删除 ${version}`);
  });
}

async function publishedRelease(root: string, version: string, what: string): Promise<ClientRelease> {
  const release = await existing(root, version);
  if (release.status === 'published') return release;
  throw new Refusal('bad_state', `当前状态 ${release.status}，只有发布版可以${what}`);
}

/**
 * Offers the next older release in place of this one, where this one is offered. It comes before the release itself is
 * touched: should the service end between the two, clients are on the safe side already.
 */
async function stepBackFrom(root: string, { version, platform }: ClientRelease): Promise<string | null> {
  const releases = await listReleases(root);
  const older = releases.find(
    (one) => one.platform === platform && one.status === 'published' && compareVersion(one.version, version) < 0,
  );
  const fallback = older?.version ?? null;
  if ((await currentRelease(root, platform, releases))?.version === version) await setCurrent(root, platform, fallback);
  return fallback;
}
