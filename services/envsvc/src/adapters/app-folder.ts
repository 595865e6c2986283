import fs from 'node:fs';
import path from 'node:path';
import type { VmRecord } from '#contracts/environments';
import { EXAMPLE, writeConfig } from './config.ts';

/**
 * The code of one environment, in `app/`. While newer code is tried, the older lies in `previous/`: it comes back when
 * the newer doesn't come up, also when this process ends before it is known.
 */
export interface AppFolder {
  app: string;
  /** Lets `place` put in other code. */
  renew(place: () => Promise<unknown> | unknown): Promise<void>;
  /** Makes sure that there is something to run. */
  prepare(vm: VmRecord): void;
  /** The code has come up. */
  accept(): void;
  bringBack(): Promise<void>;
}

export function appFolder(home: string): AppFolder {
  const app = path.join(home, 'app');
  const previous = path.join(home, 'previous');
  return {
    app,
    async renew(place) {
      if (!fs.existsSync(previous)) await copyFolder(app, previous);
      await place();
    },
    prepare(vm) {
      const entry = path.join(app, 'index.mjs');
      fs.mkdirSync(path.join(app, 'state'), { recursive: true });
      if (!fs.existsSync(entry)) fs.copyFileSync(EXAMPLE, entry);
      writeConfig(path.join(app, 'state'), vm);
    },
    accept: () => remove(previous),
    async bringBack() {
      if (!fs.existsSync(previous)) return;
      await copyFolder(previous, app);
      remove(previous);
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
