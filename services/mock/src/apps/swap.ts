import fs from 'node:fs';
import path from 'node:path';
import { patiently } from '#common';
import { isFolder, replacedRoot, type WorkspaceApp } from './folders.ts';

/**
 * Fills a new folder, or leaves none. It lies in `workshop` until it is put in its place, which must be on the same
 * disk. What a crash left of an earlier one goes first.
 */
export function buildFolder(workshop: string, fill: (fresh: string) => void): string {
  const fresh = path.join(workshop, 'new');
  discard(fresh);
  try {
    fs.mkdirSync(fresh, { recursive: true });
    fill(fresh);
    return fresh;
  } catch (error) {
    discard(fresh);
    throw error;
  }
}

/** Puts a complete folder in the place of another, which lies at `aside` meanwhile and returns there on failure. */
export function putInPlace(fresh: string, target: string, aside: string): void {
  fs.mkdirSync(path.dirname(target), { recursive: true });
  if (!isFolder(target)) {
    move(fresh, target);
    return;
  }
  discard(aside);
  fs.mkdirSync(path.dirname(aside), { recursive: true });
  move(target, aside);
  try {
    move(fresh, target);
  } catch (error) {
    move(aside, target);
    throw error;
  }
  move(aside, fresh); // under this name nobody takes it for the folder that a crash left without successor
  discard(fresh);
}

const appWorkshop = () => path.dirname(replacedRoot());

export function buildApp(fill: (fresh: string) => void): string {
  return buildFolder(appWorkshop(), fill);
}

export function putAppInPlace(fresh: string, { name, folder }: WorkspaceApp): void {
  putInPlace(fresh, folder, path.join(replacedRoot(), name));
}

/** Everything in a folder, links as they are. */
export function copyFolder(from: string, to: string): void {
  fs.cpSync(from, to, { recursive: true, verbatimSymlinks: true });
}

function move(from: string, to: string): void {
  patiently(() => fs.renameSync(from, to));
}

/** What can't be removed now goes before the next use of its place. */
function discard(folder: string): void {
  try {
    fs.rmSync(folder, { recursive: true, force: true, maxRetries: 2 });
  } catch {}
}
