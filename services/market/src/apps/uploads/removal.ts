/*
 * Deletes single versions, and whole apps that were never published. A version goes under its own
 * write lock; an app goes under the upload queue plus the locks of its versions, so that the
 * checks and the deletion see one unchanging state. The catalogue and the listings are cleared
 * only after the artifacts are gone, and a failure there shows in the result instead of being
 * thrown.
 */
import { describeError, Refusal, serial } from '#common';
import type { AppRemoval, AppSummary } from '#contracts/market-apps';
import { audit } from '../../audit.ts';
import { mutateCatalog } from '../../catalog.ts';
import { changeListings, type Ledger, readListings } from '../../listings.ts';
import type { Publisher } from '../../people/identities.ts';
import {
  deleteAppArtifacts,
  deleteArtifact,
  getApp,
  isValidAppId,
  isValidVersion,
  ownerOf,
  readMeta,
  serializeMetaWrite,
} from '../../store.ts';
import { requireRecords, versionLockState } from './versions.ts';

/** Removes a version that nobody has submitted yet. */
export async function removeVersion(dataRoot: string, appId: string, version: string): Promise<void> {
  if (!isValidAppId(appId) || !isValidVersion(version)) throw new Refusal('bad_request', 'appId/version 不合法');
  await serializeMetaWrite(appId, version, async () => {
    // Looked up under the lock, since another removal that held it before may have taken the
    // record away.
    if (!(await readMeta(dataRoot, appId, version))) throw new Refusal('not_found', '该版本不存在');
    const locked = await versionLockState(dataRoot, appId, version);
    if (locked) throw new Refusal('version_locked', `该版本${locked}，不能删除；改版请提升版本号后重新上传`);
    await deleteArtifact(dataRoot, appId, version);
  });
  console.log(`[market] 下架 ${appId}@${version}`);
}

interface Removing {
  dataRoot: string;
  appId: string;
  publisher: Publisher;
  devUpload: boolean;
}

/** Removes an app that was never published, with its places in the catalogue and among the listings. */
export async function removeUnpublishedApp(asked: Removing): Promise<AppRemoval> {
  const { dataRoot, appId, publisher } = asked;
  if (!isValidAppId(appId)) throw new Refusal('bad_request', 'appId 不合法');
  // `acceptUpload` stores within this same queue, so no new version arrives during the removal and
  // the locks taken below cover every version there is.
  const versions = await serial(`uploads:${dataRoot}`, async () => {
    const app = await existing(dataRoot, appId);
    await requireOwner(asked);
    return whileNoneChanges(app, () => removeArtifacts(dataRoot, appId));
  });
  // Each clearing stands alone: a failure in the catalogue doesn't keep the listings from being
  // cleared, nor the audit entry from being written.
  const catalogCleared = await orWarn('catalog', appId, () => clearCatalog(dataRoot, appId));
  const listingCleared = await orWarn('listings', appId, () =>
    changeListings(dataRoot, (ledger) => ledger.delete(appId)),
  );
  console.log(`[market] 删除未发布应用 ${appId}（${versions.join(',') || '无版本'}）`);
  const by = publisher.actor === 'dev' ? publisher.dev.id : 'admin';
  const detail = { versions, by, catalogCleared, listingCleared };
  audit(dataRoot, { actor: publisher.actor, action: 'app.delete_unpublished', target: `app:${appId}`, detail });
  return { appId, action: 'deleted', versions, catalogCleared, listingCleared };
}

async function existing(dataRoot: string, appId: string): Promise<AppSummary> {
  const app = await getApp(dataRoot, appId);
  if (!app) throw new Refusal('not_found', `应用 ${appId} 不存在（可能已被删除）`);
  return app;
}

async function requireOwner({ dataRoot, appId, publisher, devUpload }: Removing): Promise<void> {
  // Admins may remove an app whoever owns it, even where developers' uploads are switched off.
  if (publisher.actor === 'admin') return;
  if (!devUpload) throw new Refusal('dev_upload_disabled', '本实例关闭了开发者自助上传（MARKET_DEV_UPLOAD=0）');
  if ((await ownerOf(dataRoot, appId)) !== publisher.dev.id)
    throw new Refusal('not_owner', `应用 ${appId} 不属于你，不能删除`);
}

/** No version can be submitted or approved meanwhile. */
function whileNoneChanges<T>({ appId, versions }: AppSummary, act: () => Promise<T>): Promise<T> {
  // Wraps `act` in one lock after another: versions A and B give lock B around lock A around
  // `act`, which thus runs with both held. Nothing is locked until `inTurn` is called, and without
  // versions that is `act` itself.
  const inTurn = versions.reduce(
    (next, { version }) =>
      () =>
        serializeMetaWrite(appId, version, next),
    act,
  );
  return inTurn();
}

async function removeArtifacts(dataRoot: string, appId: string): Promise<string[]> {
  // Read again, because a status may have changed while the locks were waited for; the first
  // reading only served to know which locks to take.
  const app = await existing(dataRoot, appId);
  requireRecords(dataRoot, appId);
  requireNeverPublished(app, readListings(dataRoot));
  const removal = await deleteAppArtifacts(dataRoot, appId);
  if (!removal.removed) throw new Refusal('app_delete_failed', `删除应用制品失败：${removal.reason || '未知原因'}`);
  return app.versions.map(({ version, status }) => `${version}(${status})`);
}

function requireNeverPublished({ appId, publishedVersion, versions }: AppSummary, listings: Ledger): void {
  const listing = listings.get(appId);
  // An app that was once out still counts as published, even if no version is out now.
  const earlier = versions.find(({ status, publishedAt }) => status === 'offline' || publishedAt);
  const isListed = listing?.state === 'listed' || Boolean(listing?.currentVersion);
  if (!publishedVersion && !earlier && !isListed) return;
  // Names the best known version for the message. A listing that is `listed` without a current
  // version may leave none, and then the app id stands alone.
  const version = publishedVersion ?? earlier?.version ?? listing?.currentVersion;
  const name = version ? `${appId} v${version}` : appId;
  const how = '请先在「版本」里下架，再删除应用';
  throw new Refusal('app_published', `应用 ${name} 已经发布过，不能直接删除；${how}`);
}

async function clearCatalog(dataRoot: string, appId: string): Promise<boolean> {
  // Noted before the deletion, which would wipe out the difference; false means the catalogue
  // didn't have the app.
  let had = false;
  await mutateCatalog(dataRoot, (catalog) => {
    had = Object.hasOwn(catalog.apps, appId);
    delete catalog.apps[appId];
    catalog.featured = catalog.featured.filter((id) => id !== appId);
  });
  return had;
}

/** The app is gone by now; what is left of it elsewhere does no harm. */
async function orWarn(what: string, appId: string, clear: () => Promise<boolean>): Promise<boolean> {
  try {
    return await clear();
  } catch (error) {
    console.warn(`[market] 删除应用时清 ${what} 失败（${appId}）：${describeError(error)}`);
    // Throwing would report a failed removal although the artifacts are already deleted. The
    // caller sees false, as it does when the catalogue had no such app; only the warning tells the
    // two apart.
    return false;
  }
}
