import { numberOf, parseJson, textOf } from '#common';
import type { ArtifactRecord, AttachmentMeta, TraceStep } from '#contracts/chat';
import type { ChatFolder, MessageRow, SessionRow } from '#contracts/sessions';

/** The session id of a new session's first turn until the agent runtime gives the real one: this and the job's id. */
export const PENDING_PREFIX = '__pending__';
/** A message that has been running for longer when the gateway starts was cut off. */
export const REAP_OLDER_MS = 30 * 60_000;
export const INTERRUPTED_TEXT = '上一次运行被中断';

/** The longest texts that are stored. Titles are counted in UTF-16 units, names of folders in characters. */
export const TITLE_MAX = 200;
export const GIVEN_TITLE_MAX = 60;
export const FOLDER_NAME_MAX = 20;

export interface ChatStoreInfo {
  backend: StoreBackend['kind'];
  file: string;
  sessions: number;
  messages: number;
  /** End of the last import of session files; 0 when there was none. */
  importDoneAt: number;
  requestedBackend: StoreBackend['kind'];
  /** The database could not be opened, and a log takes its place. */
  degraded: boolean;
  reason: string;
}

export interface SessionInput {
  id: string;
  title?: string;
  appId?: string;
  mode?: string;
  cwd?: string;
  at?: number;
  source?: SessionRow['source'];
}

export interface MessageInput {
  sessionId: string;
  role: MessageRow['role'];
  text?: string;
  status?: MessageRow['status'];
  error?: string | null;
  model?: string | null;
  tokensIn?: number | null;
  tokensOut?: number | null;
  attachments?: AttachmentMeta[] | null;
  artifacts?: ArtifactRecord[] | null;
  trace?: TraceStep[] | null;
  at?: number;
}

/** What the end of a turn changes in its messages; a field that is not given stays as it is. */
export type MessagePatch = Partial<
  Pick<MessageInput, 'text' | 'status' | 'error' | 'tokensIn' | 'tokensOut' | 'artifacts' | 'trace'>
>;

export interface FolderInput {
  id: string;
  name: string;
  position?: number;
  at?: number;
}

export interface MessageQuery {
  limit?: number;
  /** The last messages of a long session in place of its first ones; still in the order of the session. */
  newest?: boolean;
  /** Only answers that left files. */
  withArtifacts?: boolean;
}

/**
 * What the two kinds of storage do alike. The store has checked and normalised every argument before it gets here,
 * and every operation runs to its end without waiting, so that none can come between two steps of another.
 */
export interface StoreBackend {
  kind: 'sqlite' | 'jsonl';
  file: string;
  count(): { sessions: number; messages: number };
  getMeta(key: string): string;
  setMeta(key: string, value: string): void;
  /** Gives the time at which the session was created. */
  upsertSession(session: Required<SessionInput>): number;
  appendMessage(message: Required<MessageInput>): { id: number; seq: number };
  finalizeMessage(id: number, patch: MessagePatch): { ok: boolean; changes: number };
  setMessageArtifacts(id: number, artifacts: ArtifactRecord[]): boolean;
  moveSession(from: string, to: string, now: number): number;
  moveMessages(ids: number[], to: string, now: number): number;
  /** The stand-in ids under which first turns of new sessions still have messages. */
  pendingSessions(): string[];
  listSessions(limit: number): SessionRow[];
  getSession(id: string): SessionRow | null;
  getMessages(sessionId: string, query: MessageQuery & { limit: number }): MessageRow[];
  getMessage(id: number): MessageRow | null;
  renameSession(id: string, title: string, now: number): void;
  deleteSession(id: string): { deleted: boolean; messages: number };
  listFolders(): ChatFolder[];
  createFolder(folder: Required<FolderInput>): void;
  renameFolder(id: string, name: string, now: number): boolean;
  deleteFolder(id: string): { deleted: boolean; detached: number };
  /** An empty folder id takes the session out of its folder. Gives the number of changes. */
  setSessionFolder(sessionId: string, folderId: string, now: number): number;
  /** Marks messages that still run and are older than `before` as failed, and gives their ids. */
  failRunning(before: number, now: number): number[];
  /** Several changes that belong together: all of them or none, as far as the storage can. */
  together<T>(changes: () => T): T;
  close(): void;
}

/** A moment given by a caller; anything that is none means now. */
export function timeOf(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.trunc(value) : Date.now();
}

export function countOf(value: unknown): number | null {
  const count = numberOf(value);
  return Number.isFinite(count) ? Math.trunc(count) : null;
}

/** Whatever was stored as a list: a list, its JSON text, or something that is none. */
export function listOf<T>(value: unknown): T[] {
  const list = typeof value === 'string' ? parseJson(value) : value;
  return Array.isArray(list) ? list : [];
}

export function statusOf(value: unknown): MessageRow['status'] {
  return (textOf(value) || 'ok') as MessageRow['status'];
}
