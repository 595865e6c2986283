import { confirm, dialog, type Reply } from '#kit';
import { rollBackApp, upgradeApp } from '../data/apps/apps.ts';
import { loadWith, loadWithUpdates } from './list.ts';
import { page } from './state.ts';

/** Installs what the market has. The gateway keeps the version before, and that alone when anything is wrong. */
export async function upgrade(name: string): Promise<void> {
  const reply = await upgradeApp(name);
  const { data } = reply;
  if (data?.ok) {
    page.updates.delete(name);
    say('升级应用', `已升级到 ${data.toVersion}（旧版已备份，可回滚）`);
  } else if (data && 'offline' in data) say('升级应用', '当前离线，稍后再试');
  else say('升级应用', `升级失败：${reasonOf(reply)}`);
  await loadWith(name);
}

/** False when the user has thought better of it. */
export async function rollback(name: string): Promise<boolean> {
  const isWanted = await confirm({ title: '回滚上一版', text: '回滚到上一版？当前版本会被留档。', action: '回滚' });
  if (!isWanted) return false;
  const reply = await rollBackApp(name);
  const { data } = reply;
  say('回滚上一版', data?.ok ? `已回滚到 ${data.restoredVersion}` : `回滚失败：${reasonOf(reply)}`);
  await loadWithUpdates(() => loadWith(name)); // the market's version is another one again
  return true;
}

function reasonOf({ data, status, message }: Reply<{ ok: boolean; message?: string; reason?: string }>): string {
  return data?.message || data?.reason || (status && message) || String(status);
}

function say(title: string, text: string): void {
  dialog({ title, content: () => text });
}
