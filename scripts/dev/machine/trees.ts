import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { installRoot } from '#common';

/** Whether something has this name, be it a link whose target is gone. */
export function isPresent(place: string): boolean {
  return fs.lstatSync(place, { throwIfNoEntry: false }) !== undefined;
}

/** Removes a file, a folder or a link; what a link leads to stays. */
export function removePath(place: string): void {
  const found = fs.lstatSync(place, { throwIfNoEntry: false });
  if (found?.isSymbolicLink()) fs.unlinkSync(place);
  else if (found) fs.rmSync(place, { recursive: true });
}

/** A junction on Windows, where a link would take an administrator. */
export function makeJunction(link: string, target: string): void {
  fs.symlinkSync(target, link, 'junction');
}

const ROBOCOPY_FAILED = 8;

export function copyTree(source: string, destination: string): void {
  if (process.platform !== 'win32') {
    fs.cpSync(source, destination, { recursive: true, force: true });
    return;
  }
  fs.mkdirSync(path.dirname(destination), { recursive: true });
  const options = ['/E', '/NFL', '/NDL', '/NJH', '/NJS', '/MT:8', '/R:2', '/W:2'];
  const { status } = spawnSync('robocopy', [source, destination, ...options], { cwd: installRoot(), stdio: 'inherit' });
  if (status === null || status >= ROBOCOPY_FAILED) throw new Error(`robocopy 失败（exit ${status}）`);
}
