import fs from 'node:fs';
import path from 'node:path';
import { isRecord, readJson } from '#common';
import type { AppBackup, AppBackupMeta } from '#contracts/apps';
import * as variables from '../../variables.ts';
import { foldersIn, safeName } from '../folders.ts';
import { buildFolder, copyFolder, putInPlace } from '../swap.ts';
import type { LocalApp } from './local-app.ts';

const MARK = '_backup.json';

function backupRoot(): string {
  return variables.appBackupFolder();
}

/** Under which name a version is kept. */
export function backupName(version: string): string {
  return safeName(version) || 'unknown';
}

/** The versions of an app that can be restored, ordered as texts. */
export function listBackups(name: string): AppBackup[] {
  const folder = path.join(backupRoot(), safeName(name));
  return foldersIn(folder)
    .sort((a, b) => a.localeCompare(b))
    .map((version) => {
      const dir = path.join(folder, version);
      return { version, dir, meta: readJson<AppBackupMeta | null>(path.join(dir, MARK), null, isRecord) };
    });
}

/** Keeps the app as it stands, with everything in its folder, in place of an older copy of the same version. */
export function snapshot(app: LocalApp, reason: AppBackupMeta['reason']): string {
  const { name, version, manifestSha256 } = app;
  const meta: AppBackupMeta = { name, version, at: new Date().toISOString(), reason, manifestSha256 };
  const workshop = path.join(backupRoot(), '.stage');
  const fresh = buildFolder(workshop, (folder) => {
    copyFolder(app.folder, folder);
    fs.writeFileSync(path.join(folder, MARK), `${JSON.stringify(meta, null, 2)}\n`);
  });
  const target = path.join(backupRoot(), name, backupName(version));
  putInPlace(fresh, target, path.join(workshop, 'replaced'));
  return target;
}

/** Copies what was kept, without the mark. */
export function copyBackup(backup: AppBackup, to: string): void {
  copyFolder(backup.dir, to);
  fs.rmSync(path.join(to, MARK), { force: true });
}
