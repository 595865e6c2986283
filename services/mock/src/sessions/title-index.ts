import fs from 'node:fs';
import { appendLine, cutUnits, parseRecord } from '#common';
import * as variables from '../variables.ts';

/**
 * The index of session titles: a log that knows what neither the database nor the agent runtime's files tell, namely
 * names that the user gave, deletions, and sessions whose first turn has only just begun.
 */
interface TitleIndex {
  /** By session id, in the order in which the sessions first appeared. */
  entries: Map<string, SessionIndexEntry>;
  /** A deleted session stays deleted, whatever is written about it later. */
  deleted: Set<string>;
}

/** What the lines of one session say together. */
export interface SessionIndexEntry {
  sessionId: string;
  title?: string;
  appId?: string;
  /** 0 while the first turn runs; absent when the session was only renamed. */
  turns?: number;
  mode?: string;
  plugins?: string[];
  renamed?: true;
  updatedAt: number;
}

export const SESSION_TITLE_MAX = 60;

/** Whether the agent runtime gave this id. */
export function isAgentSessionId(sessionId: string): boolean {
  return /^session-[0-9a-f-]{8,}$/i.test(sessionId);
}

export interface TurnNote {
  sessionId: string;
  title?: string;
  appId?: string;
  /** 0 when the turn begins, 1 when it has ended. */
  turns?: number;
  mode?: string;
  /** The tool plugins that the request named. */
  plugins?: string[] | null;
}

/** Notes a turn, so that the list shows its session. The first title stays. */
export function recordSession({ sessionId, title, appId, turns, mode, plugins }: TurnNote): void {
  if (!isAgentSessionId(sessionId)) return;
  const known = readIndex().get(sessionId);
  const first = known?.renamed ? '' : known?.title;
  write({
    sessionId,
    title: first || cutUnits(title ?? '', SESSION_TITLE_MAX),
    appId: appId ?? '',
    turns: turns ?? 1,
    mode: mode || undefined,
    plugins: plugins ?? undefined,
  });
}

export function recordRename(sessionId: string, title: string): void {
  write({ sessionId, title, renamed: true });
}

export function recordDeletion(sessionId: string): void {
  write({ sessionId, deleted: true });
}

/** Gateways with a chat database each over one install want an index each: every list shows what its index names. */
const indexFile = variables.sessionIndexFile;

function write(entry: Omit<SessionIndexEntry, 'updatedAt'> & { deleted?: true }): void {
  appendLine(indexFile(), { ...entry, updatedAt: Date.now() });
}

const LF = 10;

interface Reading extends TitleIndex {
  /** The file that was read, and how much of it. */
  source: string;
  size: number;
}

let reading: Reading | null = null;

/** What the index says of each session that has not been deleted. */
export function readIndex(): TitleIndex['entries'] {
  return titleIndex().entries;
}

export function readDeletedIds(): TitleIndex['deleted'] {
  return titleIndex().deleted;
}

/** The index as it stands now. It only ever grows, so that only what is new is read. */
function titleIndex(): TitleIndex {
  const file = indexFile();
  const stat = fs.statSync(file, { throwIfNoEntry: false });
  const source = `${file}:${stat?.ino}`;
  const size = stat?.size ?? 0;
  if (reading?.source !== source || reading.size > size) {
    reading = { source, size: 0, entries: new Map(), deleted: new Set() };
  }
  if (size > reading.size) readOn(reading, file, size);
  return reading;
}

function readOn(index: Reading, file: string, size: number): void {
  const bytes = Buffer.alloc(size - index.size);
  const handle = fs.openSync(file, 'r');
  try {
    fs.readSync(handle, bytes, 0, bytes.length, index.size);
  } finally {
    fs.closeSync(handle);
  }
  for (const line of bytes.toString('utf8').split('\n')) merge(index, line);
  // A line without its end may still be in the making: it is read again.
  index.size += bytes.lastIndexOf(LF) + 1;
}

function merge({ entries, deleted }: TitleIndex, line: string): void {
  const entry = parseRecord<SessionIndexEntry & { deleted?: unknown }>(line);
  if (!entry?.sessionId || typeof entry.sessionId !== 'string') return;
  const { sessionId } = entry;
  if (entry.deleted === true) {
    deleted.add(sessionId);
    entries.delete(sessionId);
    return;
  }
  const known = entries.get(sessionId);
  const keepsTitle = !entry.renamed && (known?.renamed || !entry.title);
  const title = keepsTitle ? known?.title : entry.title;
  entries.set(sessionId, { ...known, ...entry, title, renamed: known?.renamed || entry.renamed });
}
