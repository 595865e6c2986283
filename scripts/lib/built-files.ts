import fs from 'node:fs';
import path from 'node:path';
import type { OutputFile } from 'esbuild';
import { replaceFile } from '#common/files';

/** Whoever runs an earlier build, such as a page that is open, may still ask for its scripts. */
const KEPT_MS = 60 * 60_000;

/** For `chunkNames`: the parts that several scripts share. */
export const SHARED = 'shared/[name]-[hash]';

/**
 * Puts the scripts of a build into their folder. Nobody who loads one meanwhile misses another: what others import is
 * there first, and what an earlier build left goes later.
 */
export function deliverScripts(files: OutputFile[], folder: string): void {
  const isShared = ({ path: file }: OutputFile) => path.basename(path.dirname(file)) === 'shared';
  for (const file of files.filter(isShared)) writeChanged(file.path, file.text);
  for (const file of files) writeChanged(file.path, file.text);
  const built = new Set(files.map((file) => file.path));
  for (const file of fs.globSync('**/*.{js,mjs,map}', { cwd: folder }).map((name) => path.join(folder, name))) {
    if (!built.has(file) && isLeft(file)) fs.rmSync(file, { force: true });
  }
}

function isLeft(file: string): boolean {
  const state = fs.statSync(file, { throwIfNoEntry: false });
  return state !== undefined && Date.now() - state.mtimeMs > KEPT_MS;
}

/** Leaves alone what is as it should be: a server may be reading it. */
export function writeChanged(file: string, text: string): void {
  if (fs.existsSync(file) && fs.readFileSync(file, 'utf8') === text) return;
  replaceFile(file, text, { flush: false });
}
