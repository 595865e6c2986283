import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { describeError, renamePatiently } from '#common';
import { USER_FOLDERS } from '../updater/disk.ts';
import { appFolder, copyFolder, removeQuietly } from './snapshot.ts';
import type { InstallSteps } from './steps.ts';

export type RestoreCode =
  'preserve_failed' | 'aside_failed' | 'copy_failed' | 'restore_data_failed' | 'restore_data_missing';

/** The earlier version could not be brought back. The folders say where everything lies now. */
export class RestoreFailure extends Error {
  override name = 'RestoreFailure';
  readonly code: RestoreCode;
  /** Holds the user's data. */
  readonly keepRoot: string | null;
  /** The failed installation. */
  readonly aside: string | null;

  constructor(code: RestoreCode, message: string, keepRoot: string | null, aside: string | null = null) {
    super(message);
    this.code = code;
    this.keepRoot = keepRoot;
    this.aside = aside;
  }
}

const KEEP = '.davudov-keep-';
const BROKEN = 'app.broken-';
const FRESH = 'app.restored-';

interface Places {
  app: string;
  /** Where the user's data waits. */
  keep: string;
  /** Where the failed installation goes. */
  aside: string;
  /** Where the copy is made ready. */
  fresh: string;
}

type Rename = InstallSteps['renameImpl'];

/**
 * Puts the copy of the earlier version in the place of the failed installation. The copy lacks the user's data, which
 * moves out of the way and back; nothing is deleted before it is there again.
 */
export async function restoreSnapshot(
  installDir: string,
  snapshot: string,
  { now, renameImpl: rename, log }: Pick<InstallSteps, 'now' | 'renameImpl' | 'log'>,
): Promise<void> {
  const places = placesFor(appFolder(installDir), `${now()}-${randomBytes(3).toString('hex')}`);
  const { app, keep, aside, fresh } = places;
  fs.mkdirSync(keep);
  // Made before anything moves: a power cut then finds the client without its program for a moment, not for minutes.
  const fault = makeReady(path.join(snapshot, 'app'), fresh);
  const kept = await moveOut(places, rename);
  try {
    if (fault) throw fault;
    renamePatiently(fresh, app);
  } catch (error) {
    throw new RestoreFailure('copy_failed', `复制快照失败：${describeError(error)}`, keep, aside);
  }
  try {
    for (const name of kept) await rename(path.join(keep, name), path.join(app, name));
  } catch (error) {
    throw new RestoreFailure('restore_data_failed', `用户数据归位失败：${describeError(error)}`, keep, aside);
  }
  const missing = kept.find((name) => !fs.existsSync(path.join(app, name)));
  if (missing) throw new RestoreFailure('restore_data_missing', `用户数据未归位：${missing}`, keep, aside);
  removeQuietly(aside);
  removeQuietly(keep);
  log(`已恢复 resources/app 快照（${snapshot}），var/dsh-home 已保留`);
}

/** After a restore that broke off: the user's data goes back to where the next one looks for it. */
export async function tidyBrokenRestore(installDir: string): Promise<void> {
  const app = appFolder(installDir);
  const resources = path.dirname(app);
  fs.mkdirSync(app, { recursive: true });
  for (const name of fs.readdirSync(resources)) {
    const place = path.join(resources, name);
    if (name.startsWith(FRESH) || name.startsWith(BROKEN)) removeQuietly(place);
    if (!name.startsWith(KEEP)) continue;
    for (const folder of USER_FOLDERS)
      await moveBack(path.join(place, folder), path.join(app, folder), renamePatiently);
    if (fs.readdirSync(place).length === 0) fs.rmdirSync(place);
  }
}

function placesFor(app: string, suffix: string): Places {
  const beside = (name: string) => path.join(path.dirname(app), name + suffix);
  return { app, keep: beside(KEEP), aside: beside(BROKEN), fresh: beside(FRESH) };
}

/** Why the copy can't be had; nothing when it is ready. */
function makeReady(source: string, fresh: string): unknown {
  try {
    copyFolder(source, fresh);
  } catch (error) {
    removeQuietly(fresh);
    return error;
  }
}

/** Takes the user's data out of the failed installation, and that one out of the way; all of it or nothing. */
async function moveOut({ app, keep, aside, fresh }: Places, rename: Rename): Promise<string[]> {
  const kept: string[] = [];
  const giveUp = async (code: RestoreCode, words: string, error: unknown) => {
    for (const name of kept) await moveBack(path.join(keep, name), path.join(app, name), rename);
    removeQuietly(fresh);
    return new RestoreFailure(code, `${words}：${describeError(error)}`, keep);
  };
  try {
    for (const name of USER_FOLDERS.filter((one) => fs.existsSync(path.join(app, one)))) {
      await rename(path.join(app, name), path.join(keep, name));
      kept.push(name);
    }
  } catch (error) {
    throw await giveUp('preserve_failed', '保留 var/dsh-home 失败，已中止回滚（旧 app 未删除）', error);
  }
  try {
    await rename(app, aside);
  } catch (error) {
    throw await giveUp('aside_failed', '无法移走旧 resources/app，已中止回滚', error);
  }
  return kept;
}

/** Never over what stands there; what can't be moved stays where it is. */
async function moveBack(from: string, to: string, rename: Rename): Promise<void> {
  if (!fs.existsSync(from) || fs.existsSync(to)) return;
  try {
    await rename(from, to);
  } catch {}
}
