import fs from 'node:fs';
import path from 'node:path';
import { cutUnits, patiently, Refusal, resolveInside, serial } from '#common';
import { readWorkspaceDir } from '#profile';

/** An app of the workspace: a folder that the agent, a template or an upgrade filled. Its name is its key everywhere. */
export interface WorkspaceApp {
  name: string;
  folder: string;
}

export interface AppFile {
  /** The path in the app's folder, with `/` between its parts. */
  rel: string;
  size: number;
}

export const appsRoot = () => path.join(readWorkspaceDir(), 'apps');

/** Where an app lies for the moment in which a new folder takes its place. */
export const replacedRoot = () => path.join(readWorkspaceDir(), '.apps', 'replaced');

/** A name from outside as the name of a folder; empty when nothing is left of it. */
export function safeName(name: string): string {
  return cutUnits(name.replace(/[\\/:*?"<>|]/g, '_').replace(/^\.+/, ''), 60);
}

export function findApp(name: string): WorkspaceApp | null {
  const clean = safeName(name);
  const folder = path.join(appsRoot(), clean);
  return clean && (isFolder(folder) || bringBack(clean)) ? { name: clean, folder } : null;
}

/** Returns an app that a crash left without successor. False when there is none of that name. */
function bringBack(name: string): boolean {
  const left = path.join(replacedRoot(), name);
  if (!isFolder(left) || isFolder(path.join(appsRoot(), name))) return false;
  patiently(() => fs.renameSync(left, path.join(appsRoot(), name)));
  return true;
}

/** The app of that name; refused as `app_not_found` when there is none. */
export function appNamed(name: string): WorkspaceApp {
  const app = findApp(name);
  if (app) return app;
  throw new Refusal('app_not_found');
}

/** One change at a time to an app's folder: those to many files pause on their way. */
export function inTurn<T>({ folder }: WorkspaceApp, change: () => Promise<T> | T): Promise<T> {
  return serial(`app:${folder}`, change);
}

export function listApps(): WorkspaceApp[] {
  foldersIn(replacedRoot()).forEach(bringBack);
  return foldersIn(appsRoot()).map((name) => ({ name, folder: path.join(appsRoot(), name) }));
}

/** The names of the folders in a folder; none when it is missing. */
export function foldersIn(folder: string): string[] {
  if (!isFolder(folder)) return [];
  return fs
    .readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => name);
}

/** A link is none: it may lead anywhere on this machine. */
export function isFolder(place: string): boolean {
  try {
    return fs.lstatSync(place).isDirectory();
  } catch {
    return false;
  }
}

/** An app's files at any depth. Whatever begins with a dot is the client's own and stays out, as do links that lead away. */
export function listFiles(folder: string, below = ''): AppFile[] {
  return fs.readdirSync(path.join(folder, below), { withFileTypes: true }).flatMap((entry) => {
    if (entry.name.startsWith('.')) return [];
    const rel = below ? `${below}/${entry.name}` : entry.name;
    if (entry.isDirectory()) return listFiles(folder, rel);
    const file = entry.isSymbolicLink() ? resolveInside(folder, rel) : path.join(folder, rel);
    const stat = file ? fs.statSync(file, { throwIfNoEntry: false }) : undefined;
    return stat?.isFile() ? [{ rel, size: stat.size }] : [];
  });
}
