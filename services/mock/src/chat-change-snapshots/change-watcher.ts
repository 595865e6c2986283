import fs from 'node:fs';
import { breather, decodeText, sha256 } from '#common';
import type { ArtifactKind } from '#contracts/chat';
import type { ChangeRow } from '#contracts/outcomes';
import { artifactKindOf, checkArtifactFile, type Rejection, unreadable } from '../chat-artifacts.ts';
import { type ChangedFile, isExcludedRelPath, type WorkspaceSnapshot } from '../chat-workspace-diff.ts';
import { countChanges } from './unified-diff.ts';

/** Largest file whose text is kept. */
export const CHANGE_MAX_FILE_BYTES = 256 << 10;
/** Of one turn: the files that are looked at when it starts, and the bytes of its texts then and again at its end. */
const CHANGE_MAX_FILES = 200;
const CHANGE_MAX_ROUND_BYTES = 8 << 20;
const CHANGE_BUDGET_MS = 2000;
const CHANGE_TEXT_KINDS: ArtifactKind[] = ['markdown', 'text', 'json', 'csv'];

export function isTextKind(kind: ArtifactKind | null): boolean {
  return kind !== null && CHANGE_TEXT_KINDS.includes(kind);
}

/** One file that a turn changed, with its texts as far as they are kept. */
export interface ChangeEntry extends Omit<ChangeRow, 'changeId'> {
  before: string | null;
  after: string | null;
}

/** How the workspace stood when the turn began; by path, the text of a file as far as it was kept. */
type StartTable = Map<string, { size: number; text: string | null; digest?: string }>;

/** In another encoding, or with a mark, different bytes can read as the same text. */
interface KeptText {
  size: number;
  text: string;
  digest: string;
}

export interface StartedSnapshot {
  ok: true;
  files: StartTable;
  count: number;
  textCount: number;
  bytes: number;
  truncated: boolean;
  timedOut: boolean;
  ms: number;
  warnings: string[];
}

export interface FoundChanges {
  /** False when nothing was kept at the start. */
  ok: boolean;
  files: ChangeEntry[];
  changed: number;
  warnings: string[];
  /** Milliseconds since the start. */
  ms: number;
  /** Of the texts that are kept. */
  bytes: number;
}

export interface ChangeWatcher {
  /** Keeps the texts that stand in the workspace now. */
  start(snapshot: Pick<WorkspaceSnapshot, 'entries'>): Promise<StartedSnapshot>;
  stop(changed: { candidates: Candidate[] }): Promise<FoundChanges>;
}

type Candidate = Pick<ChangedFile, 'relPath' | 'size'>;

interface Limits {
  budgetMs: number;
  maxFiles: number;
  maxFileBytes: number;
  maxRoundBytes: number;
  now(): number;
}

/** Tells how the text files of a workspace change between `start` and `stop`. */
export function createChangeWatcher({ workspace, ...given }: { workspace: string } & Partial<Limits>): ChangeWatcher {
  const limits: Limits = {
    budgetMs: CHANGE_BUDGET_MS,
    maxFiles: CHANGE_MAX_FILES,
    maxFileBytes: CHANGE_MAX_FILE_BYTES,
    maxRoundBytes: CHANGE_MAX_ROUND_BYTES,
    now: Date.now,
    ...given,
  };
  const { now } = limits;
  let table: StartTable | null = null;
  let startedAt = now();
  return {
    async start({ entries }) {
      startedAt = now();
      const kept = await keepTexts(workspace, entries, limits);
      table = kept.files;
      return { ok: true, ...kept, count: table.size, ms: now() - startedAt };
    },
    async stop({ candidates }) {
      const round: Round = { table: table ?? new Map(), bytes: 0, warnings: new Set() };
      if (!table) round.warnings.add('这一轮没有轮首快照，跳过改动对比');
      const files = table ? await compareAll(workspace, candidates, round, limits) : [];
      const { bytes, warnings } = round;
      const ms = now() - startedAt;
      return { ok: table !== null, files, changed: files.length, warnings: [...warnings], ms, bytes };
    },
  };
}

/** Files beyond the most that are kept have no entry: nobody can say any more how they were. */
async function keepTexts(
  workspace: string,
  entries: WorkspaceSnapshot['entries'],
  { budgetMs, maxFiles, maxFileBytes, maxRoundBytes, now }: Limits,
): Promise<Omit<StartedSnapshot, 'ok' | 'count' | 'ms'>> {
  const rest = breather();
  const deadline = now() + budgetMs;
  const files: StartTable = new Map();
  const warnings = new Set<string>();
  const kept = { textCount: 0, bytes: 0, truncated: false, timedOut: false };
  for (const [relPath, { size }] of entries) {
    if (now() > deadline) {
      warnings.add('轮首改动快照超时，本轮只覆盖看到的部分');
      kept.timedOut = true;
      break;
    }
    if (files.size >= maxFiles) {
      kept.truncated = true;
      break;
    }
    const kind = artifactKindOf(relPath);
    if (!kind) continue;
    files.set(relPath, { size, text: null });
    if (!isTextKind(kind) || size > maxFileBytes) continue;
    if (kept.bytes >= maxRoundBytes) {
      warnings.add('轮首改动快照正文总量超过本轮上限，其余文件只记大小');
      kept.truncated = true;
      continue;
    }
    await rest();
    const read = readTextInside(workspace, relPath, maxFileBytes);
    if (!read.ok) continue;
    files.set(relPath, { size, text: read.text, digest: read.digest });
    kept.textCount++;
    kept.bytes += size;
  }
  return { ...kept, files, warnings: [...warnings] };
}

/** What the changes of one turn share. */
interface Round {
  table: StartTable;
  /** Of the texts kept so far. */
  bytes: number;
  warnings: Set<string>;
}

async function compareAll(
  workspace: string,
  candidates: Candidate[],
  round: Round,
  limits: Limits,
): Promise<ChangeEntry[]> {
  const rest = breather();
  const deadline = limits.now() + limits.budgetMs;
  const files: ChangeEntry[] = [];
  for (const candidate of candidates) {
    if (limits.now() > deadline) {
      round.warnings.add('轮末改动快照超时，已放弃剩余文件');
      break;
    }
    await rest();
    const change = compareFile(workspace, candidate, round, limits);
    if (change) files.push(change);
  }
  return files;
}

function compareFile(
  workspace: string,
  { relPath, size }: Candidate,
  round: Round,
  limits: Limits,
): ChangeEntry | null {
  const kind = artifactKindOf(relPath);
  if (!kind || isExcludedRelPath(relPath)) return null;
  const known = round.table.get(relPath);
  const sizeBefore = known?.size ?? null;
  const named = { relPath, kind, add: 0, del: 0, sizeBefore, sizeAfter: size, before: null, after: null };
  if (!isTextKind(kind)) return { ...named, status: 'binary' };
  const read = readTextInside(workspace, relPath, limits.maxFileBytes);
  if (read.ok && read.digest === known?.digest) return null; // only the file's time has changed
  if (read.ok) return compareTexts({ ...named, sizeAfter: read.size }, known?.text ?? null, read.text, round, limits);
  if (read.code === 'too_large') return { ...named, status: 'too_large' };
  round.warnings.add(`有一个文件改后读不出来（${read.code}），已跳过`);
  return null;
}

function compareTexts(
  named: Omit<ChangeEntry, 'status'>,
  before: string | null,
  after: string,
  round: Round,
  { maxRoundBytes }: Limits,
): ChangeEntry {
  const bytes = Buffer.byteLength(after) + Buffer.byteLength(before ?? '');
  if (round.bytes + bytes > maxRoundBytes) {
    round.warnings.add('本轮改动正文总量达到上限，其余文件只给状态');
    return { ...named, status: 'too_large' };
  }
  round.bytes += bytes;
  const status = named.sizeBefore === null ? 'added' : 'modified';
  return { ...named, status, ...countChanges(before ?? '', after), before, after };
}

function readTextInside(workspace: string, relPath: string, maxBytes: number): ({ ok: true } & KeptText) | Rejection {
  const check = checkArtifactFile({ workspace, candidate: relPath, maxBytes });
  if (!check.ok) return check;
  try {
    const bytes = fs.readFileSync(check.realPath);
    return { ok: true, size: bytes.length, text: decodeText(bytes), digest: sha256(bytes) };
  } catch {
    return unreadable();
  }
}
