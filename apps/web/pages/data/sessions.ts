import type { ChatFolder, SessionList, SessionReplay } from '#contracts/sessions';
import type { Reply } from '#kit';
import { askGateway, path } from './gateway.ts';

/** The newest sessions and all folders. With a search: the sessions that have it in their title or id. */
export function loadSessions(limit: number, search = '', signal?: AbortSignal): Promise<Reply<SessionList>> {
  return askGateway(path`/sessions?limit=${limit}` + (search && path`&q=${search}`), { signal });
}

/** Everything that was said in a session. */
export function sessionHistory(id: string): Promise<Reply<SessionReplay>> {
  return askGateway(path`/sessions/${id}`, { timeoutMs: 30_000 }); // a long one is read from many files
}

export function renameSession(id: string, title: string): Promise<Reply<unknown>> {
  return askGateway(path`/sessions/${id}/rename`, { body: { title } });
}

export function deleteSession(id: string): Promise<Reply<unknown>> {
  return askGateway(path`/sessions/${id}`, { method: 'DELETE' });
}

/** Puts a session into a folder; the empty id is the root. */
export function moveSession(id: string, folderId: string): Promise<Reply<unknown>> {
  return askGateway(path`/sessions/${id}/folder`, { body: { folderId: folderId || null } });
}

export function createFolder(name: string): Promise<Reply<{ folder: ChatFolder }>> {
  return askGateway('/folders', { body: { name } });
}

export function renameFolder(id: string, name: string): Promise<Reply<unknown>> {
  return askGateway(path`/folders/${id}/rename`, { body: { name } });
}

/** The sessions in it go back to the root. */
export function dissolveFolder(id: string): Promise<Reply<unknown>> {
  return askGateway(path`/folders/${id}`, { method: 'DELETE' });
}
