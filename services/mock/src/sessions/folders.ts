import { describeError, newId, textOf } from '#common';
import type { ChatFolder } from '#contracts/sessions';
import { type ChatStore, FOLDER_NAME_MAX, tryChatStore } from '../store/index.ts';

export interface FolderRefusal {
  ok: false;
  reason:
    | 'name_required'
    | 'name_too_long'
    | 'name_exists'
    | 'bad_session_id'
    | 'folder_not_found'
    | 'folder_read_failed'
    | 'chat_store_unavailable';
  message: string;
}

export type FolderOutcome<T> = { ok: true; data: T } | FolderRefusal;

const refuse = (reason: FolderRefusal['reason'], message: string): FolderRefusal => ({ ok: false, reason, message });
const GONE = refuse('folder_not_found', '这个文件夹已经不存在了');

export async function createFolder(given: unknown): Promise<FolderOutcome<{ folder: ChatFolder }>> {
  const name = normFolderName(given);
  const refused = checkName(name);
  if (refused) return refused;
  return withFolders('/folders POST', async (store, folders) => {
    if (folders.some((folder) => sameFolderName(folder.name, name))) return nameExists(name);
    const position = Math.max(0, ...folders.map((folder) => folder.position)) + 1;
    const folder = await store.createFolder({ id: newId('f-'), name, position });
    return { ok: true, data: { folder: { ...folder, count: 0 } } };
  });
}

export async function renameFolder(
  id: string,
  given: unknown,
): Promise<FolderOutcome<{ folder: { id: string; name: string } }>> {
  const name = normFolderName(given);
  const refused = checkName(name);
  if (refused) return refused;
  return withFolders('/folders/:id/rename', async (store, folders) => {
    if (!folders.some((folder) => folder.id === id)) return GONE;
    if (folders.some((folder) => folder.id !== id && sameFolderName(folder.name, name))) return nameExists(name);
    const renamed = await store.renameFolder(id, name);
    return renamed.ok ? { ok: true, data: { folder: { id, name } } } : GONE;
  });
}

/** Dissolves a folder; its sessions return to the root. */
export async function deleteFolder(id: string): Promise<FolderOutcome<{ deleted: string; detached: number }>> {
  return withFolders('/folders/:id DELETE', async (store, folders) => {
    if (!folders.some((folder) => folder.id === id)) return GONE;
    const { detached } = await store.deleteFolder(id);
    return { ok: true, data: { deleted: id, detached } };
  });
}

/** Files a session into a folder, or with an empty folder id back to the root. */
export async function fileSession(
  sessionId: string,
  folderId: string,
): Promise<FolderOutcome<{ sessionId: string; folderId: string }>> {
  if (!/^[\w-]{4,80}$/.test(sessionId)) return refuse('bad_session_id', '会话 id 不合法');
  return withFolders('/sessions/:id/folder', async (store, folders) => {
    if (folderId && !folders.some((folder) => folder.id === folderId)) return GONE;
    const filed = await store.setSessionFolder(sessionId, folderId);
    return { ok: true, data: { sessionId, folderId: filed.folderId } };
  });
}

async function withFolders<T>(
  where: string,
  change: (store: ChatStore, folders: ChatFolder[]) => Promise<FolderOutcome<T>>,
): Promise<FolderOutcome<T>> {
  const store = await tryChatStore(where);
  if (!store) return refuse('chat_store_unavailable', '本地会话库不可用，文件夹暂时不能改');
  let folders: ChatFolder[];
  try {
    folders = await store.listFolders();
  } catch (error) {
    console.warn(`[davudov] 读取文件夹失败：${describeError(error)}`);
    return refuse('folder_read_failed', '读取文件夹失败，稍后再试');
  }
  return change(store, folders);
}

function normFolderName(given: unknown): string {
  return textOf(given).replace(/\s+/g, ' ');
}

function checkName(name: string): FolderRefusal | null {
  if (!name) return refuse('name_required', '文件夹名称不能为空');
  if ([...name].length > FOLDER_NAME_MAX) return refuse('name_too_long', `文件夹名称最多 ${FOLDER_NAME_MAX} 个字`);
  return null;
}

function sameFolderName(a: string, b: string): boolean {
  return a.trim().toLowerCase() === b.trim().toLowerCase();
}

function nameExists(name: string): FolderRefusal {
  return refuse('name_exists', `已经有叫「${name}」的文件夹了`);
}
