import fs from 'node:fs';
import path from 'node:path';
import { describeError, replaceLargeFile, serial } from '#common';
import { isValidAppId } from '#contracts/manifest';
import type { ListedVersion, VersionMeta } from '#contracts/market-apps';
import { compareVersion, getApp, listApps } from './apps/store/apps.ts';
import {
  appFolder,
  artifactFileName,
  artifactPath,
  incomingFolder,
  isPlace,
  metaPath,
  sigPath,
  storedArtifactPath,
} from './apps/store/places.ts';
import { changeRecord, damagedVersions, readMeta, writeRecord } from './apps/store/records.ts';

export { isValidAppId, isValidVersion } from '#contracts/manifest';
export {
  artifactFileName,
  artifactPath,
  compareVersion,
  damagedVersions,
  getApp,
  incomingFolder,
  listApps,
  metaPath,
  readMeta,
  sigPath,
  storedArtifactPath,
};

/**
 * All versions of all apps, as plain files below `dataRoot`: the package, its signature and a record. There is no index:
 * every answer agrees with what lies on the disk. What is read is frozen, for everybody gets the same records.
 */
export async function ensureRoot(dataRoot: string): Promise<void> {
  await fs.promises.mkdir(path.join(dataRoot, 'artifacts'), { recursive: true });
  await fs.promises.rm(incomingFolder(dataRoot), { recursive: true, force: true }); // uploads that a crash cut off
}

/**
 * Runs one change at a time to the record of a version. Whoever reads it to decide what to write reads it in there. A
 * change must not wait for another one of the same version.
 */
export function serializeMetaWrite<T>(appId: string, version: string, write: () => Promise<T> | T): Promise<T> {
  return serial(`version:${appId}@${version}`, write);
}

/** A package that has arrived and lies on the same disk. */
export interface ArrivedFile {
  keep(target: string): void;
}

/** Stores a version whole, in place of an earlier one; whether that may be is for the caller to decide. */
export async function putArtifact(
  dataRoot: string,
  meta: Omit<VersionMeta, 'artifactFile'>,
  artifact: Uint8Array | ArrivedFile,
  signature = '',
  fileName = `${meta.version}.vapp`,
): Promise<VersionMeta> {
  const { appId, version } = meta;
  const stored: VersionMeta = { ...meta, artifactFile: fileName };
  if (!isPlace(appId, version)) throw new Error(`no valid version of an app: ${appId}@${version}`);
  if (artifactFileName(stored) !== fileName) throw new Error(`no valid name of a package: ${fileName}`);
  await fs.promises.mkdir(appFolder(dataRoot, appId), { recursive: true });
  const earlier = await readMeta(dataRoot, appId, version);
  const place = storedArtifactPath(dataRoot, stored);
  if (artifact instanceof Uint8Array) await replaceLargeFile(place, artifact);
  else artifact.keep(place);
  if (signature) await replaceLargeFile(sigPath(dataRoot, appId, version), signature);
  else await fs.promises.rm(sigPath(dataRoot, appId, version), { force: true });
  writeRecord(dataRoot, stored); // last: a version exists once its record does
  const left = earlier && storedArtifactPath(dataRoot, earlier);
  if (left && left !== place) await fs.promises.rm(left, { force: true });
  return stored;
}

/** Changes some fields of a record, each as a whole. Null when there is no such version. */
export async function updateMeta(
  dataRoot: string,
  appId: string,
  version: string,
  patch: Partial<VersionMeta>,
): Promise<VersionMeta | null> {
  return changeRecord(dataRoot, appId, version, (meta) => ({ ...meta, ...patch, updatedAt: new Date().toISOString() }));
}

export async function bumpDownloads(dataRoot: string, appId: string, version: string): Promise<void> {
  changeRecord(dataRoot, appId, version, (meta) => ({ ...meta, downloads: (meta.downloads || 0) + 1 }));
}

/** The developer who uploaded an app's highest version; null for an administrator's app and for none. */
export async function ownerOf(dataRoot: string, appId: string): Promise<string | null> {
  const latest = (await getApp(dataRoot, appId))?.latestVersion;
  return (latest && (await readMeta(dataRoot, appId, latest))?.ownerId) || null;
}

/** The versions of every app in one list. */
export async function listVersions(
  dataRoot: string,
  { status, appId, kind }: { status?: string; appId?: string; kind?: string } = {},
): Promise<ListedVersion[]> {
  const apps = appId ? [await getApp(dataRoot, appId)] : await listApps(dataRoot);
  return apps
    .filter((app) => app !== null)
    .flatMap(({ appId, name, versions }) => versions.map((row) => ({ appId, name, ...row })))
    .filter((row) => (!status || row.status === status) && (!kind || row.kind === kind));
}

export async function deleteArtifact(dataRoot: string, appId: string, version: string): Promise<void> {
  if (!isPlace(appId, version)) return;
  const meta = await readMeta(dataRoot, appId, version);
  const files = [
    artifactPath(dataRoot, appId, version),
    sigPath(dataRoot, appId, version),
    metaPath(dataRoot, appId, version),
  ];
  for (const file of meta ? [storedArtifactPath(dataRoot, meta), ...files] : files) {
    await fs.promises.rm(file, { force: true });
  }
}

export type Removal = { removed: true; dir: string } | { removed: false; reason: string; dir?: string };

/** Removes an app with all its versions. The caller has made sure that it was never published. */
export async function deleteAppArtifacts(dataRoot: string, appId: string): Promise<Removal> {
  if (!isValidAppId(appId)) return { removed: false, reason: 'bad_app_id' };
  const dir = appFolder(dataRoot, appId);
  try {
    await fs.promises.rm(dir, { recursive: true, force: true });
    return { removed: true, dir };
  } catch (error) {
    return { removed: false, reason: describeError(error), dir };
  }
}
