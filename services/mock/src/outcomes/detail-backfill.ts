import fs from 'node:fs';
import path from 'node:path';
import type { ArtifactRecord } from '#contracts/chat';
import type { MessageRow } from '#contracts/sessions';
import { BACKFILL_TOMBSTONE_PREFIX, type BackfillRequest, type BackfillResult } from '../sessions/backfill.ts';
import { type InspectedFile, inspectArtifactFile } from './file-check.ts';

/** Where the runtime host saves answers that were too long for their reply mode. */
const DETAIL_DIR = '详细回答';
/** Largest distance in time between a file and the answer that it belongs to. */
const BACKFILL_WINDOW_MS = 15 * 60_000;
const MAX_DETAIL_SCAN = 2000;
/** The time of saving in UTC, and the end of the session's id. */
const DETAIL_NAME_RE = /^(\d{4}-\d\d-\d\d)T(\d\d)-(\d\d)-(\d\d)-([A-Za-z0-9]{1,12})\.md$/;

interface DetailFile {
  at: number;
  file: InspectedFile;
}

interface Binding {
  message: MessageRow;
  file: InspectedFile;
}

/**
 * Finds full answers of a session that were saved without a record, and stores one on the answer that each belongs to.
 * A file that could belong to more than one answer stays unbound.
 */
export async function backfillSessionArtifacts(request: BackfillRequest): Promise<BackfillResult> {
  const { store, sessionId, messages, workspace } = request;
  const result: BackfillResult = { bound: 0, ambiguous: [], patched: [] };
  if (!sessionId || (await store.getMeta(BACKFILL_TOMBSTONE_PREFIX + sessionId))) return result;
  if (!messages.some(({ role, artifacts }) => role === 'assistant' && !artifacts.length)) return result;
  const plan = planDetailBackfill(messages, detailFilesOf(sessionId, workspace));
  result.ambiguous = plan.ambiguous;
  for (const { message, file } of plan.bindings) {
    const artifacts: ArtifactRecord[] = [{ id: `a_${message.id}_1`, ...file, source: 'detail', restored: true }];
    if (!(await store.setMessageArtifacts(message.id, artifacts).catch(() => false))) continue;
    result.patched.push({ messageId: message.id, artifacts });
    result.bound++;
  }
  return result;
}

/** Which file belongs to which answer: to the nearest in time, when that one has no file yet and no other claims it. */
export function planDetailBackfill(
  messages: MessageRow[],
  files: DetailFile[],
): { bindings: Binding[]; ambiguous: BackfillResult['ambiguous'] } {
  const answers = messages.filter(({ role, at }) => role === 'assistant' && at > 0);
  const known = new Set(answers.flatMap(({ artifacts }) => artifacts.map(({ relPath }) => relPath)));
  const ambiguous: BackfillResult['ambiguous'] = [];
  const claims = new Map<MessageRow, InspectedFile[]>();
  for (const { at, file } of files) {
    if (known.has(file.relPath)) continue;
    const nearest = nearestTo(at, answers);
    if (nearest.length > 1) ambiguous.push({ name: file.name, reason: 'tie' });
    else if (nearest[0]?.artifacts.length === 0) {
      claims.set(nearest[0], [...(claims.get(nearest[0]) ?? []), file]);
    }
  }
  const bindings: Binding[] = [];
  for (const [message, claimed] of claims) {
    if (claimed.length === 1) bindings.push({ message, file: claimed[0]! });
    else ambiguous.push(...claimed.map(({ name }) => ({ name, reason: 'multiple_files' })));
  }
  return { bindings, ambiguous };
}

function nearestTo(at: number, answers: MessageRow[]): MessageRow[] {
  const distance = (message: MessageRow) => Math.abs(message.at - at);
  const least = answers.reduce((found, message) => Math.min(found, distance(message)), Number.POSITIVE_INFINITY);
  return least <= BACKFILL_WINDOW_MS ? answers.filter((message) => distance(message) === least) : [];
}

/** The saved answers of one session, oldest first. Only these are read. */
function detailFilesOf(sessionId: string, workspace: string): DetailFile[] {
  const tail = sessionId.trim().slice(-6).toLowerCase();
  return listDetailNames(workspace)
    .map((name) => DETAIL_NAME_RE.exec(name)!)
    .filter(([, , , , , suffix]) => suffix!.toLowerCase() === tail)
    .slice(0, MAX_DETAIL_SCAN)
    .flatMap(([name, day, hour, minute, second]) => {
      const at = Date.parse(`${day}T${hour}:${minute}:${second}Z`);
      const check = at ? inspectArtifactFile({ workspace, candidate: `${DETAIL_DIR}/${name}` }) : null;
      return check?.ok ? [{ at, file: check.artifact }] : [];
    });
}

function listDetailNames(workspace: string): string[] {
  try {
    return fs
      .readdirSync(path.resolve(workspace, DETAIL_DIR), { withFileTypes: true })
      .filter((entry) => entry.isFile() && DETAIL_NAME_RE.test(entry.name))
      .map((entry) => entry.name)
      .sort();
  } catch {
    return [];
  }
}
