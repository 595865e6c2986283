/*
 * Sets the contracts for collecting a turn's artifacts and file changes, with factories whose
 * collectors and watchers report nothing. The shapes fit together: the entries that a workspace
 * watcher returns from start are what a change watcher takes at its own start, and the candidates
 * from the first one's stop go to the second one's stop. Inspected files from the workspace suit
 * addWorkspace, and the changed files suit buildTurnRecord, whose result saveTurnRecord accepts.
 */
import type { ArtifactRecord, ArtifactSource } from '#contracts/chat';
import type { TurnEvent } from '#contracts/turns';

/** A file that has been checked and may become an artifact. */
export type InspectedFile = Pick<ArtifactRecord, 'name' | 'relPath' | 'kind' | 'size' | 'sha256'>;

export interface ChangedFile {
  relPath: string;
  mtimeMs: number;
  size: number;
}

export interface ArtifactCollector {
  warnings(): string[];
  observe(event: TurnEvent): ArtifactRecord | null;
  observePresent(event: TurnEvent): ArtifactRecord[];
  addSubagent(paths: string[]): ArtifactRecord[];
  addWorkspace(files: InspectedFile[]): ArtifactRecord[];
  finalize(messageId: number): ArtifactRecord[];
}

export interface WorkspaceWatcher {
  start(): { entries: Map<string, { mtimeMs: number; size: number }> };
  stop(): {
    artifacts: InspectedFile[];
    changed: number;
    truncated: boolean;
    ms: number;
    warnings: string[];
    candidates: ChangedFile[];
  };
}

export interface ChangeWatcher {
  start(options: { entries: Map<string, { mtimeMs: number; size: number }> }): { ok: boolean; warnings: string[] };
  stop(options: { candidates: ChangedFile[] }): { files: unknown[]; ms: number; warnings: string[] };
}

/** Until the gateway records what turns leave behind, each of these finds nothing. */
export function createArtifactCollector(_options: { messageId: number }): ArtifactCollector {
  // Each call makes a new empty array, so a caller that adds to one result does not alter the
  // next.
  return {
    warnings: () => [],
    observe: () => null,
    observePresent: () => [],
    addSubagent: () => [],
    addWorkspace: () => [],
    finalize: () => [],
  };
}

/**
 * The empty map and lists keep the full shape, so a caller can pass them on without checking for
 * absence.
 */
export function createWorkspaceWatcher(_options: { workspace: string }): WorkspaceWatcher {
  return {
    start: () => ({ entries: new Map() }),
    stop: () => ({ artifacts: [], changed: 0, truncated: false, ms: 0, warnings: [], candidates: [] }),
  };
}

/**
 * Here ok is false at start because no watching begins; stop can still be called and gives an
 * empty list.
 */
export function createChangeWatcher(_options: { workspace: string }): ChangeWatcher {
  return { start: () => ({ ok: false, warnings: [] }), stop: () => ({ files: [], ms: 0, warnings: [] }) };
}

/**
 * Hands back the same object, not a copy, so later changes to the turn show in the record too.
 */
export function buildTurnRecord(turn: { sessionId: string; turnId: number; files: unknown[] }): unknown {
  return turn;
}

/**
 * Writes nothing, which is why the result has zero bytes and nothing pruned.
 */
export function saveTurnRecord(_turn: { sessionId: string; turnId: number; record: unknown }): {
  ok: boolean;
  bytes: number;
  pruned: { removed: number };
  error?: string;
} {
  return { ok: true, bytes: 0, pruned: { removed: 0 } };
}

/**
 * The Record type demands a label for each artifact source, so a source added to the contract will
 * not compile until it has one here.
 */
export const ARTIFACT_SOURCE_LABEL: Record<ArtifactSource, string> = {
  present: '交付',
  write: '生成',
  subagent: '子智能体',
  detail: '详版',
  workspace: '工作区',
};
