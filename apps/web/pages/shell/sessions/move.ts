import { failureText } from '#kit';
import { $, t } from '../../client/index.ts';
import { moveSession } from '../../data/chat/sessions.ts';
import { renderSessions } from './list.ts';
import { list } from './list-state.ts';

const ERROR_MS = 6000;
let timer: number | undefined;

/** Puts a session into a folder; the empty id takes it back to the root. */
export async function moveSessionToFolder(id: string, folderId: string): Promise<void> {
  if ((list.rows.find((row) => row.id === id)?.folderId || '') === folderId) return;
  const reply = await moveSession(id, folderId);
  if (reply.status !== 200) {
    sessError(failureText(reply, t('移动失败'), t('网关不可达，会话没有移动')));
    return;
  }
  sessError('');
  list.closed.delete(folderId);
  await renderSessions();
}

/** Says under the list what went wrong there, for a while. */
export function sessError(text: string): void {
  clearTimeout(timer);
  $('sessError').textContent = text;
  if (text) timer = window.setTimeout(() => sessError(''), ERROR_MS);
}
