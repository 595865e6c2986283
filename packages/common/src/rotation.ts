import fs from 'node:fs';
import path from 'node:path';

export interface RotationOptions {
  /** The size at which a log is moved aside; 0 turns rotation off. */
  maxBytes?: number;
  /** How many old files are kept; 0 keeps all. */
  keepFiles?: number;
  /** How old they may become; 0 keeps all. */
  keepDays?: number;
  now?: number;
}

const DAY_MS = 86_400_000;

/**
 * Moves a log that has reached its size to `<file>.<stamp>` and deletes the oldest such files. Gives the new name, or
 * null. It never fails: a log that cannot be moved simply keeps growing.
 */
export function rotateIfNeeded(file: string, options: RotationOptions = {}): string | null {
  const { maxBytes = 0, now = Date.now() } = options;
  if (!maxBytes) return null;
  const rotated = `${file}.${new Date(now).toISOString().slice(0, 19).replaceAll(':', '-')}`;
  try {
    const { size } = fs.statSync(file);
    if (size < maxBytes || fs.existsSync(rotated)) return null;
    fs.renameSync(file, rotated);
  } catch {
    return null;
  }
  prune(file, options, now, rotated);
  return rotated;
}

/** The files that a log was rotated to, newest first. Whatever else lies beside a log begins with a letter. */
export function listRotated(file: string): string[] {
  const folder = path.dirname(file);
  const prefix = `${path.basename(file)}.`;
  try {
    return fs
      .readdirSync(folder)
      .filter((name) => name.startsWith(prefix) && /^\d[^.]*$/.test(name.slice(prefix.length)))
      .map((name) => path.join(folder, name))
      .sort()
      .reverse();
  } catch {
    return [];
  }
}

/** The one that was just moved aside is never too old: without it, what comes next would follow nothing. */
function prune(
  file: string,
  { keepFiles = 10, keepDays = 30 }: RotationOptions,
  now: number,
  justRotated: string,
): void {
  const files = listRotated(file)
    .map((name) => ({ name, changedAt: changedAt(name) }))
    .sort((a, b) => b.changedAt - a.changedAt);
  for (const [place, old] of files.entries()) {
    const tooMany = keepFiles > 0 && place >= keepFiles;
    const tooOld = old.name !== justRotated && keepDays > 0 && now - old.changedAt > keepDays * DAY_MS;
    if (tooMany || tooOld) remove(old.name);
  }
}

function changedAt(file: string): number {
  try {
    return fs.statSync(file).mtimeMs;
  } catch {
    return 0;
  }
}

function remove(file: string): void {
  try {
    fs.unlinkSync(file);
  } catch {} // tried again at the next rotation
}
