/*
 * Clears the chat history from one button: after a confirmation it reads at most 100 sessions,
 * deletes them one by one and says how many went.
 */
import { confirm, tellShell, whileBusy } from '#kit';
import { $, failed, say } from '../client/index.ts';
import { deleteSession, loadSessions } from '../data/chat/sessions.ts';
import { loadUsage } from './usage.ts';

/** So many at most, the newest, are cleared by one click. */
const LISTED = 100;

export function startHistory(): void {
  $('sessClear').addEventListener('click', whileBusy(clearSessions));
}

async function clearSessions(): Promise<void> {
  const sure = await confirm({
    title: '清空对话历史',
    text: '清空本机所有对话记录？不可撤销（工作区文件与配置不受影响）。',
    action: '清空',
    danger: true,
  });
  if (!sure) return;
  say('sessMsg', '清理中…');
  const list = await loadSessions(LISTED);
  if (!list.ok) return say('sessMsg', failed('清理', list), 'bad');
  const ids = list.data.sessions.map(({ id }) => id).filter(Boolean);
  let cleared = 0;
  // A refused delete doesn't stop the loop, it only isn't counted: with 5 ids and 2 refusals, 3
  // are told as cleared and 2 as left.
  for (const id of ids) if ((await deleteSession(id)).ok) cleared++;
  const left = ids.length - cleared;
  say('sessMsg', `已清空 ${cleared} 条会话${left ? `，${left} 条没有删掉` : ''}`, left ? 'bad' : 'ok');
  tellShell({ type: 'davudov:sessions-cleared' });
  await loadUsage();
}
