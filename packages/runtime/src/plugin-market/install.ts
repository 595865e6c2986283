/*
 * Installs and removes plugin folders, keeping folder and install record in step. An installation
 * passes all checks in memory first, then builds the new folder in staging, renames it into place
 * and writes the record; a failure in between brings the old folder back. Removal likewise renames
 * the folder away before it forgets the record. The audit entry comes last, and whether it was
 * kept is reported in the result.
 */
import fs from 'node:fs';
import path from 'node:path';
import { writeFiles, type ZipEntry } from '#artifact';
import { describeError, renamePatiently, sha256 } from '#common';
import type { InstallRecord } from '#contracts/plugins';
import { recordPluginChange } from '../plugins/audit.ts';
import { isPluginId } from '../plugins/library.ts';
import { failure, type MarketFailure } from './failure.ts';
import { inspectPackage } from './package.ts';
import { marketPaths } from './paths.ts';
import { installRecord, writeRecord } from './records.ts';
import { verifyBuffer } from './trust.ts';

export interface InstallRequest {
  root: string;
  /** The package. */
  buf: Uint8Array;
  sigB64: string;
  /** Empty takes any id. */
  expectedId?: string;
  /** Empty takes any digest. */
  expectedSha256?: string;
  actor?: string;
  source?: InstallRecord['source'];
}

export type Installed =
  { ok: true; id: string; version: string; sha256: string; audit: boolean; updated: boolean } | MarketFailure;

/** Installs a signed package in place of whatever stood under its id. Nothing is written before every check passed. */
export function installPlugin(request: InstallRequest): Installed {
  const { root, buf, sigB64, expectedId, expectedSha256, actor = 'unknown', source = 'market' } = request;
  // Covers a missing buffer as well as an empty one.
  if (!buf?.length) return failure('empty_package');
  if (!verifyBuffer(root, buf, sigB64).ok) return failure('signature_invalid', '制品签名无效，未落盘');
  const digest = sha256(buf);
  // The given digest is lowered first, so one written in capitals matches too.
  if (expectedSha256 && expectedSha256.toLowerCase() !== digest) {
    return failure('sha256_mismatch', `${digest} != ${expectedSha256}`);
  }
  const inspected = inspectPackage(buf, { expectedId });
  if (!inspected.ok) return inspected;
  const { id, version } = inspected.manifest;
  // Read before the record is overwritten. No record, or an empty version, gives null, so
  // replacing a plugin that came with the client counts as `install`, not `update`.
  const previous = installRecord(root, id)?.version || null;
  const installedAt = new Date().toISOString();
  try {
    // The record is written inside the swap, so that a failure to write it also undoes the folder.
    replaceFolder(root, id, inspected.files, () =>
      writeRecord(root, id, { version, sha256: digest, installedAt, source, actor, previous }),
    );
  } catch (error) {
    return failure('install_failed', describeError(error));
  }
  const updated = previous !== null;
  const action = updated ? 'update' : 'install';
  const audit = recordPluginChange(root, { source: 'market', action, id, version, sha256: digest, actor });
  return { ok: true, id, version, sha256: digest, audit, updated };
}

/** Puts the files in place of the plugin's folder. When any step fails, `settle` included, the old folder is back. */
function replaceFolder(root: string, id: string, files: ZipEntry[], settle: () => void): void {
  const { plugins, staging } = marketPaths(root);
  const target = path.join(plugins, id);
  const fresh = path.join(staging, `${id}-${Date.now()}`);
  const old = path.join(staging, `${id}-old-${Date.now()}`);
  const replaces = fs.existsSync(target);
  try {
    // Unpacking comes first: while it runs the old plugin stays in place, and staging exists by
    // the time `old` is moved there.
    writeFiles(fresh, files);
    if (replaces) renamePatiently(target, old);
    renamePatiently(fresh, target);
    settle();
  } catch (error) {
    discard(fresh);
    // If there was a folder before and `old` does not exist, the target is still the untouched
    // original and must stay. Otherwise it can only be the new folder, or nothing.
    if (!replaces || fs.existsSync(old)) discard(target);
    if (fs.existsSync(old)) renamePatiently(old, target);
    throw error;
  }
  discard(old);
}

/** What cannot be removed (a program may still use it) stays behind without effect. */
function discard(folder: string): void {
  try {
    fs.rmSync(folder, { recursive: true, force: true });
  } catch {}
}

export type Uninstalled = { ok: true; id: string; version: string; audit: boolean } | MarketFailure;

export function uninstallPlugin({
  root,
  id,
  actor = 'unknown',
}: {
  root: string;
  id: string;
  actor?: string;
}): Uninstalled {
  const { plugins, staging } = marketPaths(root);
  // Must come before the id becomes part of a path: `..` would lead out of the plugins folder.
  if (!isPluginId(id)) return failure('bad_plugin_id');
  const folder = path.join(plugins, id);
  if (!fs.existsSync(folder)) return failure('plugin_not_found');
  const record = installRecord(root, id);
  // Without a record the plugin came with the client and is not removed.
  if (!record) return failure('builtin_protected');
  const removed = path.join(staging, `${id}-old-${Date.now()}`);
  try {
    // A rename needs the parent folder of its destination to exist.
    fs.mkdirSync(staging, { recursive: true });
    renamePatiently(folder, removed); // whole or not at all, also where a program holds one of its files
    writeRecord(root, id, null);
  } catch (error) {
    // The folder was already moved when the record could not be changed, so it goes back.
    if (fs.existsSync(removed)) renamePatiently(removed, folder);
    return failure('uninstall_failed', describeError(error));
  }
  // Past this point the plugin is gone; leftovers in staging do not turn the result into a
  // failure.
  discard(removed);
  const { version = '', sha256: digest = '' } = record;
  const change = { source: 'market', action: 'uninstall', id, version, sha256: digest, actor };
  return { ok: true, id, version, audit: recordPluginChange(root, change) };
}
