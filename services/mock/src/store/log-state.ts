/*
 * Rebuilds the chat history from log records, applied one at a time in the order of the log. The
 * record's op picks a handler, which changes the one shared LogState in place and normalises raw
 * field values as it reads them. A message is a single object reachable both through its session
 * and by its id, so an edit shows in both places, while adding or deleting one has to touch both
 * maps.
 */
import { cutPoints, cutUnits, textOf } from '#common';
import type { ChatFolder, MessageRow, SessionRow } from '#contracts/sessions';
import {
  countOf,
  FOLDER_NAME_MAX,
  GIVEN_TITLE_MAX,
  INTERRUPTED_TEXT,
  listOf,
  PENDING_PREFIX,
  statusOf,
  TITLE_MAX,
  timeOf,
} from './records.ts';

/** One line of the log: what was done, and with what. */
export type ChatLogRecord = { op: string; [field: string]: unknown };

type SessionRecord = Pick<SessionRow, 'id' | 'title' | 'appId' | 'mode' | 'cwd' | 'createdAt' | 'updatedAt' | 'source'>;

export interface LogState {
  sessions: Map<string, SessionRecord>;
  /** By session, in the order of their positions. */
  messages: Map<string, MessageRow[]>;
  byId: Map<number, MessageRow>;
  meta: Map<string, string>;
  folders: Map<string, Required<Omit<ChatFolder, 'count'>> & { createdAt: number }>;
  /** Session id to folder id. */
  memberships: Map<string, string>;
  /** Never falls, so that no message id comes twice. */
  nextId: number;
}

export function emptyState(): LogState {
  return {
    sessions: new Map(),
    messages: new Map(),
    byId: new Map(),
    meta: new Map(),
    folders: new Map(),
    memberships: new Map(),
    nextId: 1,
  };
}

/** Carries out one record. What names nothing that exists, or is of an unknown kind, changes nothing. */
export function applyRecord(state: LogState, record: ChatLogRecord): void {
  // Own keys only: an op such as "toString" would otherwise find a function that plain objects
  // inherit.
  if (Object.hasOwn(OPERATIONS, record.op)) OPERATIONS[record.op]!(state, record);
}

/**
 * Relies on the list being sorted. The 0 for a session without messages lets the first one get
 * position 1.
 */
export function lastSeq(state: LogState, sessionId: string): number {
  return state.messages.get(sessionId)?.at(-1)?.seq ?? 0;
}

export function isListed(state: LogState, sessionId: string): boolean {
  return state.sessions.has(sessionId) && !sessionId.startsWith(PENDING_PREFIX);
}

/**
 * The name of an op is part of the log format: if a key changed, lines already written under the
 * old name would be skipped silently.
 */
const OPERATIONS: Record<string, (state: LogState, record: ChatLogRecord) => void> = {
  session(state, record) {
    const at = timeOf(record.at);
    mergeSession(state, { ...sessionOf(record), title: cutUnits(textOf(record.title), TITLE_MAX) }, at, at);
  },
  msg(state, record) {
    const id = Number(record.id) > 0 ? Number(record.id) : state.nextId;
    const { text, status, error, tokensIn, tokensOut, artifacts, trace } = contentOf(record);
    const message: MessageRow = {
      id,
      sessionId: textOf(record.sessionId),
      seq: countOf(record.seq) ?? 0,
      role: record.role as MessageRow['role'],
      text,
      status,
      error,
      model: String(record.model ?? ''),
      tokensIn,
      tokensOut,
      attachments: listOf(record.attachments),
      artifacts,
      trace,
      at: timeOf(record.at),
    };
    addMessages(state, message.sessionId, [message]);
    state.byId.set(id, message);
    // An id of 12 raises a nextId of 5 to 13, while an id below nextId leaves it alone.
    state.nextId = Math.max(state.nextId, id + 1);
  },
  finalize(state, record) {
    const message = state.byId.get(Number(record.id));
    if (!message) return;
    // contentOf fills absent fields with defaults, so only those that the record names may pass. A
    // record with just an id and a status would otherwise empty the text.
    const given = Object.entries(contentOf(record)).filter(([field]) => field in record);
    Object.assign(message, Object.fromEntries(given));
  },
  set_artifacts(state, record) {
    const message = state.byId.get(Number(record.id));
    if (message) message.artifacts = listOf(record.artifacts);
  },
  move(state, record) {
    const [from, to, now] = [textOf(record.from), textOf(record.to), timeOf(record.at)];
    if (!from || !to || from === to) return;
    const moved = state.messages.get(from) ?? [];
    state.messages.delete(from);
    // A new target counts as created with its oldest message: messages at 300 and 400, moved at
    // 900, give createdAt 300 and updatedAt 900.
    const earliest = moved.reduce((at, message) => Math.min(at, message.at), now);
    addMessages(state, to, renumbered(state, moved, to));
    // A source that has messages but no session record starts from blank fields. For a target that
    // exists already, the merge only fills its empty texts and leaves its source alone.
    const old = state.sessions.get(from) ?? sessionOf({});
    mergeSession(state, { ...old, id: to, source: 'local' }, earliest, now);
    state.sessions.delete(from);
  },
  move_messages(state, record) {
    const to = textOf(record.to);
    const moved = listOf<number>(record.ids).flatMap((id) => state.byId.get(id) ?? []);
    // The messages leave their old lists before they are renumbered, or they would stand in two
    // sessions at once. One that is already in the target moves to its end.
    for (const { id, sessionId } of moved) {
      const rest = state.messages.get(sessionId)?.filter((message) => message.id !== id);
      state.messages.set(sessionId, rest ?? []);
    }
    addMessages(state, to, renumbered(state, moved, to));
  },
  rename(state, record) {
    const [id, at] = [textOf(record.id), timeOf(record.at)];
    if (!id) return;
    // Renaming an unknown id creates its session. Unlike in a merge, the new title replaces the
    // old one.
    const old = state.sessions.get(id) ?? { ...sessionOf({}), id, createdAt: at };
    state.sessions.set(id, { ...old, title: cutUnits(textOf(record.title), GIVEN_TITLE_MAX), updatedAt: at });
  },
  delete(state, record) {
    const id = textOf(record.id);
    // This has to run while the list is still there, since it supplies the ids to remove.
    for (const message of state.messages.get(id) ?? []) state.byId.delete(message.id);
    state.messages.delete(id);
    state.sessions.delete(id);
    state.memberships.delete(id);
  },
  folder(state, record) {
    const id = textOf(record.id);
    if (!id) return;
    // A repeated record for the same folder keeps its creation time, and an empty name falls back
    // to the old one.
    const old = state.folders.get(id);
    state.folders.set(id, {
      id,
      name: cutPoints(textOf(record.name), FOLDER_NAME_MAX) || old?.name || '未命名',
      position: countOf(record.position) ?? old?.position ?? 0,
      createdAt: old?.createdAt ?? timeOf(record.at),
    });
  },
  folder_rename(state, record) {
    const folder = state.folders.get(textOf(record.id));
    if (folder) folder.name = cutPoints(textOf(record.name), FOLDER_NAME_MAX) || folder.name;
  },
  folder_delete(state, record) {
    const id = textOf(record.id);
    state.folders.delete(id);
    for (const [sessionId, folderId] of state.memberships) if (folderId === id) state.memberships.delete(sessionId);
  },
  session_folder(state, record) {
    const [sessionId, folderId] = [textOf(record.sessionId), textOf(record.folderId)];
    if (!sessionId) return;
    if (folderId) state.memberships.set(sessionId, folderId);
    else state.memberships.delete(sessionId);
  },
  reap(state, record) {
    for (const id of listOf<number>(record.ids)) {
      const message = state.byId.get(id);
      // A message that is gone or no longer running keeps its outcome.
      if (message?.status !== 'running') continue;
      message.status = 'failed';
      message.error = textOf(record.error) || INTERRUPTED_TEXT;
    }
  },
  meta(state, record) {
    state.meta.set(String(record.k ?? ''), String(record.v ?? ''));
  },
};

/** The fields of a message that the end of its turn may change. */
function contentOf(record: Record<string, unknown>) {
  return {
    text: String(record.text ?? ''),
    status: statusOf(record.status),
    error: String(record.error ?? ''),
    tokensIn: countOf(record.tokensIn),
    tokensOut: countOf(record.tokensOut),
    artifacts: listOf<MessageRow['artifacts'][number]>(record.artifacts),
    trace: listOf<MessageRow['trace'][number]>(record.trace),
  };
}

/**
 * The zero times are placeholders; mergeSession and the rename handler put real ones in before
 * anything is stored.
 */
function sessionOf(record: Record<string, unknown>): SessionRecord {
  return {
    id: textOf(record.id),
    title: textOf(record.title),
    appId: textOf(record.appId),
    mode: textOf(record.mode),
    cwd: textOf(record.cwd),
    createdAt: 0,
    updatedAt: 0,
    source: record.source === 'dsh' ? 'dsh' : 'local',
  };
}

/** The earliest and the latest time win, and a text that is there is never replaced. */
function mergeSession(state: LogState, given: SessionRecord, createdAt: number, updatedAt: number): void {
  if (!given.id) return;
  const old = state.sessions.get(given.id);
  if (!old) {
    state.sessions.set(given.id, { ...given, createdAt, updatedAt });
    return;
  }
  // Stored times of 100 and 200 merged with 50 and 150 become 50 and 200.
  old.createdAt = Math.min(old.createdAt, createdAt);
  old.updatedAt = Math.max(old.updatedAt, updatedAt);
  for (const field of ['title', 'appId', 'mode', 'cwd'] as const) old[field] ||= given[field];
}

function addMessages(state: LogState, sessionId: string, added: MessageRow[]): void {
  const list = state.messages.get(sessionId) ?? [];
  // This has to be worked out before the push, since lastSeq reads the same list. Comparing the
  // first new message is enough only while `added` is itself ascending.
  const inOrder = added.length === 0 || lastSeq(state, sessionId) < added[0]!.seq;
  list.push(...added);
  if (!inOrder) list.sort((a, b) => a.seq - b.seq);
  state.messages.set(sessionId, list);
}

/**
 * Changes the messages in place, so byId sees the new values too. After a last position of 4,
 * three messages get 5, 6 and 7 in the order given, whatever their old numbers were.
 */
function renumbered(state: LogState, messages: MessageRow[], sessionId: string): MessageRow[] {
  const last = lastSeq(state, sessionId);
  return messages.map((message, i) => Object.assign(message, { sessionId, seq: last + 1 + i }));
}
