import fs from 'node:fs';
import path from 'node:path';
import { describeError } from '#common';

/** Beside the installer and the snapshot, this much stays free. */
export const DISK_MARGIN_BYTES = 100 * 1024 ** 2;

/** What belongs to the user in the program's folder. An update leaves it alone, and a snapshot lacks it. */
export const USER_FOLDERS = ['var', 'dsh-home'];

/** Asks how much room the file system of a folder has. */
export type FreeSpaceQuery = (folder: string) => FreeSpace | Promise<FreeSpace>;
interface FreeSpace {
  bavail?: number;
  bfree?: number;
  bsize: number;
}

export interface DiskCheck {
  ok: boolean;
  reason: '' | 'disk';
  /** In bytes, as `need` and `snapshotSize`. */
  free: number;
  need: number;
  snapshotSize: number;
  /** Why the free space is not known. */
  detail?: string;
}

/** Whether an installer and the snapshot that it needs have room. */
export async function checkDiskSpaceForInstall(question: {
  updatesDir: string;
  installDir: string;
  installerSize: number;
  statfsImpl?: FreeSpaceQuery;
}): Promise<DiskCheck> {
  const { updatesDir, installDir, installerSize, statfsImpl = fs.promises.statfs } = question;
  const snapshotSize = await dirSize(path.join(installDir, 'resources', 'app'), USER_FOLDERS);
  try {
    const space = await statfsImpl(updatesDir);
    const free = (space.bavail ?? space.bfree ?? 0) * space.bsize;
    const need = installerSize + snapshotSize + DISK_MARGIN_BYTES;
    return { ok: free >= need, reason: free >= need ? '' : 'disk', free, need, snapshotSize };
  } catch (fault) {
    const detail = `无法读取磁盘空间：${describeError(fault)}`;
    return { ok: false, reason: 'disk', detail, free: 0, need: 0, snapshotSize };
  }
}

/** The bytes of the files below a folder. `exclude` names entries at its top; links are neither followed nor counted. */
export async function dirSize(folder: string, exclude: string[] = []): Promise<number> {
  let size = 0;
  for (const entry of await fs.promises.readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const place = path.join(folder, entry.name);
    if (exclude.includes(entry.name)) continue;
    if (entry.isDirectory()) size += await dirSize(place);
    else if (entry.isFile()) size += (await fs.promises.lstat(place).catch(() => null))?.size ?? 0;
  }
  return size;
}
