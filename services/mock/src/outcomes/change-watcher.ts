import fs from 'node:fs';
import { breather } from '#common';
import type { ArtifactKind } from '#contracts/chat';
import type { ChangeRow } from '#contracts/outcomes';
import { artifactKindOf, checkArtifactFile, type Rejection, unreadable } from './file-check.ts';
import { countChanges } from './unified-diff.ts';
import type { ChangedFile, WorkspaceSnapshot } from './workspace-diff.ts';

/** Largest file whose text is kept. */
export const CHANGE_MAX_FILE_BYTES = 256 << 10;
/** Texts of one turn: their number at its start, and their bytes at its start and again at its end. */
const CHANGE_MAX_FILES = 200;
const CHANGE_MAX_ROUND_BYTES = 8 << 20;
const CHANGE_BUDGET_MS = 2000;
const CHANGE_TEXT_KINDS = new Set<ArtifactKind>(['markdown', 'text', 'json', 'csv']);

/** One file that a turn changed, with its texts as far as they are kept. */
export interface ChangeEntry extends Omit<ChangeRow, 'changeId'> {
  before: string | null;
  after: string | null;
}

export interface ChangeWatcher {
  /** Keeps the texts that stand in the workspace now. */
  start(snapshot: WorkspaceSnapshot): Promise<{ warnings: string[] }>;
  stop(candidates: ChangedFile[]): Promise<{ files: ChangeEntry[]; warnings: string[]; ms: number }>;
}

/** Tells how the text files of a workspace change between `start` and `stop`. */
export function createChangeWatcher({ workspace }: { workspace: string }): ChangeWatcher {
  let known: WorkspaceSnapshot['entries'] = new Map();
  let texts = new Map<string, string>();
  let startedAt = 0;

  const changeOf = ({ relPath, size }: ChangedFile, round: Round): ChangeEntry | null => {
    const kind = artifactKindOf(relPath);
    if (!kind) return null;
    const sizeBefore = known.get(relPath)?.size ?? null;
    const named = { relPath, kind, add: 0, del: 0, sizeBefore, sizeAfter: size, before: null, after: null };
    if (!CHANGE_TEXT_KINDS.has(kind)) return { ...named, status: 'binary' };
    const read = readText(workspace, relPath);
    if (read.ok) return compareTexts(named, texts.get(relPath) ?? null, read.text, round);
    if (read.code === 'too_large') return { ...named, status: 'too_large' };
    round.warnings.add(`有一个文件改后读不出来（${read.code}），已跳过`);
    return null;
  };

  return {
    async start({ entries }) {
      startedAt = Date.now();
      known = entries;
      const kept = await keepTexts(workspace, entries, startedAt + CHANGE_BUDGET_MS);
      texts = kept.texts;
      return { warnings: kept.warnings };
    },
    async stop(candidates) {
      const rest = breather();
      const deadline = Date.now() + CHANGE_BUDGET_MS;
      const round: Round = { room: CHANGE_MAX_ROUND_BYTES, warnings: new Set() };
      const files: ChangeEntry[] = [];
      for (const candidate of candidates) {
        if (Date.now() > deadline) {
          round.warnings.add('轮末改动快照超时，已放弃剩余文件');
          break;
        }
        await rest();
        const change = changeOf(candidate, round);
        if (change) files.push(change);
      }
      return { files, warnings: [...round.warnings], ms: Date.now() - startedAt };
    },
  };
}

/** What the changes of one turn share. */
interface Round {
  /** Bytes of text that can still be stored. */
  room: number;
  warnings: Set<string>;
}

/** Null when only the file's time has changed. */
function compareTexts(
  named: Omit<ChangeEntry, 'status'>,
  before: string | null,
  after: string,
  round: Round,
): ChangeEntry | null {
  if (before === after) return null;
  const sizeAfter = Buffer.byteLength(after);
  const bytes = sizeAfter + Buffer.byteLength(before ?? '');
  if (bytes > round.room) {
    round.warnings.add('本轮改动正文总量达到上限，其余文件只给状态');
    return { ...named, status: 'too_large', sizeAfter };
  }
  round.room -= bytes;
  const status = named.sizeBefore === null ? 'added' : 'modified';
  return { ...named, status, ...countChanges(before ?? '', after), sizeAfter, before, after };
}

async function keepTexts(
  workspace: string,
  entries: WorkspaceSnapshot['entries'],
  deadline: number,
): Promise<{ texts: Map<string, string>; warnings: string[] }> {
  const rest = breather();
  const texts = new Map<string, string>();
  let bytes = 0;
  // What was worked on lately is the likeliest to change again.
  const newestFirst = [...entries].sort(([, a], [, b]) => b.mtimeMs - a.mtimeMs);
  for (const [relPath, { size }] of newestFirst) {
    if (Date.now() > deadline) return { texts, warnings: ['轮首改动快照超时，本轮只覆盖看到的部分'] };
    const kind = artifactKindOf(relPath);
    if (!kind || !CHANGE_TEXT_KINDS.has(kind) || size > CHANGE_MAX_FILE_BYTES) continue;
    if (texts.size >= CHANGE_MAX_FILES) break;
    if (bytes >= CHANGE_MAX_ROUND_BYTES) {
      return { texts, warnings: ['轮首改动快照正文总量超过本轮上限，其余文件只记大小'] };
    }
    await rest();
    const read = readText(workspace, relPath);
    if (!read.ok) continue;
    texts.set(relPath, read.text);
    bytes += size;
  }
  return { texts, warnings: [] };
}

function readText(workspace: string, relPath: string): { ok: true; text: string } | Rejection {
  const check = checkArtifactFile({ workspace, candidate: relPath, maxBytes: CHANGE_MAX_FILE_BYTES });
  if (!check.ok) return check;
  try {
    return { ok: true, text: fs.readFileSync(check.realPath, 'utf8') };
  } catch {
    return unreadable();
  }
}
