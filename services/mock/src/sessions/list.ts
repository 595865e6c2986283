/*
 * Builds the rows of the session list out of four sources. The database is read first, because
 * findChats needs its ids to judge the session files; mergeRows then joins both with the title
 * index. Deleted sessions drop out before newest searches, sorts and cuts, and the running jobs
 * are laid over the result last. A database that cannot be read leaves its part empty, and the
 * list goes on with the others.
 */
import path from 'node:path';
import { countWithin, describeError } from '#common';
import type { RunningState } from '#contracts/chat';
import type { ChatFolder, SessionList, SessionListRow, SessionRow } from '#contracts/sessions';
import { runningBySession } from '../chat-jobs.ts';
import { importMark } from '../store/import.ts';
import { type ChatStore, tryChatStore } from '../store/index.ts';
import { type EngineSessionRow, scanDshSessions } from './agent-sessions.ts';
import { UNTITLED } from './agent-summary.ts';
import { isAgentSessionId, readDeletedIds, readIndex, type SessionIndexEntry } from './title-index.ts';
import { readWorkspace } from './workspace.ts';

const USUAL_LIMIT = 30;
const MAX_LIMIT = 500;
/** A short list still merges and searches over this many sessions of each source. */
const MIN_READ = 60;
/** A session whose first turn never ended stays listed this long. */
const RECENT_MS = 15 * 60_000;

/** A row before it is known whether the session runs and where it is filed. */
type Row = Omit<SessionListRow, 'running' | 'folderId'>;

/**
 * The session column of the pages. No source knows every session: the database knows what happened in it, the agent
 * runtime's files know sessions of before, the title index knows names and deletions, the jobs know what runs.
 */
export async function listSessions(query: { limit?: string; q?: string }): Promise<SessionList> {
  const limit = countWithin(query.limit, USUAL_LIMIT, MAX_LIMIT);
  const wide = Math.max(limit, MIN_READ);
  const store = await tryChatStore('/sessions');
  const stored = await readStored(store, wide);
  const found = await findChats(store, stored, wide);
  const folders = await readFolders(store);

  const deleted = readDeletedIds();
  // Deleted rows go before the cut; after it they would have used up places and left the list
  // short.
  const all = mergeRows(found, stored, readIndex()).filter((row) => !deleted.has(row.id));
  const rows = newest(all, query.q?.trim().toLowerCase() ?? '', limit);
  const running = runningBySession();
  const listed = withRunning(rows, running, deleted, limit);
  const folderOf = new Map(stored.map((session) => [session.id, session.folderId]));
  const known = new Set(folders.map((folder) => folder.id));
  const sessions = listed.map((row): SessionListRow => {
    // A folder id that is not among the folders read becomes empty, so a session of a vanished
    // folder shows at the root. The same happens to every session when the folders cannot be read.
    const folderId = folderOf.get(row.id) ?? '';
    return { ...row, running: running.get(row.id) ?? null, folderId: known.has(folderId) ? folderId : '' };
  });
  return { count: sessions.length, workspace: readWorkspace(), hasRunning: running.size > 0, folders, sessions };
}

/** A sub-agent's session belongs to the turn that dispatched it, and one that a killed turn left empty is no chat. */
async function findChats(store: ChatStore | null, stored: SessionRow[], limit: number): Promise<EngineSessionRow[]> {
  const inStore = new Set(stored.map(({ id }) => id));
  const chats: EngineSessionRow[] = [];
  for (const session of await scanDshSessions(limit)) {
    const isSilent = !session.userCount && !session.assistantCount && !inStore.has(session.id);
    // The mark is kept under the folder's name. Without a store, or when the read fails, nothing
    // speaks against the session and it stays in the list.
    const passedOver = isSilent && (await store?.getMeta(importMark(path.basename(session.dir))).catch(() => ''));
    if (!session.parentSession && !passedOver) chats.push(session);
  }
  return chats;
}

async function readStored(store: ChatStore | null, limit: number): Promise<SessionRow[]> {
  try {
    return (await store?.listSessions({ limit })) ?? [];
  } catch (error) {
    console.warn(`[davudov] 读取会话库失败（列表回退到 DSH 扫描）：${describeError(error)}`);
    return [];
  }
}

async function readFolders(store: ChatStore | null): Promise<ChatFolder[]> {
  try {
    return (await store?.listFolders()) ?? [];
  } catch (error) {
    console.warn(`[davudov] 读取文件夹失败（列表按无文件夹渲染）：${describeError(error)}`);
    return [];
  }
}

/**
 * A session known to several sources becomes one row: its file comes first and takes in the
 * database and index entries, then the database row, then a bare index entry.
 */
function mergeRows(found: EngineSessionRow[], stored: SessionRow[], entries: Map<string, SessionIndexEntry>): Row[] {
  const inStore = new Map(stored.map((session) => [session.id, session]));
  const onDisk = new Set(found.map((session) => session.id));
  const disk = found.map((session) => diskRow(session, entries.get(session.id), inStore.get(session.id)));
  const databaseOnly = stored
    .filter((session) => !onDisk.has(session.id))
    .map((session) => dbSessionRow(session, entries.get(session.id)));
  const recent = Date.now() - RECENT_MS;
  // An entry with turns stays however old it is; one with 0, or without the field, goes 15 minutes
  // after its last update. So 2 turns from last year are kept, and 0 turns from 20 minutes ago are
  // not.
  const indexOnly = [...entries.values()]
    .filter(({ sessionId, turns = 0, updatedAt }) => {
      const unknown = !onDisk.has(sessionId) && !inStore.has(sessionId);
      return unknown && isAgentSessionId(sessionId) && (turns > 0 || updatedAt > recent);
    })
    .map(indexRow);
  return [...disk, ...databaseOnly, ...indexOnly];
}

function diskRow(session: EngineSessionRow, entry?: SessionIndexEntry, stored?: SessionRow): Row {
  const named = Boolean(entry?.renamed && entry.title);
  const untitled = !session.title || session.title === UNTITLED;
  // The index title counts when the user gave it or the file has none; otherwise the file's own
  // title stands. A stored title goes before both.
  const title = ((named || untitled) && entry?.title) || session.title;
  // An empty title or a zero time in the database falls back to the file's, but the counts come
  // from the stored row even when they are 0. plugins is undefined without an index entry and null
  // when the entry names none.
  return {
    ...session,
    title: stored?.title || title,
    createdAt: stored?.createdAt || session.createdAt,
    updatedAt: stored?.updatedAt || session.updatedAt,
    userCount: (stored ?? session).userCount,
    assistantCount: (stored ?? session).assistantCount,
    failedCount: stored?.failedCount || undefined,
    source: stored ? 'db' : 'dsh',
    mode: entry?.mode || 'standard',
    plugins: entry && (entry.plugins ?? null),
    renamed: named || undefined,
  };
}

/**
 * For sessions whose file was not among those scanned. Either time stands in for the other when
 * that is missing, and the stored mode goes before the one in the index.
 */
function dbSessionRow(session: SessionRow, entry?: SessionIndexEntry): Row {
  const { id, title, userCount, assistantCount, createdAt, updatedAt } = session;
  return {
    id,
    title,
    createdAt: createdAt || updatedAt,
    updatedAt: updatedAt || createdAt,
    userCount,
    assistantCount,
    toolCalls: 0,
    frames: 0,
    badFrames: 0,
    source: 'db',
    failedCount: session.failedCount || undefined,
    replayable: true,
    mode: session.mode || entry?.mode || 'standard',
    plugins: entry?.plugins ?? null,
  };
}

const NO_HISTORY = {
  userCount: 0,
  assistantCount: 0,
  toolCalls: 0,
  frames: 0,
  badFrames: 0,
  replayable: false,
} as const;

/**
 * The index entry has one time, which serves as start and last change. pending needs turns to be
 * exactly 0; an entry without the field is not pending.
 */
function indexRow(entry: SessionIndexEntry): Row {
  return {
    ...NO_HISTORY,
    id: entry.sessionId,
    title: entry.title || '（索引）',
    createdAt: entry.updatedAt,
    updatedAt: entry.updatedAt,
    source: 'index',
    pending: entry.turns === 0 || undefined,
    orphan: true,
    mode: entry.mode || 'standard',
    plugins: entry.plugins ?? null,
  };
}

function runningRow(id: string, state: RunningState): Row {
  return {
    ...NO_HISTORY,
    id,
    title: state.message || '（正在执行）',
    createdAt: state.startedAt,
    updatedAt: state.startedAt,
    toolCalls: state.steps,
    source: 'running',
    pending: true,
    orphan: true,
  };
}

function newest(rows: Row[], q: string, limit: number): Row[] {
  // Rows are ordered by when the session began, not by its last message, so an old chat does not
  // jump up when it is continued.
  const startOf = (row: Row) => row.createdAt || row.updatedAt;
  return rows
    .filter((row) => !q || row.title.toLowerCase().includes(q) || row.id.toLowerCase().includes(q))
    .sort((a, b) => startOf(b) - startOf(a))
    .slice(0, limit);
}

/** Whatever runs is shown, at the top when the list would not have shown it. */
function withRunning(rows: Row[], running: Map<string, RunningState>, deleted: Set<string>, limit: number): Row[] {
  const listed = new Set(rows.map((row) => row.id));
  const added = [...running]
    .filter(([id]) => !listed.has(id) && !deleted.has(id))
    .map(([id, state]) => runningRow(id, state))
    .sort((a, b) => b.createdAt - a.createdAt);
  // With a limit of 30, 30 rows and 2 added ones, the 2 stand on top and the last 2 rows fall off.
  return [...added, ...rows].slice(0, limit);
}
