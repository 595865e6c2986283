import fs from 'node:fs';
import path from 'node:path';
import type { ArtifactRecord } from '#contracts/chat';
import type { MessageRow } from '#contracts/sessions';
import { DETAIL_FOLDER } from '#runtime';
import type { ChatStore } from '../store/index.ts';
import { type CheckedFile, checkArtifactFile, inspectArtifactFile } from './file-check.ts';

/** Once a session has a value under this key and its id, records of old answers are never brought back into it. */
export const BACKFILL_TOMBSTONE_PREFIX = 'artifacts_backfill_off:';
/** How long after the start of its turn a file may have been saved. */
const BACKFILL_WINDOW_MS = 15 * 60_000;
const MAX_DETAIL_SCAN = 2000;
/** The time of saving in UTC, and the end of the session's id. */
const DETAIL_NAME_RE = /^(\d{4}-\d\d-\d\d)T(\d\d)-(\d\d)-(\d\d)-([A-Za-z0-9]{1,12})\.md$/;

interface DetailFile {
  at: number;
  file: CheckedFile;
}

export interface BackfillResult {
  /** The new records by the id of their message. */
  restored: Map<number, ArtifactRecord[]>;
  /** Files left alone, because one answer cannot have several. */
  ambiguous: number;
}

/** Finds full answers of a session that were saved without a record, and stores one on the answer that each belongs to. */
export async function backfillSessionArtifacts(
  store: ChatStore,
  sessionId: string,
  messages: MessageRow[],
  workspace: string,
): Promise<BackfillResult> {
  const result: BackfillResult = { restored: new Map(), ambiguous: 0 };
  if (!sessionId || (await store.getMeta(BACKFILL_TOMBSTONE_PREFIX + sessionId))) return result;
  if (!messages.some(({ role, artifacts }) => role === 'assistant' && !artifacts.length)) return result;
  for (const [id, files] of planDetailBackfill(messages, detailFilesOf(sessionId, workspace))) {
    if (files.length > 1) {
      result.ambiguous += files.length;
      continue;
    }
    const inspection = await inspectArtifactFile({ workspace, candidate: files[0]!.relPath });
    if (!inspection.ok) continue;
    const artifacts: ArtifactRecord[] = [{ id: `a_${id}_1`, ...inspection.artifact, source: 'detail', restored: true }];
    if (await store.setMessageArtifacts(id, artifacts).catch(() => false)) result.restored.set(id, artifacts);
  }
  return result;
}

/**
 * Files without a record by the id of their answer: the last one whose turn had begun when the file was saved. Where
 * that one has files already, or its turn still gathers them, nothing is brought back.
 */
export function planDetailBackfill(messages: MessageRow[], files: DetailFile[]): Map<number, CheckedFile[]> {
  const answers = messages.filter(({ role }) => role === 'assistant');
  const known = new Set(answers.flatMap(({ artifacts }) => artifacts.map(({ relPath }) => relPath)));
  const plan = new Map<number, CheckedFile[]>();
  for (const { at, file } of files) {
    // Names tell whole seconds only, so that a file may seem to be a little older than its turn.
    const answer = answers.findLast((message) => message.at < at + 1000);
    if (known.has(file.relPath) || !answer || at - answer.at > BACKFILL_WINDOW_MS) continue;
    if (answer.artifacts.length || answer.status === 'running') continue;
    plan.set(answer.id, [...(plan.get(answer.id) ?? []), file]);
  }
  return plan;
}

/** The saved answers of one session, oldest first. */
function detailFilesOf(sessionId: string, workspace: string): DetailFile[] {
  const tail = sessionId.trim().slice(-6).toLowerCase();
  return listDetailNames(workspace)
    .map((name) => DETAIL_NAME_RE.exec(name)!)
    .filter(([, , , , , suffix]) => suffix!.toLowerCase() === tail)
    .slice(0, MAX_DETAIL_SCAN)
    .flatMap(([name, day, hour, minute, second]) => {
      const at = Date.parse(`${day}T${hour}:${minute}:${second}Z`);
      const check = at ? checkArtifactFile({ workspace, candidate: `${DETAIL_FOLDER}/${name}` }) : null;
      return check?.ok ? [{ at, file: check.file }] : [];
    });
}

function listDetailNames(workspace: string): string[] {
  try {
    return fs
      .readdirSync(path.resolve(workspace, DETAIL_FOLDER), { withFileTypes: true })
      .filter((entry) => entry.isFile() && DETAIL_NAME_RE.test(entry.name))
      .map((entry) => entry.name)
      .sort();
  } catch {
    return [];
  }
}
