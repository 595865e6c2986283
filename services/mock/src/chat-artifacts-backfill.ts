import fs from 'node:fs';
import path from 'node:path';
import { describeError } from '#common';
import type { ArtifactRecord } from '#contracts/chat';
import type { MessageRow } from '#contracts/sessions';
import { DETAIL_FOLDER } from '#runtime';
import { type InspectedFile, inspectArtifactFile } from './chat-artifacts.ts';
import type { ChatStore } from './store/index.ts';

/** Once a session has a value under this key and its id, records of old answers are never brought back into it. */
export const BACKFILL_TOMBSTONE_PREFIX = 'artifacts_backfill_off:';
/** How long after the start of its turn a file may have been saved. */
export const BACKFILL_WINDOW_MS = 15 * 60_000;
const MAX_DETAIL_SCAN = 2000;
/** The time of saving in UTC, and the end of the session's id. */
const DETAIL_NAME_RE = /^(\d{4}-\d\d-\d\d)T(\d\d)-(\d\d)-(\d\d)-([A-Za-z0-9]{1,12})\.md$/;

/** A full answer that was saved beside a shortened one. */
export interface DetailFile {
  name: string;
  relPath: string;
  at: number;
  suffix: string;
  artifact: InspectedFile;
}

interface LeftAlone {
  name: string;
  reason: string;
}

export interface BackfillPlan {
  checked: number;
  bindings: { messageId: number; artifact: ArtifactRecord }[];
  /** One answer cannot have several. */
  ambiguous: LeftAlone[];
  skipped: LeftAlone[];
}

/** A message that got a record, with all that it has now. */
export interface PatchedMessage {
  messageId: number;
  artifacts: ArtifactRecord[];
}

export interface BackfillResult extends Omit<BackfillPlan, 'bindings'> {
  sessionId: string;
  /** There are saved answers of this session. */
  dirFound: boolean;
  /** Records written. */
  bound: number;
  patched: PatchedMessage[];
  /** The user has cleared the session's files, which ends this for good. */
  skippedCleared: boolean;
  /** Empty unless the search broke off. */
  error: string;
}

export interface BackfillRequest {
  store: ChatStore;
  sessionId: string;
  messages: MessageRow[];
  workspace: string;
  windowMs?: number;
}

/**
 * Finds full answers of a session that were saved without a record, and stores one on the answer that each belongs to.
 * It never fails; at worst it finds less.
 */
export async function backfillSessionArtifacts(request: BackfillRequest): Promise<BackfillResult> {
  const { sessionId } = request;
  const counts = { dirFound: false, checked: 0, bound: 0, skippedCleared: false };
  const result: BackfillResult = { sessionId, ...counts, ambiguous: [], skipped: [], patched: [], error: '' };
  await backfill(request, result).catch((error) => {
    result.error = describeError(error);
  });
  return result;
}

async function backfill(request: BackfillRequest, result: BackfillResult): Promise<void> {
  const { store, sessionId, messages, workspace, windowMs } = request;
  if (!sessionId) return;
  result.skippedCleared = Boolean(await store.getMeta(BACKFILL_TOMBSTONE_PREFIX + sessionId));
  if (result.skippedCleared || !messages.some(({ role, artifacts }) => role === 'assistant' && !artifacts.length))
    return;
  const suffix = detailSessionSuffix(sessionId);
  const listed = listDetailFiles({ workspace, suffix }).files;
  result.dirFound = listed.length > 0;
  const known = boundPaths(messages);
  const files: DetailFile[] = [];
  for (const { name } of listed) {
    const relPath = `${DETAIL_FOLDER}/${name}`;
    const { at } = parseDetailName(name) ?? {};
    if (!at || known.has(relPath)) continue;
    const inspection = await inspectArtifactFile({ workspace, candidate: relPath });
    if (inspection.ok) files.push({ name, relPath, at, suffix, artifact: inspection.artifact });
    else result.skipped.push({ name, reason: inspection.code });
  }
  const plan = planDetailBackfill({ sessionId, messages, files, windowMs });
  result.checked = plan.checked;
  result.ambiguous = plan.ambiguous;
  result.skipped.push(...plan.skipped);
  for (const { messageId, artifact } of plan.bindings) {
    const artifacts = [artifact];
    if (await store.setMessageArtifacts(messageId, artifacts).catch(() => false)) {
      result.patched.push({ messageId, artifacts });
      result.bound++;
    } else result.skipped.push({ name: artifact.name, reason: 'write_failed' });
  }
}

/**
 * Binds each file to the last answer whose turn had begun when the file was saved. It is left alone where the answer
 * nearest in time says that its turn kept its files itself, or where two answers are equally near.
 */
export function planDetailBackfill(question: {
  sessionId: string;
  messages: MessageRow[];
  files: DetailFile[];
  windowMs?: number;
}): BackfillPlan {
  const { sessionId, messages, files, windowMs = BACKFILL_WINDOW_MS } = question;
  const answers = messages.filter(({ role }) => role === 'assistant');
  const known = boundPaths(answers);
  const own = files.filter(({ suffix }) => suffix === detailSessionSuffix(sessionId));
  const plan: BackfillPlan = { checked: own.length, bindings: [], ambiguous: [], skipped: [] };
  const found = new Map<number, DetailFile[]>();
  for (const file of own) {
    const { name } = file;
    const near = nearest(answers, file.at, windowMs);
    // Names tell whole seconds only, so that a file may seem to be a little older than its turn.
    const answer = answers.findLast((message) => message.at < file.at + 1000);
    if (known.has(file.relPath)) plan.skipped.push({ name, reason: 'already_bound' });
    else if (!answer || !near.length) plan.skipped.push({ name, reason: 'out_of_window' });
    else if (near.length > 1) plan.ambiguous.push({ name, reason: 'tie' });
    else if ([near[0]!, answer].some(keepsItsFiles)) plan.skipped.push({ name, reason: 'nearest_has_artifacts' });
    else found.set(answer.id, [...(found.get(answer.id) ?? []), file]);
  }
  for (const [messageId, [first, ...others]] of found) {
    if (others.length) {
      plan.ambiguous.push(...[first!, ...others].map(({ name }) => ({ name, reason: 'multiple_files' })));
    } else plan.bindings.push({ messageId, artifact: recordOf(messageId, first!) });
  }
  return plan;
}

/** The answers nearest to a moment, before or after it: several when they are equally near, none outside the window. */
function nearest(answers: MessageRow[], at: number, windowMs: number): MessageRow[] {
  const distance = (answer: MessageRow) => Math.abs(answer.at - at);
  const least = Math.min(windowMs, ...answers.map(distance));
  return answers.filter((answer) => distance(answer) === least);
}

/** A turn that still runs will store what it has gathered. */
function keepsItsFiles({ artifacts, status }: MessageRow): boolean {
  return artifacts.length > 0 || status === 'running';
}

function boundPaths(messages: MessageRow[]): Set<string> {
  return new Set(messages.flatMap(({ artifacts }) => artifacts.map(({ relPath }) => relPath)));
}

function recordOf(messageId: number, { artifact }: DetailFile): ArtifactRecord {
  return { id: `a_${messageId}_1`, ...artifact, source: 'detail', restored: true };
}

/** The messages at hand with what has been brought back to them. */
export function applyBackfill(messages: MessageRow[], patched: PatchedMessage[]): MessageRow[] {
  const restored = new Map(patched.map(({ messageId, artifacts }) => [messageId, artifacts]));
  return messages.map((message) => ({ ...message, artifacts: restored.get(message.id) ?? message.artifacts }));
}

export interface DetailListing {
  dir: string;
  files: { name: string }[];
  error: '' | 'not_found' | 'unreadable';
  truncated: boolean;
}

/** The saved answers of a workspace, oldest first; with a `suffix`, those of the sessions whose ids end in it. */
export function listDetailFiles(place: { workspace: string; suffix?: string; maxEntries?: number }): DetailListing {
  const { workspace, suffix, maxEntries = MAX_DETAIL_SCAN } = place;
  const dir = path.resolve(workspace, DETAIL_FOLDER);
  try {
    const names = fs
      .readdirSync(dir, { withFileTypes: true })
      .filter((entry) => entry.isFile() && DETAIL_NAME_RE.test(entry.name))
      .map(({ name }) => name)
      .filter((name) => suffix === undefined || parseDetailName(name)?.suffix === suffix)
      .sort();
    const files = names.slice(0, maxEntries).map((name) => ({ name }));
    return { dir, files, error: '', truncated: names.length > maxEntries };
  } catch (error) {
    const missing = (error as NodeJS.ErrnoException).code === 'ENOENT';
    return { dir, files: [], error: missing ? 'not_found' : 'unreadable', truncated: false };
  }
}

/** When a file was saved and for which session; null for a name of another kind. */
export function parseDetailName(name: string): { at: number; suffix: string } | null {
  const [, day, hour, minute, second, suffix] = DETAIL_NAME_RE.exec(name) ?? [];
  const at = Date.parse(`${day}T${hour}:${minute}:${second}Z`);
  return at && suffix ? { at, suffix: suffix.toLowerCase() } : null;
}

/** The end of a session's id, as it stands in the names of its files. */
export function detailSessionSuffix(sessionId: string): string {
  return sessionId.trim().slice(-6).toLowerCase();
}
