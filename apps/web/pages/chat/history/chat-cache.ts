import type { ArtifactRecord } from '#contracts/chat';
import { store } from '#kit';
import { sessionKey } from '../chat-state.ts';
import type { SendPayload } from '../records.ts';

/**
 * One message as the page said or heard it. The cache keeps what the gateway may never have stored, so that a question
 * whose turn could not even start is still there when the user comes back.
 */
export interface ChatCacheEntry {
  role: 'user' | 'bot';
  text: string;
  meta: string;
  /** The answer is no more than why its turn failed. */
  failed?: boolean;
  arts?: CachedArtifact[];
  /** Milliseconds since 1970. */
  at?: number;
  /** The question has not reached the gateway yet: it may have been away. */
  unheard?: Pick<SendPayload, 'plan'>;
}

export type CachedArtifact = Pick<ArtifactRecord, 'id' | 'name' | 'relPath' | 'kind' | 'size' | 'source'>;

const CACHE_MAX = 200;
const PREFIX = 'davudov.chat.cache.';

export function cacheKeyFor(id?: string): string {
  return PREFIX + sessionKey(id);
}

export function readCache(id?: string): ChatCacheEntry[] {
  const entries = store.getJson<ChatCacheEntry[]>(cacheKeyFor(id));
  return Array.isArray(entries) ? entries.filter((entry) => entry && typeof entry === 'object') : [];
}

export function writeCache(id: string | undefined, entries: ChatCacheEntry[]): void {
  const key = cacheKeyFor(id);
  const newest = entries.slice(-CACHE_MAX);
  if (store.setJson(key, newest)) return;
  // The browser's storage is full, mostly of other sessions, which the gateway holds as well.
  for (const other of store.keys(`${PREFIX}session-`)) if (other !== key) store.remove(other);
  store.setJson(key, newest);
}

export function remember(
  role: ChatCacheEntry['role'],
  text: string,
  meta = '',
  artifacts: CachedArtifact[] = [],
  more: Pick<ChatCacheEntry, 'failed' | 'unheard'> = {},
): void {
  if (!text && artifacts.length === 0) return;
  const arts = artifacts.map(({ id, name, relPath, kind, size, source }) => ({
    id,
    name,
    relPath,
    kind,
    size,
    source,
  }));
  writeCache(undefined, [
    ...readCache(),
    { role, text, meta, failed: false, ...more, at: Date.now(), ...(arts.length ? { arts } : {}) },
  ]);
}

/** The newest question has reached the gateway. */
export function noteHeard(): void {
  const entries = readCache();
  const question = entries.findLast(({ role }) => role === 'user');
  if (!question?.unheard) return;
  delete question.unheard;
  writeCache(undefined, entries);
}

/** The files of a session are forgotten: they must not come back from here. */
export function dropCachedArts(id: string): void {
  const entries = readCache(id);
  if (!entries.some(({ arts }) => arts)) return;
  writeCache(
    id,
    entries.map(({ arts, ...entry }) => entry),
  );
}

/** Puts what was said in a session before it had its name behind what is already kept under that name. */
export function migrateCache(from: string, to: string): void {
  const entries = readCache(from);
  if (!to || to === from || entries.length === 0) return;
  writeCache(to, [...readCache(to), ...entries]);
  store.remove(cacheKeyFor(from));
}
