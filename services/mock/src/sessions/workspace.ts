/*
 * Keeps the user's choice of workspace folder in a small JSON file and lists what lies in it.
 * Reading the choice falls back to the agent's own folder when nothing usable is stored, and the
 * listing always starts from that same result. Paths asked for are held inside the root before
 * anything is read.
 */
import fs from 'node:fs';
import path from 'node:path';
import {
  asRecord,
  describeError,
  installPath,
  installRoot,
  isRecord,
  Refusal,
  readJson,
  replaceJson,
  resolveInside,
  textOf,
} from '#common';
import type { WorkspaceChoice, WorkspaceEntry, WorkspaceListing } from '#contracts/sessions';
import { readWorkspaceDir } from '#profile';
import { damageOf } from '../settings/damage.ts';

const MAX_ENTRIES = 200;
const byName = new Intl.Collator().compare;
const workspaceFile = () => installPath('config', 'workspace.json');

/** The workspace folder that the user has chosen, else the one that the agent works in. */
export function readWorkspace(): string {
  // The file is read anew on every call, so a choice takes effect at once, and a folder that has
  // since vanished is passed over.
  const chosen = readJson<{ path?: unknown } | null>(workspaceFile(), null)?.path;
  return typeof chosen === 'string' && chosen && fs.existsSync(chosen) ? chosen : readWorkspaceDir();
}

/** The same for the settings, which also say when the user's choice doesn't hold. */
export function workspaceChoice(): WorkspaceChoice {
  const chosen = textOf(asRecord(readJson(workspaceFile(), {})).path);
  // An empty choice isn't a lost one: only a named folder that no longer exists sets the warning,
  // which then replaces the one from damageOf.
  const lost = chosen !== '' && !fs.existsSync(chosen);
  return {
    path: readWorkspace(),
    default: installRoot(),
    ...damageOf(workspaceFile(), '现在用默认目录'),
    ...(lost && { damage: `选定的目录 ${chosen} 打不开，现在用下面这个目录。` }),
  };
}

/** Chooses the folder that the agent works in from its next turn on. */
export function chooseWorkspace(folder: string): { path: string } {
  if (!folder) throw new Refusal('path_required');
  // With `throwIfNoEntry` off a missing path gives undefined, so it is refused in the same way as
  // a file.
  if (!fs.statSync(folder, { throwIfNoEntry: false })?.isDirectory()) {
    throw new Refusal('not_a_directory', `not_a_directory: ${folder}`);
  }
  replaceJson(workspaceFile(), { path: folder }, { check: isRecord });
  return { path: folder };
}

export function listWorkspace(folder: string): WorkspaceListing {
  const root = readWorkspace();
  // Without its leading slashes `//sub` becomes `sub`, a path relative to the root.
  const sub = folder.replace(/^[\\/]+/, '');
  const dir = resolveInside(root, sub);
  if (!dir) throw new Refusal('outside_workspace');
  if (!fs.existsSync(dir)) throw new Refusal('path_not_found');
  try {
    // The cut to MAX_ENTRIES comes after sorting, so folders are kept first, and before locate, so
    // at most 200 files are measured. `count` is the number after the cut.
    const entries = fs
      .readdirSync(dir, { withFileTypes: true })
      .filter((entry) => !entry.name.startsWith('.'))
      .map((entry) => ({ name: entry.name, dir: entry.isDirectory() }))
      .sort((a, b) => Number(b.dir) - Number(a.dir) || byName(a.name, b.name))
      .slice(0, MAX_ENTRIES)
      .map((entry) => ({ ...entry, ...locate(root, path.join(dir, entry.name), entry.dir) }));
    return { root, path: sub, count: entries.length, entries };
  } catch (error) {
    throw new Refusal('list_failed', `list_failed: ${describeError(error)}`);
  }
}

function locate(root: string, file: string, dir: boolean): Pick<WorkspaceEntry, 'size' | 'rel'> {
  // Forward slashes on every platform, so that `rel` can be sent back as the next path to list.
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
