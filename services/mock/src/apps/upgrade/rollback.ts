import { describeError } from '#common';
import type { Rollback } from '#contracts/app-work';
import { findApp, inTurn, safeName } from '../folders.ts';
import { buildApp, putAppInPlace } from '../swap.ts';
import { backupName, copyBackup, listBackups, snapshot } from './backups.ts';
import { type LocalApp, localFacts, readLocalApp } from './local-app.ts';

/** Returns to an earlier version; without one named, to the last in the list. The version in hand is kept first. */
export async function rollbackApp(name: string, version = ''): Promise<Rollback> {
  const app = findApp(name);
  if (app) return inTurn(app, () => restore(localFacts(app), version));
  return { ok: false, reason: 'app_not_found', message: `工作区里没有应用：${safeName(name)}` };
}

function restore(app: LocalApp, version: string): Rollback {
  const backups = listBackups(app.name);
  const others = backups.filter((backup) => backup.version !== backupName(app.version));
  if (others.length === 0) return { ok: false, reason: 'no_backup', message: '没有可回滚的历史版本' };
  const chosen = version ? backups.find((backup) => backup.version === version) : others.at(-1);
  if (!chosen) return { ok: false, reason: 'no_backup', message: '回滚失败' };
  try {
    // Copied before the version in hand is kept, which may be another state of the same version.
    const fresh = buildApp((folder) => copyBackup(chosen, folder));
    snapshot(app, 'before-rollback');
    putAppInPlace(fresh, app);
  } catch (error) {
    return { ok: false, reason: 'restore_failed', message: `回滚失败：${describeError(error)}` };
  }
  const restored = readLocalApp(app.name);
  return {
    ok: true,
    restoredVersion: restored?.version ?? null,
    manifestSha256: restored?.manifestSha256 ?? null,
    fromVersion: app.version,
    backupDir: chosen.dir,
    backups: listBackups(app.name).length,
  };
}
