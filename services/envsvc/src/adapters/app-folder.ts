import fs from 'node:fs';
import path from 'node:path';
import type { VmRecord } from '#contracts/environments';
import { EXAMPLE, writeConfig } from './config.ts';

/**
 * The code of one environment, in `app/`. What a change replaces stays beside it, under the name that the record had for
 * it: whoever starts an environment by its record gets the code of that record, also when a process or a line broke off
 * before the change was kept.
 */
export interface AppFolder {
  app: string;
  /** Lets `place` put in other code. What runs lacks its files from then on, until it is started again. */
  renew(place: (app: string) => Promise<unknown> | unknown): Promise<void>;
  /** Where the record's code lies: not in `app/` after a change that came to nothing. */
  own(): string;
  /** Puts the record's code in its place. */
  restore(): Promise<void>;
  /** Makes sure that there is something to run. */
  prepare(): void;
}

export function appFolder(home: string, vm: VmRecord): AppFolder {
  const app = path.join(home, 'app');
  const name = vm.codeId ? `previous-${vm.codeId}` : 'previous';
  const replaced = path.join(home, name);
  return {
    app,
    async renew(place) {
      const isFirst = !fs.existsSync(replaced); // else `app/` holds a change that came to nothing
      if (isFirst) await copyFolder(app, replaced);
      try {
        await place(app);
      } catch (error) {
        if (isFirst) remove(replaced);
        throw error;
      }
      for (const older of fs.globSync('previous*', { cwd: home })) if (older !== name) remove(path.join(home, older));
    },
    own: () => (fs.existsSync(replaced) ? replaced : app),
    async restore() {
      if (!fs.existsSync(replaced)) return;
      await copyFolder(replaced, app);
      remove(replaced);
    },
    prepare() {
      const entry = path.join(app, 'index.mjs');
      fs.mkdirSync(path.join(app, 'state'), { recursive: true });
      if (!fs.existsSync(entry)) fs.copyFileSync(EXAMPLE, entry);
      writeConfig(path.join(app, 'state'), vm);
    },
  };
}

/** The copy is there whole or not at all. Of a folder that doesn't exist it is an empty one. */
export async function copyFolder(from: string, to: string): Promise<void> {
  const fresh = `${to}.copy`;
  remove(fresh);
  fs.mkdirSync(path.join(fresh, 'state'), { recursive: true });
  if (fs.existsSync(from)) {
    const mode = fs.constants.COPYFILE_FICLONE; // where the disk can share the bytes, a copy costs nothing
    await fs.promises.cp(from, fresh, { recursive: true, verbatimSymlinks: true, mode });
  }
  remove(to);
  fs.renameSync(fresh, to);
}

const remove = (folder: string) => fs.rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
