import fs from 'node:fs';
import path from 'node:path';
import type { OutputFile } from 'esbuild';
import { readJson, replaceFile } from '#common/files';
import { isRecord } from '#common/text';

/** So long after a build whoever runs the one before it, such as a page that is open, may still ask for its scripts. */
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
  deleteReplaced(new Set(files.map((file) => path.relative(folder, file.path))), folder);
}

/** A record beside the scripts tells since when each of an earlier build has been replaced. */
function deleteReplaced(built: Set<string>, folder: string): void {
  const record = path.join(folder, 'replaced.json');
  const known = readJson<Record<string, number>>(record, {}, isRecord);
  const replaced: Record<string, number> = {};
  for (const name of fs.globSync('**/*.{js,mjs,map}', { cwd: folder })) {
    if (built.has(name)) continue;
    const since = known[name] ?? Date.now();
    if (Date.now() - since > KEPT_MS) fs.rmSync(path.join(folder, name), { force: true });
    else replaced[name] = since;
  }
  writeChanged(record, JSON.stringify(replaced));
}

/** Leaves alone what is as it should be: a server may be reading it. */
export function writeChanged(file: string, text: string): void {
  if (fs.existsSync(file) && fs.readFileSync(file, 'utf8') === text) return;
  replaceFile(file, text, { flush: false });
}
