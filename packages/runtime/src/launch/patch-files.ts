import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { installPath, isAlive, replaceFile } from '#common';

/** The patch files of one run of the agent runtime. They can hold a data key, so they are private and short-lived. */
export interface PatchFiles {
  write(name: string, content: string): string;
  /** Removes them all; the run has ended. */
  discard(): void;
}

/** Files name the process that wrote them, also half written ones. */
const OWNED = /\.(?:tmp-)?(\d+)-[0-9a-f]+(?:\.patch\.yml)?$/;

const inUse = new Set<() => void>();
// a run ends with this process
process.once('exit', () => {
  for (const discard of inUse) discard();
});

/** Every run has files under names of its own, so that no later one changes what this one may still read. */
export function patchFiles(): PatchFiles {
  const mark = `${process.pid}-${randomBytes(4).toString('hex')}`;
  const written: string[] = [];
  const discard = () => {
    for (const file of written) fs.rmSync(file, { force: true });
    inUse.delete(discard);
  };
  inUse.add(discard);
  return {
    write(name, content) {
      const file = path.join(folder(), `${name}.${mark}.patch.yml`);
      written.push(file);
      replaceFile(file, content, { private: true, flush: false });
      return file;
    },
    discard,
  };
}

/** Removes what a gateway that was killed left behind. To be called when a gateway starts, before its first turn. */
export function sweepPatchFiles(): void {
  if (!fs.existsSync(folder())) return;
  for (const name of fs.readdirSync(folder())) {
    const owner = Number(OWNED.exec(name)?.[1]);
    if (owner && (owner === process.pid || !isAlive(owner))) fs.rmSync(path.join(folder(), name), { force: true });
  }
}

function folder(): string {
  return installPath('dsh-home');
}
