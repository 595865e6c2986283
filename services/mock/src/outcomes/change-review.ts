import { CHANGE_STATUS_MESSAGE, type ChangeDiff, type ChangeRow, type TurnChanges } from '#contracts/outcomes';
import type { MessageRow } from '#contracts/sessions';
import { tryChatStore } from '../store/index.ts';
import { type ChangeTurnRecord, parseChangeId, readTurnRecord } from './change-records.ts';
import { CHANGE_MAX_FILE_BYTES } from './change-watcher.ts';
import { checkArtifactFile, type RejectionCode } from './file-check.ts';
import { type Refusal, refuse, STORE_CLOSED } from './refusal.ts';
import { unifiedDiff } from './unified-diff.ts';

export type ReviewRefusal = Refusal<
  | RejectionCode
  | 'change_not_found'
  | 'turn_not_found'
  | 'session_not_found'
  | 'store_unavailable'
  | 'bad_change_id'
  | 'bad_turn_id'
  | 'bad_change_record'
>;

type StoredChange = ChangeTurnRecord['files'][number];

/** The files that a turn of a session changed. */
export async function turnChanges(
  sessionId: string,
  turnId: string,
): Promise<{ ok: true; data: TurnChanges } | ReviewRefusal> {
  if (!sessionId) return refuse('session_not_found', '会话不存在');
  if (!/^\d{1,18}$/.test(turnId)) return refuse('bad_turn_id', '轮次 id 不合法');
  const turn = await locateTurn(Number(turnId));
  if (!turn.ok) return turn;
  // Otherwise the ids of one session would open the turns of every other.
  if (turn.sessionId !== sessionId) return refuse('turn_not_found', '这一轮不属于该会话');
  const { record } = turn;
  if (record) return { ok: true, data: { turnId, files: record.files.map(rowOf), at: record.at } };
  return { ok: true, data: { turnId, files: [], note: '这一轮没有可对比的改动（快照只保留最近 3 轮）' } };
}

/** How one file changed, told from the texts that were kept at the time. */
export async function changeDiff(changeId: string): Promise<{ ok: true; data: ChangeDiff } | ReviewRefusal> {
  const found = await locateChange(changeId);
  if (!found.ok) return found;
  const { change } = found;
  const row = rowOf(change);
  if (!relPathLooksSafe(change.relPath)) return refuse('bad_change_record', '改动记录的路径不合法，已拒绝');
  if (change.status === 'binary' || change.status === 'too_large') return onlyNamed(row);
  const check = checkArtifactFile({ candidate: change.relPath, maxBytes: Number.POSITIVE_INFINITY });
  if (!check.ok && check.code !== 'not_found') return check;
  if (check.ok && check.file.size > CHANGE_MAX_FILE_BYTES) return onlyNamed({ ...row, status: 'too_large' });
  const [before, after] = [change.before ?? '', change.after ?? ''];
  const { unified, add, del, truncated } = unifiedDiff(before, after);
  return { ok: true, data: { ...row, add, del, unified, before, after, gone: !check.ok, truncated } };
}

async function locateTurn(
  turnId: number,
): Promise<{ ok: true; sessionId: string; record: ChangeTurnRecord | null } | ReviewRefusal> {
  const store = await tryChatStore('改动对比');
  if (!store) return STORE_CLOSED;
  const message: MessageRow | null = await store.getMessage(turnId).catch(() => null);
  if (message?.role !== 'assistant') return refuse('turn_not_found', '这一轮不存在或已被删除');
  return { ok: true, sessionId: message.sessionId, record: readTurnRecord(message.sessionId, turnId) };
}

async function locateChange(changeId: string): Promise<{ ok: true; change: StoredChange } | ReviewRefusal> {
  const id = parseChangeId(changeId);
  if (!id) return refuse('bad_change_id', '改动记录 id 不合法');
  const turn = await locateTurn(id.turnId);
  if (!turn.ok) return turn;
  if (!turn.record) return refuse('change_not_found', '这一轮的改动快照已过期（只保留最近 3 轮）');
  const change = turn.record.files[id.index - 1];
  if (change?.changeId !== changeId) return refuse('change_not_found', '改动记录不存在或已过期');
  return { ok: true, change };
}

/** Whether a stored path has the form of one below the workspace: the record is a file that anybody may have edited. */
function relPathLooksSafe(relPath: unknown): relPath is string {
  if (typeof relPath !== 'string' || relPath.includes('\0') || /^[A-Za-z]:/.test(relPath.trim())) return false;
  return relPath
    .trim()
    .split(/[\\/]/)
    .every((part) => part !== '' && part !== '.' && part !== '..');
}

function rowOf({ changeId, relPath, kind, status, add, del, sizeBefore, sizeAfter }: StoredChange): ChangeRow {
  return { changeId, relPath, kind, status, add, del, sizeBefore, sizeAfter };
}

function onlyNamed(row: ChangeRow): { ok: true; data: ChangeDiff } {
  const message = CHANGE_STATUS_MESSAGE[row.status];
  return { ok: true, data: { ...row, unified: '', before: null, after: null, message } };
}
