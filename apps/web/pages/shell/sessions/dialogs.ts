/*
 * Opens the dialogs that rename or delete a session and that create, rename or dissolve a folder.
 * Each `run` sends the request and gives back an error text, or an empty string on success.
 * Session changes are then patched into `list.rows` and `shown`, while folder changes fetch the
 * list anew.
 */
import { cutUnits } from '#common/text';
import type { ChatFolder } from '#contracts/sessions';
import { failureText, type Reply } from '#kit';
import { actionDialog, quoted, t } from '../../client/index.ts';
import { createFolder, deleteSession, dissolveFolder, renameFolder, renameSession } from '../../data/chat/sessions.ts';
import { shown, startNewChat, takeTitle, writeTitle } from '../navigate.ts';
import { renderSessions } from './list.ts';
import { list, paintSessions } from './list-state.ts';
import { sessError } from './move.ts';

export const TITLE_MAX = 60;
const QUOTED_TITLE = 30;
const FOLDER_NAME_MAX = 20;

export function askTitle(id: string): void {
  actionDialog({
    title: t('重命名会话'),
    field: { value: cutUnits(titleOf(id), TITLE_MAX), placeholder: t('会话标题'), maxLength: TITLE_MAX },
    action: t('保存'),
    busy: t('正在保存…'),
    back: rowOf(id),
    run(value) {
      // Trimmed before cutting, so that outer blanks don't use up the 60 units. A title of blanks
      // gives null and sends nothing.
      const title = cutUnits(value.trim(), TITLE_MAX);
      return title ? saveTitle(id, title) : null;
    },
  });
}

async function saveTitle(id: string, title: string): Promise<string> {
  const reply = await renameSession(id, title);
  // Checked ahead of the status, since `failure` drops the reply's own message and this reason
  // would be lost.
  if (reply.message === 'title_required') return t('标题不能为空');
  if (reply.status !== 200) return failure(reply, '重命名失败');
  // Must come before `writeTitle`: it forgets the name that the chat page gave the open session,
  // which would otherwise win over the new title.
  takeTitle(id, title);
  writeTitle();
  // A new array with a new row; the other rows stay the same objects, and the list shows the title
  // without another request.
  list.rows = list.rows.map((row) => (row.id === id ? { ...row, title } : row));
  paintSessions();
  return '';
}

export function askDelete(id: string): void {
  const title = cutUnits(titleOf(id), QUOTED_TITLE) || t('（空会话）');
  actionDialog({
    title: t('删除会话'),
    text: `${t('删除会话')}${quoted(title)}${t('？')}${t('只删本机会话记录，不影响已生成的应用。')}`,
    action: t('删除'),
    danger: true,
    busy: t('正在删除…'),
    back: rowOf(id),
    async run() {
      const reply = await deleteSession(id);
      return reply.status === 200 ? '' : failure(reply, '删除失败');
    },
    // The row and its title go first, then the open session is replaced by a new chat, because the
    // chat view would otherwise stay on a deleted session.
    done() {
      shown.titles.delete(id);
      list.rows = list.rows.filter((row) => row.id !== id);
      paintSessions();
      if (id === shown.session) startNewChat();
    },
  });
}

/** Names a new folder, or a folder anew. */
export function askFolderName(folder?: ChatFolder): void {
  actionDialog({
    title: t(folder ? '重命名文件夹' : '新建文件夹'),
    field: { value: folder?.name ?? '', placeholder: t('文件夹名称（最多 20 字）'), maxLength: FOLDER_NAME_MAX * 2 },
    action: t('保存'),
    busy: t('正在保存…'),
    run(value) {
      const name = value.replace(/\s+/g, ' ').trim();
      if (!name) return t('文件夹名称不能为空');
      return [...name].length > FOLDER_NAME_MAX ? t('文件夹名称最多 20 个字') : saveFolder(name, folder);
    },
  });
}

async function saveFolder(name: string, folder?: ChatFolder): Promise<string> {
  const reply = await (folder ? renameFolder(folder.id, name) : createFolder(name));
  if (reply.status !== 200) return failureText(reply, t('保存失败'), t('网关不可达，稍后再试'));
  // Not awaited: the dialog has its result already, and the list follows when the answer is there.
  void renderSessions();
  return '';
}

export function askDissolve(folder: ChatFolder): void {
  actionDialog({
    title: t('解散文件夹'),
    text: `${t('只解散')}${quoted(folder.name)}${t('这个文件夹，里面的会话会回到根目录，不会被删除。')}`,
    action: t('解散'),
    danger: true,
    busy: t('正在解散…'),
    async run() {
      const reply = await dissolveFolder(folder.id);
      if (reply.status !== 200) return failureText(reply, t('解散失败'), t('网关不可达，稍后再试'));
      // The closed mark belongs to a folder that no longer exists, so it is dropped along with it.
      list.closed.delete(folder.id);
      sessError('');
      void renderSessions();
      return '';
    },
  });
}

/**
 * Blanks the reply's message before the text is chosen; the folder dialogs pass their reply on
 * unchanged.
 */
function failure(reply: Reply<unknown>, what: string): string {
  return failureText({ ...reply, message: '' }, t(what), t('网关不可达，稍后再试'));
}

/**
 * Titles come from the map that `takeTitle` fills, not from the rows. An unknown id gives an empty
 * string, which the delete dialog shows as an empty session.
 */
function titleOf(id: string): string {
  return shown.titles.get(id) ?? '';
}

/** The row keeps the focus when a dialog was opened from a menu that is gone by then. */
function rowOf(id: string): HTMLElement | null {
  // The id is escaped because a quote or backslash in it would break the selector.
  return document.querySelector(`[data-session="${CSS.escape(id)}"]`);
}
