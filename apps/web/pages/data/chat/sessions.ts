import type { ChatFolder, SessionArtifacts, SessionList, SessionReplay } from '#contracts/sessions';
import type { Reply } from '#kit';
import { askGateway, path } from '../gateway.ts';

/** The newest sessions and all folders. With a search: the sessions that have it in their title or id. */
export function loadSessions(limit: number, search = '', signal?: AbortSignal): Promise<Reply<SessionList>> {
  return askGateway(path`/sessions?limit=${limit}` + (search && path`&q=${search}`), { signal });
}

/** Everything that was said in a session. */
export function sessionHistory(id: string, signal?: AbortSignal): Promise<Reply<SessionReplay>> {
  return askGateway(path`/sessions/${id}`, { timeoutMs: 30_000, signal }); // a long one is read from many files
}

/** The same as a file for the user: the reply's body is its content. */
export function exportedSession(id: string): Promise<Reply<unknown>> {
  return askGateway(path`/sessions/${id}/export`, { timeoutMs: 30_000 });
}

/** Every file that the session's turns have produced, newest first. */
export function sessionArtifacts(id: string): Promise<Reply<SessionArtifacts>> {
  return askGateway(path`/sessions/${id}/artifacts`);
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
