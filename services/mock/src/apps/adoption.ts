/*
 * Turns the newest revision of a workspace app into a numbered version. A request passes the
 * version checks first, then the identity is settled, and only then are the revision index and the
 * adoption record written, so a refused request changes neither of them. The earlier adoption
 * record supplies both the history that the new version must exceed and the identity that can no
 * longer change.
 */
import { compareVersions, describeError, Refusal, recordsIn, serial, textOf } from '#common';
import type { AdoptionForm } from '#contracts/app-work';
import type { AdoptedVersion, Adoption } from '#contracts/apps';
import { isValidAppId } from '#contracts/manifest';
import { BAD_APP_ID, claimAppId } from './availability.ts';
import { appNamed, type WorkspaceApp } from './folders.ts';
import { adoptionStore, appIdOf, readAdoption, readManifest } from './identity.ts';
import { ensureRevision, revisionStore } from './revisions.ts';

/** What the user says of an app that they take on. Without an answer the app's own word holds. */
export type AdoptionRequest = { [Field in keyof AdoptionForm]?: unknown };

/** Makes the newest revision a version of the app. The first time it also claims the app's identity. */
export function adoptApp(name: string, request: AdoptionRequest): Promise<Adoption> {
  return serial(`adopt:${appNamed(name).folder}`, async () => {
    const version = textOf(request.version);
    if (!parseVersion(version)) throw new Refusal('bad_version', '版本号必须形如 0.0.1（三段整数）');
    // The app is looked up again inside the job, so the checks see its state when the job runs,
    // not when it was requested.
    const before = readAdoption(appNamed(name));
    const history = historyOf(before);
    checkIsNewer(version, history, textOf(before?.version));
    const appId = await identityFor(appNamed(name), before, textOf(request.appId));
    return record(appNamed(name), appId, version, history, request);
  });
}

/** The three numbers of a version; null for anything else. */
export function parseVersion(version: string): number[] | null {
  return /^\d+\.\d+\.\d+$/.test(version.trim()) ? version.trim().split('.').map(Number) : null;
}

/**
 * Entries without a version are dropped; a missing `rev` or `at` becomes null, so older entries
 * stay in the history.
 */
function historyOf(adoption: Partial<Adoption> | null): AdoptedVersion[] {
  return recordsIn(adoption?.history)
    .filter(({ version }) => textOf(version))
    .map(({ version, rev, at }) => ({
      version: textOf(version),
      rev: (rev as number | undefined) ?? null,
      at: (at as string | undefined) ?? null,
    }));
}

function checkIsNewer(version: string, history: AdoptedVersion[], current: string): void {
  if (version === current || history.some((earlier) => earlier.version === version)) {
    throw new Refusal('version_exists', `版本 ${version} 已纳管`);
  }
  // With a history of 0.0.1 and 0.0.3, asking for 0.0.3 ends above as `version_exists`, while
  // 0.0.2 ends here as not increasing. Without a last version of three integers there is nothing
  // to compare with.
  const last = history.at(-1)?.version ?? '';
  if (parseVersion(last) && compareVersions('numbers')(version, last) <= 0) {
    throw new Refusal('version_not_increasing', `版本必须大于当前最新版本 ${last}`);
  }
}

async function identityFor(app: WorkspaceApp, before: Partial<Adoption> | null, wanted: string): Promise<string> {
  const own = appIdOf(readManifest(app), app.name);
  if (before) {
    // An app adopted as `one-a` keeps that identity when none is wanted; wanting `two` is refused.
    // This branch makes no new claim.
    const appId = textOf(before.appId) || own;
    if (!wanted || wanted === appId) return appId;
    throw new Refusal('app_id_locked', `应用 ID 创建后不可改（当前 ${appId}）`);
  }
  if (wanted && !isValidAppId(wanted)) throw new Refusal('bad_app_id', BAD_APP_ID);
  const appId = wanted || own;
  await claimAppId(appId, app.folder);
  return appId;
}

async function record(
  app: WorkspaceApp,
  appId: string,
  version: string,
  history: AdoptedVersion[],
  request: AdoptionRequest,
): Promise<Adoption> {
  const newest = (await ensureRevision(app)).revisions.at(-1);
  if (!newest) throw new Refusal('revision_missing', '修订索引不可用');
  const manifest = readManifest(app);
  const said = (field: 'name' | 'category' | 'description') => textOf(request[field]) || textOf(manifest?.[field]);
  const adopted = { version, rev: newest.rev, at: new Date().toISOString() };
  const adoption: Adoption = {
    appId,
    name: said('name') || app.name,
    ...adopted,
    category: said('category') || null,
    description: said('description') || null,
    audience: textOf(request.audience) || 'self',
    by: 'local',
    history: [...history, adopted],
  };
  try {
    revisionStore(app).changeNow((index) => {
      index.appId = appId;
      // Matched by number, so that just the revision named in the adoption record gets frozen.
      for (const revision of index.revisions) if (revision.rev === newest.rev) revision.frozen = true;
    });
    adoptionStore(app).write(adoption);
  } catch (error) {
    throw new Refusal('adopt_write_failed', `纳管写入失败：${describeError(error)}`);
  }
  return adoption;
}
