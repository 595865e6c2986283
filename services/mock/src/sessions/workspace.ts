import fs from 'node:fs';
import path from 'node:path';
import { describeError, installPath, readJson, replaceJson, resolveInside } from '#common';
import type { WorkspaceEntry } from '#contracts/sessions';
import { readWorkspaceDir } from '#profile';

const MAX_ENTRIES = 200;
const byName = new Intl.Collator().compare;
const workspaceFile = () => installPath('config', 'workspace.json');

/** The workspace folder that the user has chosen, else the one that the agent works in. */
export function readWorkspace(): string {
  const chosen = readJson<{ path?: unknown } | null>(workspaceFile(), null)?.path;
  return typeof chosen === 'string' && chosen && fs.existsSync(chosen) ? chosen : readWorkspaceDir();
}

/** Chooses the folder that the agent works in from its next turn on; false when there is no such folder. */
export function chooseWorkspace(folder: string): boolean {
  if (!fs.statSync(folder, { throwIfNoEntry: false })?.isDirectory()) return false;
  replaceJson(workspaceFile(), { path: folder });
  return true;
}

export type WorkspaceListing =
  | { ok: true; data: { root: string; path: string; count: number; entries: WorkspaceEntry[] } }
  | { ok: false; error: 'outside_workspace' | 'path_not_found' | 'list_failed'; detail: string };

/** Lists a folder of the workspace: folders first, hidden entries left out. */
export function listWorkspace(folder: string): WorkspaceListing {
  const root = readWorkspace();
  const sub = folder.replace(/^[\\/]+/, '');
  const dir = resolveInside(root, sub);
  if (!dir) return { ok: false, error: 'outside_workspace', detail: '' };
  if (!fs.existsSync(dir)) return { ok: false, error: 'path_not_found', detail: '' };
  try {
    const entries = fs
      .readdirSync(dir, { withFileTypes: true })
      .filter((entry) => !entry.name.startsWith('.'))
      .map((entry) => ({ name: entry.name, dir: entry.isDirectory() }))
      .sort((a, b) => Number(b.dir) - Number(a.dir) || byName(a.name, b.name))
      .slice(0, MAX_ENTRIES)
      .map((entry) => ({ ...entry, ...locate(root, path.join(dir, entry.name), entry.dir) }));
    return { ok: true, data: { root, path: sub, count: entries.length, entries } };
  } catch (error) {
    return { ok: false, error: 'list_failed', detail: `: ${describeError(error)}` };
  }
}

function locate(root: string, file: string, dir: boolean): Pick<WorkspaceEntry, 'size' | 'rel'> {
  const rel = path.relative(root, file).split(path.sep).join('/');
  return { size: dir ? 0 : sizeOf(file), rel };
}

function sizeOf(file: string): number {
  try {
    return fs.statSync(file).size;
  } catch {
    return 0; // a link that leads nowhere
  }
}
