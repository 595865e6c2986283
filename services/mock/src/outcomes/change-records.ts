import fs from 'node:fs';
import path from 'node:path';
import { describeError, isRecord, readJson, replaceFile } from '#common';
import type { ChangeRow } from '#contracts/outcomes';
import type { ChangeEntry } from './change-watcher.ts';
import { workspaceRootOf } from './file-check.ts';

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

export function buildTurnRecord(turn: { sessionId: string; turnId: number; files: ChangeEntry[] }): ChangeTurnRecord {
  const { sessionId, turnId } = turn;
  const files = turn.files.map((file, i) => ({ changeId: `c_${turnId}_${i + 1}`, ...file }));
  return { version: 1, sessionId, turnId, at: Date.now(), files };
}

/** Stores the record and removes old ones of the same session; `removed` counts these. */
export function saveTurnRecord(
  record: ChangeTurnRecord,
): { ok: true; bytes: number; removed: number } | { ok: false; error: string } {
  const text = JSON.stringify(record);
  try {
    replaceFile(turnFileOf(record.sessionId, record.turnId), text);
  } catch (error) {
    return { ok: false, error: describeError(error) };
  }
  return { ok: true, bytes: Buffer.byteLength(text), removed: pruneTurns(record.sessionId) };
}

/** Null when the turn changed nothing, or its record is gone or damaged. */
export function readTurnRecord(sessionId: string, turnId: number): ChangeTurnRecord | null {
  const record = readJson<ChangeTurnRecord | null>(turnFileOf(sessionId, turnId), null);
  return isRecord(record) && Array.isArray(record.files) ? record : null;
}

export function parseChangeId(id: string): { turnId: number; index: number } | null {
  const [, turnId, index] = (CHANGE_ID_RE.exec(id.trim()) ?? []).map(Number);
  return turnId && index ? { turnId, index } : null;
}

/** Keeps the newest records of a session. Nothing else in its folder is touched. */
function pruneTurns(sessionId: string): number {
  const folder = path.dirname(turnFileOf(sessionId, 0));
  const old = fs
    .readdirSync(folder)
    .filter((name) => /^\d+\.json$/.test(name))
    .map((name) => ({ file: path.join(folder, name), turnId: Number.parseInt(name, 10) }))
    .map((record) => ({ ...record, at: fs.statSync(record.file, { throwIfNoEntry: false })?.mtimeMs ?? 0 }))
    .sort((a, b) => b.at - a.at || b.turnId - a.turnId)
    .slice(CHANGE_KEEP_TURNS);
  return old.filter(({ file }) => removed(file)).length;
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

function turnFileOf(sessionId: string, turnId: number): string {
  return path.join(snapshotRoot(), safeIdPart(sessionId), `${turnId}.json`);
}

/** Beside the workspace, so that no turn takes the records for its own results. */
function snapshotRoot(): string {
  const named = process.env.DAVUDOV_CHANGE_SNAPSHOT_DIR?.trim();
  return named ? path.resolve(named) : path.join(path.dirname(workspaceRootOf().real), 'var', 'change-snapshots');
}

function safeIdPart(id: string): string {
  const safe = id.replace(/[^A-Za-z0-9._-]/g, '_').replace(/^\.+/, '_');
  return safe.slice(0, 120) || '_';
}
