import { isBuiltin } from 'node:module';
import path from 'node:path';
import { describeError, Refusal } from '#common';
import type { MessageRow } from '#contracts/sessions';
import * as variables from '../variables.ts';
import { ChatStore } from './chat-store.ts';
import { chatDbPath } from './paths.ts';
import type { StoreBackend } from './records.ts';

export { ChatStore } from './chat-store.ts';
export { chatDbPath, chatJsonlPath, chatStorePaths, closeChatFolders } from './paths.ts';
export type { ChatStoreInfo, FolderInput, MessageInput, MessagePatch, MessageQuery, SessionInput } from './records.ts';
export { FOLDER_NAME_MAX, INTERRUPTED_TEXT, PENDING_PREFIX, REAP_OLDER_MS } from './records.ts';

export interface OpenOptions {
  /** The database; by default the user's own. */
  file?: string;
  backend?: StoreBackend['kind'];
}

const FAILURE_MEMORY_MS = 60_000;

const stores = new Map<string, Promise<ChatStore>>();
/** A store that cannot be opened is not tried again on every request. */
let lastFailure: { at: number; message: string } | null = null;

/** The open store; the same one for every caller of this process. Fails when it cannot be opened. */
export async function openChatStore(options: OpenOptions = {}): Promise<ChatStore> {
  const file = path.resolve(options.file || chatDbPath());
  const backend = backendOf(options.backend);
  const key = `${backend}:${file}`;
  const known = stores.get(key);
  if (known) return known;
  if (lastFailure && Date.now() - lastFailure.at < FAILURE_MEMORY_MS) throw new Error(lastFailure.message);
  const opening = new ChatStore(backend, file).ensure();
  stores.set(key, opening);
  try {
    return await opening;
  } catch (error) {
    stores.delete(key);
    lastFailure = { at: Date.now(), message: describeError(error) };
    throw error;
  }
}

/** The open store, or null after a warning that names the place: the history is never a reason for others to fail. */
export async function tryChatStore(where = ''): Promise<ChatStore | null> {
  try {
    return await openChatStore();
  } catch (error) {
    console.warn(`[davudov] 会话库不可用${where ? `（${where}）` : ''}：${describeError(error)}`);
    return null;
  }
}

/** The open store, for requests that are about nothing else. */
export async function requireChatStore(where: string): Promise<ChatStore> {
  const store = await tryChatStore(where);
  if (store) return store;
  throw new Refusal('store_unavailable', '会话库暂不可用，稍后再试');
}

/** The newest messages of a session; none for a session that nobody knows. */
export async function sessionMessages(store: ChatStore, sessionId: string, limit?: number): Promise<MessageRow[]> {
  return store.getMessages(sessionId, { limit, newest: true }).catch(() => {
    throw new Refusal('store_unavailable', '会话库读取失败，稍后再试');
  });
}

/** The same of a session that must be there. */
export async function knownSessionMessages(store: ChatStore, sessionId: string, limit?: number): Promise<MessageRow[]> {
  const messages = await sessionMessages(store, sessionId, limit);
  if (messages.length || (await store.getSession(sessionId).catch(() => null))) return messages;
  throw unknownSession();
}

export function unknownSession(): Refusal {
  return new Refusal('session_not_found', '这个会话不存在（可能已被删除）');
}

/** What `use` gives of the open store; null when there is none or `use` fails, after a warning that says so. */
export async function withChatStore<T>(
  where: string,
  failure: string,
  use: (store: ChatStore) => Promise<T>,
): Promise<T | null> {
  const store = await tryChatStore(where);
  try {
    return store && (await use(store));
  } catch (error) {
    console.warn(`[davudov] ${failure}：${describeError(error)}`);
    return null;
  }
}

/** Closes every store of this process and forgets earlier failures. */
export async function closeChatStore(): Promise<void> {
  const open = [...stores.values()];
  stores.clear();
  lastFailure = null;
  await Promise.all(open.map(async (store) => (await store.catch(() => null))?.close()));
}

/** Whether chats can go into a database here. Opens nothing. */
export function sqliteAvailable(): boolean {
  return backendOf() === 'sqlite' && isBuiltin('node:sqlite');
}

function backendOf(named = variables.chatBackend()): StoreBackend['kind'] {
  return named?.trim().toLowerCase() === 'jsonl' ? 'jsonl' : 'sqlite';
}
