import { isBuiltin } from 'node:module';
import path from 'node:path';
import { cutPoints, describeError, installPath } from '#common';
import { type BackendName, TITLE_MAX } from './history/records.ts';
import { type HistoryPaths, HistoryStore, pathsIn } from './history/store.ts';

export { JsonlHistory } from './history/jsonl.ts';
export { isValidSessionId, MESSAGES_MAX, newSessionId, TITLE_MAX } from './history/records.ts';
export { HistoryStore } from './history/store.ts';

const stores = new Map<string, Promise<HistoryStore>>();

/** The open store; the same one for every caller of this process. One that can't be opened is tried anew next time. */
export function openHistoryStore(options: { dir?: string; backend?: string } = {}): Promise<HistoryStore> {
  const dir = options.dir ? path.resolve(options.dir) : webDataDir();
  const backend = backendOf(options.backend);
  const key = `${backend}:${dir}`;
  const known = stores.get(key);
  if (known) return known;
  const store = new HistoryStore(backend, dir);
  const opening = store.ensure().then(() => store);
  stores.set(key, opening);
  opening.catch(() => stores.delete(key));
  return opening;
}

/** The same, or null after a warning that names the caller. */
export async function tryHistoryStore(where = ''): Promise<HistoryStore | null> {
  try {
    return await openHistoryStore();
  } catch (error) {
    console.warn(`[davudov-web] 历史库不可用${where && `（${where}）`}：${describeError(error)}`);
    return null;
  }
}

/** Closes every store of this process. */
export async function closeHistoryStore(): Promise<void> {
  const open = [...stores.values()];
  stores.clear();
  await Promise.all(open.map(async (store) => (await store.catch(() => null))?.close()));
}

/** Whether conversations can go into a database here. Opens nothing. */
export function sqliteAvailable(): boolean {
  return backendOf() === 'sqlite' && isBuiltin('node:sqlite');
}

/** The folder that holds the conversations. */
export function webDataDir(): string {
  const named = process.env.WEB_DATA_DIR?.trim();
  return named ? path.resolve(named) : installPath('var', 'web-chat');
}

export function webChatPaths(): HistoryPaths {
  return pathsIn(webDataDir());
}

/** What a conversation is called after its first question. */
export function titleFromText(text: string): string {
  return cutPoints(text.replace(/\s+/g, ' ').trim(), TITLE_MAX, '…');
}

function backendOf(named = process.env.WEB_CHAT_STORE_BACKEND): BackendName {
  return named?.trim().toLowerCase() === 'jsonl' ? 'jsonl' : 'sqlite';
}
