import fs from 'node:fs';
import path from 'node:path';
import { breather } from '#common';
import { ARTIFACT_MAX_BYTES, artifactKindOf, type InspectedFile, inspectArtifactFile } from './file-check.ts';

const WS_DIFF_MAX_ENTRIES = 5000;
const WS_DIFF_BUDGET_MS = 2000;
/** Folders that are never entered, in any letter case: no results of a turn, and often very many files. */
const WS_DIFF_EXCLUDED_DIRS = new Set([
  '.git',
  '.svn',
  '.hg',
  'node_modules',
  'dsh-home',
  '.cache',
  'uploads',
  'dist',
  'var',
  'runtime',
  '.dsh-tmp',
  '__pycache__',
  '.venv',
]);
/** Some file systems keep time in steps of two seconds. */
const FILE_TIME_STEP_MS = 2000;

export interface FileState {
  mtimeMs: number;
  size: number;
}

/** How the files of a workspace look at one moment. Nothing of their contents is read, and no link is followed. */
export interface WorkspaceSnapshot {
  /** By path relative to the workspace. */
  entries: Map<string, FileState>;
  /** There were more files than one snapshot holds. */
  truncated: boolean;
  timedOut: boolean;
}

export interface ChangedFile extends FileState {
  relPath: string;
}

export interface WorkspaceDiff {
  /** Changed files that can be artifacts. */
  artifacts: InspectedFile[];
  /** Every changed file, of any type. */
  candidates: ChangedFile[];
  truncated: boolean;
  /** Milliseconds since the start of the turn. */
  ms: number;
  warnings: string[];
}

export interface WorkspaceWatcher {
  start(): Promise<WorkspaceSnapshot>;
  stop(): Promise<WorkspaceDiff>;
}

/** Finds the files that change between `start` and `stop`, whoever changes them. */
export function createWorkspaceWatcher({ workspace }: { workspace: string }): WorkspaceWatcher {
  let before: WorkspaceSnapshot | null = null;
  let startedAt = 0;
  return {
    async start() {
      startedAt = Date.now();
      before = await snapshotWorkspace(workspace, startedAt + WS_DIFF_BUDGET_MS);
      return before;
    },
    async stop() {
      const deadline = Date.now() + WS_DIFF_BUDGET_MS;
      const warnings: string[] = [];
      if (!before) return { artifacts: [], candidates: [], truncated: false, ms: 0, warnings };
      if (before.truncated || before.timedOut) warnings.push('轮首工作区快照未完整（超时或超条目），本轮兜底可能不全');
      const after = await snapshotWorkspace(workspace, deadline);
      const candidates = diffWorkspace(before, after, startedAt);
      const { artifacts, timedOut } = await inspectChanged(workspace, candidates, deadline);
      if (timedOut) warnings.push('轮末工作区对比超时，已放弃本轮剩余文件');
      const truncated = before.truncated || after.truncated;
      return { artifacts, candidates, truncated, ms: Date.now() - startedAt, warnings };
    },
  };
}

export async function snapshotWorkspace(
  workspace: string,
  deadline: number,
  maxEntries = WS_DIFF_MAX_ENTRIES,
): Promise<WorkspaceSnapshot> {
  const rest = breather();
  const entries: WorkspaceSnapshot['entries'] = new Map();
  const folders = [''];
  let visited = 0;
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    for (const entry of listFolder(path.join(workspace, folder))) {
      if (++visited % 64 === 0 && Date.now() > deadline) return { entries, truncated: false, timedOut: true };
      await rest();
      const relPath = folder + entry.name;
      if (entry.isDirectory() && !isExcludedDirName(entry.name)) folders.push(`${relPath}/`);
      const state = entry.isFile() ? stateOf(path.join(workspace, relPath)) : null;
      if (state) entries.set(relPath, state);
      if (entries.size >= maxEntries) return { entries, truncated: true, timedOut: false };
    }
  }
  return { entries, truncated: false, timedOut: false };
}

export function isExcludedDirName(name: string): boolean {
  return WS_DIFF_EXCLUDED_DIRS.has(name.toLowerCase());
}

/**
 * New and changed files. A file that an incomplete first snapshot lacks may have been there all along, so it only
 * counts when it was written since then.
 */
export function diffWorkspace(before: WorkspaceSnapshot, after: WorkspaceSnapshot, startedAt: number): ChangedFile[] {
  const newSince = before.truncated || before.timedOut ? startedAt - FILE_TIME_STEP_MS : Number.NEGATIVE_INFINITY;
  return [...after.entries]
    .filter(([relPath, { mtimeMs, size }]) => {
      const known = before.entries.get(relPath);
      return known ? known.mtimeMs !== mtimeMs || known.size !== size : mtimeMs >= newSince;
    })
    .map(([relPath, state]) => ({ relPath, ...state }));
}

async function inspectChanged(
  workspace: string,
  candidates: ChangedFile[],
  deadline: number,
): Promise<{ artifacts: InspectedFile[]; timedOut: boolean }> {
  const rest = breather();
  const artifacts: InspectedFile[] = [];
  for (const { relPath, size } of candidates) {
    if (Date.now() > deadline) return { artifacts, timedOut: true };
    await rest();
    if (!artifactKindOf(relPath) || size > ARTIFACT_MAX_BYTES) continue;
    const inspection = await inspectArtifactFile({ workspace, candidate: relPath });
    if (inspection.ok) artifacts.push(inspection.artifact);
  }
  return { artifacts, timedOut: false };
}

function listFolder(folder: string): fs.Dirent[] {
  try {
    return fs.readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

function stateOf(file: string): FileState | null {
  try {
    const stat = fs.lstatSync(file);
    return stat.isFile() ? { mtimeMs: stat.mtimeMs, size: stat.size } : null;
  } catch {
    return null;
  }
}
