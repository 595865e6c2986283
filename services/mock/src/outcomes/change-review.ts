/*
 * Tells which files a turn changed and how one of them differs, using the texts in the turn's
 * record. Both entry points go through `locateTurn`, which takes the turn's id for that of an
 * assistant message and reads the record under that message's session. `changeDiff` also looks at
 * the file on disk, but only to refuse it, to call it too large or to mark it as gone; the
 * compared texts don't come from there.
 */
import { Refusal } from '#common';
import { CHANGE_STATUS_MESSAGE, type ChangeDiff, type ChangeRow, type TurnChanges } from '#contracts/outcomes';
import { checkArtifactFile } from '../chat-artifacts.ts';
import {
  CHANGE_MAX_FILE_BYTES,
  type ChangeTurnRecord,
  changeRowOf,
  parseChangeId,
  readTurnRecord,
  unifiedDiff,
} from '../chat-change-snapshots.ts';
import { requireChatStore } from '../store/index.ts';

type StoredChange = ChangeTurnRecord['files'][number];

/** The files that a turn of a session changed. */
export async function turnChanges(sessionId: string, turnId: string): Promise<TurnChanges> {
  if (!sessionId) throw new Refusal('session_not_found', '会话不存在');
  if (!/^\d{1,18}$/.test(turnId)) throw new Refusal('bad_turn_id', '轮次 id 不合法');
  const { record, ...turn } = await locateTurn(Number(turnId));
  // Otherwise the ids of one session would open the turns of every other.
  if (turn.sessionId !== sessionId) throw new Refusal('turn_not_found', '这一轮不属于该会话');
  // A turn without a record is no error: the list is empty and a note explains it.
  if (record) return { turnId, files: record.files.map(changeRowOf), at: record.at };
  return { turnId, files: [], note: '这一轮没有可对比的改动（快照只保留最近 3 轮）' };
}

/** How one file changed, told from the texts that were kept at the time. */
export async function changeDiff(changeId: string): Promise<ChangeDiff> {
  const change = await locateChange(changeId);
  const row = changeRowOf(change);
  if (!relPathLooksSafe(change.relPath)) throw new Refusal('bad_change_record', '改动记录的路径不合法，已拒绝');
  if (change.status === 'binary' || change.status === 'too_large') return onlyNamed(row);
  // The size is left out of this check because the limit for comparisons is applied separately
  // below. A missing file is let through, since the kept texts are enough for a diff; it is marked
  // `gone`.
  const check = checkArtifactFile({ candidate: change.relPath, checkSize: false });
  if (!check.ok && check.code !== 'not_found') throw new Refusal(check.code, check.message);
  if (check.ok && check.file.size > CHANGE_MAX_FILE_BYTES) return onlyNamed({ ...row, status: 'too_large' });
  // A side without a text counts as empty, so all lines of the other side appear as added or
  // deleted.
  const [before, after] = [change.before ?? '', change.after ?? ''];
  const { unified, add, del, truncated } = unifiedDiff(before, after);
  return { ...row, add, del, unified, before, after, gone: !check.ok, truncated };
}

async function locateTurn(turnId: number): Promise<{ sessionId: string; record: ChangeTurnRecord | null }> {
  const store = await requireChatStore('改动对比');
  // A failed reading is treated like a missing message.
  const message = await store.getMessage(turnId).catch(() => null);
  if (message?.role !== 'assistant') throw new Refusal('turn_not_found', '这一轮不存在或已被删除');
  const { sessionId } = message;
  return { sessionId, record: readTurnRecord({ sessionId, turnId }) };
}

async function locateChange(changeId: string): Promise<StoredChange> {
  const id = parseChangeId(changeId);
  if (!id) throw new Refusal('bad_change_id', '改动记录 id 不合法');
  const { record } = await locateTurn(id.turnId);
  if (!record) throw new Refusal('change_not_found', '这一轮的改动快照已过期（只保留最近 3 轮）');
  // Ids count from 1, so c_7_2 is `files[1]`. The whole id is compared afterwards, because c_7_02
  // leads to the same place without being the stored id.
  const change = record.files[id.index - 1];
  if (change?.changeId === changeId) return change;
  throw new Refusal('change_not_found', '改动记录不存在或已过期');
}

/** Whether a stored path has the form of one below the workspace: the record is a file that anybody may have edited. */
function relPathLooksSafe(relPath: unknown): relPath is string {
  if (typeof relPath !== 'string' || relPath.includes('\0') || /^[A-Za-z]:/.test(relPath.trim())) return false;
  // An absolute path such as /a/b starts with an empty part and so fails, as does a doubled slash.
  // Backslashes separate parts too, whatever the platform.
  return relPath
    .trim()
    .split(/[\\/]/)
    .every((part) => part !== '' && part !== '.' && part !== '..');
}

/**
 * The texts are null rather than empty, which sets a file that can't be compared apart from one
 * without contents. The message follows the status in `row`, so a caller that changes the status
 * must do it before.
 */
function onlyNamed(row: ChangeRow): ChangeDiff {
  return { ...row, unified: '', before: null, after: null, message: CHANGE_STATUS_MESSAGE[row.status] };
}
