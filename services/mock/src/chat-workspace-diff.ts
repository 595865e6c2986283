import fs from 'node:fs';
import path from 'node:path';
import { breather } from '#common';
import { ARTIFACT_MAX_BYTES, artifactKindOf, type InspectedFile, inspectArtifactFile } from './chat-artifacts.ts';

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
  '.revisions', // an app's earlier versions, which the gateway puts by
]);
/** Some file systems keep time in steps of two seconds. */
const FILE_TIME_STEP_MS = 2000;

export interface FileState {
  mtimeMs: number;
  size: number;
}

/** How the files of a workspace look at one moment. Nothing of their contents is read, and no link is followed. */
export interface WorkspaceSnapshot {
  /** False when no workspace was given. */
  ok: boolean;
  error?: 'no_workspace';
  /** By path relative to the workspace. */
  entries: Map<string, FileState>;
  count: number;
  /** There were more files than one snapshot holds. */
  truncated: boolean;
  timedOut: boolean;
  ms: number;
}

export interface ChangedFile extends FileState {
  relPath: string;
}

export interface WorkspaceDiffResult {
  /** False when there was nothing to compare with. */
  ok: boolean;
  /** Changed files that can be artifacts. */
  artifacts: InspectedFile[];
  /** Every changed file, of any type. */
  candidates: ChangedFile[];
  changed: number;
  /** Changed files that there was time to look at. */
  scanned: number;
  truncated: boolean;
  timedOut: boolean;
  /** Milliseconds since the start of the turn. */
  ms: number;
  warnings: string[];
}

export interface WorkspaceWatcher {
  start(): Promise<WorkspaceSnapshot>;
  stop(): Promise<WorkspaceDiffResult>;
}

interface Limits {
  maxEntries?: number;
  budgetMs?: number;
  now?(): number;
}

/** Finds the files that change between `start` and `stop`, whoever changes them. */
export function createWorkspaceWatcher(place: { workspace: string; maxBytes?: number } & Limits): WorkspaceWatcher {
  const { workspace, maxBytes = ARTIFACT_MAX_BYTES, maxEntries, budgetMs = WS_DIFF_BUDGET_MS, now = Date.now } = place;
  let before: WorkspaceSnapshot | null = null;
  let startedAt = 0;
  return {
    async start() {
      startedAt = now();
      before = await snapshotWorkspace({ workspace, maxEntries, budgetMs, now });
      return before;
    },
    async stop() {
      const deadline = now() + budgetMs;
      if (!before?.ok) return { ...NOTHING, ms: before ? now() - startedAt : 0 };
      const partial = before.truncated || before.timedOut;
      const after = await snapshotWorkspace({ workspace, maxEntries, budgetMs, now });
      // A file that an incomplete first snapshot lacks may have been there all along.
      const newSince = partial ? startedAt - FILE_TIME_STEP_MS : undefined;
      const { candidates, changed } = diffWorkspace(before.entries, after.entries, newSince);
      const looked = await inspectChanged({ workspace, maxBytes, deadline, now }, candidates);
      const warnings = [
        ...(partial ? ['轮首工作区快照未完整（超时或超条目），本轮兜底可能不全'] : []),
        ...(looked.timedOut ? ['轮末工作区对比超时，已放弃本轮剩余文件'] : []),
      ];
      return {
        ok: true,
        ...looked,
        candidates,
        changed,
        truncated: before.truncated || after.truncated,
        timedOut: before.timedOut || after.timedOut || looked.timedOut,
        ms: now() - startedAt,
        warnings,
      };
    },
  };
}

const NOTHING: WorkspaceDiffResult = {
  ok: false,
  artifacts: [],
  candidates: [],
  changed: 0,
  scanned: 0,
  truncated: false,
  timedOut: false,
  ms: 0,
  warnings: [],
};

export async function snapshotWorkspace(place: { workspace: string } & Limits): Promise<WorkspaceSnapshot> {
  const { maxEntries = WS_DIFF_MAX_ENTRIES, budgetMs = WS_DIFF_BUDGET_MS, now = Date.now } = place;
  const workspace = place.workspace.trim();
  const startedAt = now();
  const entries: WorkspaceSnapshot['entries'] = new Map();
  const taken = (end: Partial<WorkspaceSnapshot> = {}): WorkspaceSnapshot => {
    const counts = { count: entries.size, ms: now() - startedAt };
    return { ok: true, entries, truncated: false, timedOut: false, ...counts, ...end };
  };
  if (!workspace) return taken({ ok: false, error: 'no_workspace' });
  const rest = breather();
  const folders = [''];
  let visited = 0;
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    for (const entry of listFolder(path.join(workspace, folder))) {
      if (++visited % 64 === 0 && now() - startedAt > budgetMs) return taken({ timedOut: true });
      await rest();
      const relPath = folder + entry.name;
      if (entry.isDirectory() && !isExcludedDirName(entry.name)) folders.push(`${relPath}/`);
      const state = entry.isFile() ? stateOf(path.join(workspace, relPath)) : null;
      if (state) entries.set(relPath, state);
      if (entries.size >= maxEntries) return taken({ truncated: true });
    }
  }
  return taken();
}

export function isExcludedDirName(name: string): boolean {
  return WS_DIFF_EXCLUDED_DIRS.has(name.toLowerCase());
}

/** Whether a file lies in a folder that is never entered; its own name does not matter. */
export function isExcludedRelPath(relPath: string): boolean {
  return relPath.split('/').slice(0, -1).some(isExcludedDirName);
}

/** New and changed files. One that was not there before only counts when it was written after `newSince`. */
export function diffWorkspace(
  before: WorkspaceSnapshot['entries'],
  after: WorkspaceSnapshot['entries'],
  newSince = Number.NEGATIVE_INFINITY,
): { candidates: ChangedFile[]; changed: number; count: number } {
  const candidates = [...after]
    .filter(([relPath, { mtimeMs, size }]) => {
      const known = before.get(relPath);
      const changed = known ? known.mtimeMs !== mtimeMs || known.size !== size : mtimeMs >= newSince;
      return changed && !isExcludedRelPath(relPath);
    })
    .map(([relPath, state]) => ({ relPath, ...state }));
  return { candidates, changed: candidates.length, count: after.size };
}

async function inspectChanged(
  place: { workspace: string; maxBytes: number; deadline: number; now(): number },
  candidates: ChangedFile[],
): Promise<Pick<WorkspaceDiffResult, 'artifacts' | 'scanned' | 'timedOut'>> {
  const { workspace, maxBytes, deadline, now } = place;
  const rest = breather();
  const artifacts: InspectedFile[] = [];
  for (const [scanned, { relPath, size }] of candidates.entries()) {
    if (now() > deadline) return { artifacts, scanned, timedOut: true };
    await rest();
    if (!artifactKindOf(relPath) || size > maxBytes) continue;
    const inspection = await inspectArtifactFile({ workspace, candidate: relPath, maxBytes });
    if (inspection.ok) artifacts.push(inspection.artifact);
  }
  return { artifacts, scanned: candidates.length, timedOut: false };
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
