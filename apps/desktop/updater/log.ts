import fs from 'node:fs';
import path from 'node:path';

/** A log larger than this moves to `.1` before the next line. */
export const LOG_ROTATE_BYTES = 1024 ** 2;

/** Adds a line to the update log. It never fails: an update doesn't stop because nobody can write about it. */
export function appendUpdateLog(file: string, text: string): void {
  try {
    fs.mkdirSync(path.dirname(file), { recursive: true });
    if ((fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0) > LOG_ROTATE_BYTES) {
      fs.rmSync(`${file}.1`, { force: true });
      fs.renameSync(file, `${file}.1`);
    }
    fs.appendFileSync(file, `[${new Date().toISOString()}] ${text}\n`);
  } catch {}
}
