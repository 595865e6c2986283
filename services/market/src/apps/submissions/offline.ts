/*
 * Takes a published version offline unless it is the listed one or a release under way needs it.
 * Both questions are asked inside changeListings, and the move is started from there too, so the
 * answers still hold when the status changes. The audit entry is written only after the move has
 * succeeded.
 */
import { Refusal } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { audit } from '../../audit.ts';
import { changeListings } from '../../listings.ts';
import { canTransition } from '../../review.ts';
import { readMeta } from '../../store.ts';
import { isNeededByRelease } from '../listings/releases-under-way.ts';
import { moveVersion, statusOf } from './move.ts';

/** Takes a published version out of the market; not the one that people are shown. */
export async function takeOffline(
  dataRoot: string,
  appId: string,
  version: string,
  comment: string,
): Promise<VersionMeta> {
  const stored = await readMeta(dataRoot, appId, version);
  if (!stored) throw new Refusal('not_found', `${appId}@${version} 不存在`);
  requirePublished(stored);
  const at = new Date().toISOString();
  // no release puts it online meanwhile
  const meta = await changeListings(dataRoot, (ledger) => {
    if (ledger.get(appId)?.currentVersion === version)
      throw new Refusal('release_pinned', `v${version} 是当前线上版本，不能下架；请先发布或回退到其他已发布版本`);
    if (isNeededByRelease(appId, version))
      throw new Refusal('release_pinned', `${appId} 正在上线，请等它结束后再下架 v${version}`);
    return moveVersion(dataRoot, stored, 'offline', { at, by: 'reviewer', action: 'offline', comment }, (current) => {
      // Asked again of the fresh record, since another request may have taken the version offline
      // after `stored` was read. Throwing here leaves the record as it is.
      requirePublished(current);
      return { offlineAt: at };
    });
  });
  audit(dataRoot, {
    actor: 'admin',
    action: 'app.offline',
    target: `app:${appId}@${version}`,
    detail: { from: 'published' },
  });
  return meta;
}

function requirePublished(meta: VersionMeta): void {
  const status = statusOf(meta);
  // A record without a status counts as dev and is refused like one.
  if (!canTransition(status, 'offline'))
    throw new Refusal('illegal_transition', `${status} → offline 不合法（只有 published 可下架）`);
}
