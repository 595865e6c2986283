import fs from 'node:fs';
import path from 'node:path';
import { describeError, isRecord, readJson, replaceFile } from '#common';
import type { ChangeRow } from '#contracts/outcomes';
import { workspaceRootOf } from '../chat-artifacts.ts';
import * as variables from '../variables.ts';
import type { ChangeEntry } from './change-watcher.ts';

const CHANGE_KEEP_TURNS = 3;
const CHANGE_ID_RE = /^c_(\d{1,18})_(\d{1,4})$/;

/** What one turn changed, kept as a file of its own outside the workspace. */
export interface ChangeTurnRecord {
  version: 1;
  sessionId: string;
  /** Id of the turn's answer. */
  turnId: number;
  at: number;
  files: (ChangeEntry & Pick<ChangeRow, 'changeId'>)[];
}

interface TurnName {
  sessionId: string;
  turnId: number;
}

export function buildTurnRecord(turn: TurnName & { files: ChangeEntry[]; at?: number }): ChangeTurnRecord {
  const { sessionId, turnId, at = Date.now() } = turn;
  const files = turn.files.map((file, i) => ({ changeId: changeIdOf(turnId, i + 1), ...file }));
  return { version: 1, sessionId, turnId, at, files };
}

export interface SavedRecord {
  ok: boolean;
  file: string;
  bytes: number;
  /** Records of the same session. */
  pruned: { kept: number; removed: number };
  /** Why it could not be saved. */
  error?: string;
}

/** Stores the record and removes old ones of the same session. */
export function saveTurnRecord({ record, ...turn }: TurnName & { record: ChangeTurnRecord }): SavedRecord {
  const file = turnFileOf(turn);
  const text = JSON.stringify(record);
  try {
    replaceFile(file, text, { private: true }); // it repeats texts that may be the user's alone
  } catch (error) {
    return { ok: false, file, bytes: 0, pruned: { kept: 0, removed: 0 }, error: describeError(error) };
  }
  return { ok: true, file, bytes: Buffer.byteLength(text), pruned: pruneTurns(turn) };
}

/** Null when the turn changed nothing, or its record is gone or damaged. */
export function readTurnRecord(turn: TurnName): ChangeTurnRecord | null {
  const record = readJson<ChangeTurnRecord | null>(turnFileOf(turn), null);
  return isRecord(record) && Array.isArray(record.files) ? record : null;
}

/** Empty for a turn that was not stored: nobody could read it back. */
export function changeIdOf(turnId: number, index: number): string {
  return turnId > 0 && index > 0 ? `c_${turnId}_${index}` : '';
}

export function parseChangeId(id: string): { turnId: number; index: number } | null {
  const [, turnId, index] = (CHANGE_ID_RE.exec(id.trim()) ?? []).map(Number);
  return turnId && index ? { turnId, index } : null;
}

/** A change without its texts. */
export function changeRowOf(change: ChangeRow): ChangeRow {
  const { changeId, relPath, kind, status, add, del, sizeBefore, sizeAfter } = change;
  return { changeId, relPath, kind, status, add, del, sizeBefore, sizeAfter };
}

/** Keeps the newest records of a session. Nothing else in its folder is touched. */
export function pruneTurns({ sessionId }: Pick<TurnName, 'sessionId'>): SavedRecord['pruned'] {
  const folder = path.join(snapshotRootOf(), safeIdPart(sessionId));
  const records = fs
    .globSync('*.json', { cwd: folder }) // none where there is no folder yet
    .filter((name) => /^\d+\.json$/.test(name))
    .map((name) => ({ file: path.join(folder, name), turnId: Number.parseInt(name, 10) }))
    .map((record) => ({ ...record, at: fs.statSync(record.file, { throwIfNoEntry: false })?.mtimeMs ?? 0 }))
    .sort((a, b) => b.at - a.at || b.turnId - a.turnId);
  const kept = Math.min(records.length, CHANGE_KEEP_TURNS);
  return { kept, removed: records.slice(CHANGE_KEEP_TURNS).filter(({ file }) => removed(file)).length };
}

/** A record that can't be removed now goes with the next turn. */
function removed(file: string): boolean {
  try {
    fs.rmSync(file);
    return true;
  } catch {
    return false;
  }
}

export function turnFileOf({ sessionId, turnId }: TurnName): string {
  return path.join(snapshotRootOf(), safeIdPart(sessionId), `${turnId}.json`);
}

/** Beside the workspace, so that no turn takes the records for its own results. */
export function snapshotRootOf(workspace?: string): string {
  const beside = () => path.join(path.dirname(workspaceRootOf(workspace).real), 'var', 'change-snapshots');
  return variables.changeSnapshotFolder() || beside();
}

export function safeIdPart(id: string): string {
  const safe = id.replace(/[^A-Za-z0-9._-]/g, '_').replace(/^\.+/, '_');
  return safe.slice(0, 120) || '_';
}
