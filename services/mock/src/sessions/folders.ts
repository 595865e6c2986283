/*
 * Creates, renames and deletes chat folders and files sessions into them. Each operation goes
 * through openFolders, which hands out the store together with the current folders or throws a
 * Refusal. Names and session ids are checked before that, and the write comes last.
 */
import { describeError, newId, Refusal, textOf } from '#common';
import type { ChatFolder } from '#contracts/sessions';
import { type ChatStore, FOLDER_NAME_MAX, tryChatStore } from '../store/index.ts';

export async function createFolder(given: unknown): Promise<{ folder: ChatFolder }> {
  const name = normFolderName(given);
  const { store, folders } = await openFolders('/folders POST');
  refuseTaken(name, folders);
  // New folders go to the end: positions 1, 2 and 5 give 6. The 0 puts the very first folder at 1,
  // as Math.max of nothing is -Infinity.
  const position = Math.max(0, ...folders.map((folder) => folder.position)) + 1;
  const folder = await store.createFolder({ id: newFolderId(), name, position });
  return { folder: { ...folder, count: 0 } };
}

export async function renameFolder(id: string, given: unknown): Promise<{ folder: { id: string; name: string } }> {
  const name = normFolderName(given);
  const { store, folders } = await openFolders('/folders/:id/rename', id);
  // The folder itself is left out of the comparison, or a change from "ops" to "Ops" would be
  // refused as a duplicate of its own name.
  refuseTaken(
    name,
    folders.filter((folder) => folder.id !== id),
  );
  const renamed = await store.renameFolder(id, name);
  // The folder was there when the list was read but can be gone by the time of the write.
  if (!renamed.ok) throw folderGone();
  return { folder: { id, name } };
}

/** Dissolves a folder; its sessions return to the root. */
export async function deleteFolder(id: string): Promise<{ deleted: string; detached: number }> {
  const { store } = await openFolders('/folders/:id DELETE', id);
  const { detached } = await store.deleteFolder(id);
  return { deleted: id, detached };
}

/** Files a session into a folder, or with an empty folder id back to the root. */
export async function fileSession(
  sessionId: string,
  folderId: string,
): Promise<{ sessionId: string; folderId: string }> {
  if (!/^[\w-]{4,80}$/.test(sessionId)) throw new Refusal('bad_session_id', '会话 id 不合法');
  const { store } = await openFolders('/sessions/:id/folder', folderId);
  const filed = await store.setSessionFolder(sessionId, folderId);
  return { sessionId, folderId: filed.folderId };
}

/** The folders as they stand, among them the one that is named, if any. */
async function openFolders(where: string, named = ''): Promise<{ store: ChatStore; folders: ChatFolder[] }> {
  const store = await tryChatStore(where);
  if (!store) throw new Refusal('chat_store_unavailable', '本地会话库不可用，文件夹暂时不能改', { code: 503 });
  const folders = await store.listFolders().catch((error) => {
    console.warn(`[davudov] 读取文件夹失败：${describeError(error)}`);
    throw new Refusal('folder_read_failed', '读取文件夹失败，稍后再试');
  });
  // An empty id names no folder and skips this check, which is how a session gets back to the
  // root.
  if (named && !folders.some((folder) => folder.id === named)) throw folderGone();
  return { store, folders };
}

function folderGone(): Refusal {
  return new Refusal('folder_not_found', '这个文件夹已经不存在了');
}

function newFolderId(): string {
  return newId('f-');
}

function normFolderName(given: unknown): string {
  const name = textOf(given).replace(/\s+/g, ' ');
  if (!name) throw new Refusal('name_required', '文件夹名称不能为空');
  // Spreading counts code points, not UTF-16 units, so an emoji such as 😀 takes one place instead
  // of two.
  if ([...name].length <= FOLDER_NAME_MAX) return name;
  throw new Refusal('name_too_long', `文件夹名称最多 ${FOLDER_NAME_MAX} 个字`);
}

function refuseTaken(name: string, folders: ChatFolder[]): void {
  if (!folders.some((folder) => sameFolderName(folder.name, name))) return;
  throw new Refusal('name_exists', `已经有叫「${name}」的文件夹了`);
}

function sameFolderName(a: string, b: string): boolean {
  return a.trim().toLowerCase() === b.trim().toLowerCase();
}
