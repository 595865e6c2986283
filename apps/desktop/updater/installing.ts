import fs from 'node:fs';
import path from 'node:path';
import { isAlive, numberOf, textOf } from '#common';
import { readDocument, type UpdateFiles, updateFiles, writeDocument } from './files.ts';

/** The process that installs an update. A second start of the client must not touch anything while it works. */
export interface InstallerRun {
  pid: number;
  /** When its last step began, in milliseconds since 1970. */
  at: number;
  /** The copy of the earlier version, from the moment on when the installation may be half changed. */
  snapshot?: string;
  /** How many starts tried to bring that copy back. */
  undone?: number;
}

/** A step takes less. Process numbers are used again, and a record that is left over must not last for ever. */
const LONGEST_STEP_MS = 15 * 60_000;

/** How often a start hands over to undo a broken installation before it begins anyway. */
const UNDO_ATTEMPTS = 2;

/** Whether an update is being installed now. A client that was started by hand then ends at once. */
export function isInstalling(userDataDir: string): boolean {
  return isAtWork(updateFiles(path.join(userDataDir, 'updates')));
}

export function isAtWork(files: Pick<UpdateFiles, 'installing'>): boolean {
  const run = readRun(files);
  return run !== null && Math.abs(Date.now() - run.at) < LONGEST_STEP_MS && isAlive(run.pid);
}

export function readRun(files: Pick<UpdateFiles, 'installing'>): InstallerRun | null {
  const found = readDocument(files.installing);
  const pid = numberOf(found?.pid);
  if (!found || !Number.isInteger(pid) || pid <= 0) return null;
  const snapshot = textOf(found.snapshot) || undefined;
  return { pid, at: numberOf(found.at) || 0, snapshot, undone: numberOf(found.undone) || 0 };
}

export function noteRun(files: Pick<UpdateFiles, 'installing'>, run: InstallerRun): void {
  writeDocument(files.installing, run);
}

export function forgetRun(files: Pick<UpdateFiles, 'installing'>): void {
  fs.rmSync(files.installing, { force: true });
}

/**
 * The installation that ended in its middle, by a power cut say, with the earlier version's copy still there. Null when
 * there is none, when the new version came up all the same, or when nobody managed to undo it.
 */
export function brokenRun(files: UpdateFiles): (InstallerRun & { snapshot: string }) | null {
  const run = readRun(files);
  if (!run?.snapshot || isAtWork(files) || (run.undone ?? 0) >= UNDO_ATTEMPTS) return null;
  const request = readDocument(files.request);
  const health = readDocument(path.join(files.health, `${textOf(request?.healthToken)}.ok`));
  if (!request || health?.version === request.targetVersion || !fs.existsSync(run.snapshot)) return null;
  return { ...run, snapshot: run.snapshot };
}
