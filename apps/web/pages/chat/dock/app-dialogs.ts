import type { AppListItem } from '#contracts/apps';
import { actionDialog, dialog, failureText } from '#kit';
import { deleteApp, renameApp } from '../../data/apps.ts';
import { refocus } from '../messages/index.ts';
import { appsChanged, clearApp, poll } from './app-list.ts';
import { displayName, dock } from './dock-state.ts';

const NAME_MAX = 40;

// Each dialog acts on the app for which it was opened, whatever the dock shows meanwhile.

export function renameDialog(app: AppListItem): void {
  if (isAdopted(app)) {
    refuse('重命名应用', '已纳管应用改名会影响市场展示，请先解绑/下架');
    return;
  }
  actionDialog({
    title: '重命名应用',
    field: { value: displayName(app), placeholder: '应用显示名（1–40 字）', maxLength: 2 * NAME_MAX },
    action: '保存',
    busy: '正在保存…',
    run(typed) {
      const name = typed.trim();
      if (!name) return '应用名不能为空。';
      return [...name].length > NAME_MAX ? '应用名不能超过 40 个字。' : rename(app, name);
    },
  });
}

async function rename({ name: folder }: AppListItem, shown: string): Promise<string> {
  const reply = await renameApp(folder, shown);
  if (!reply.ok) return failureText(reply, '重命名失败');
  const name = reply.data?.displayName || reply.data?.name || shown;
  for (const app of [dock.app, ...dock.apps]) if (app?.name === folder) app.manifest = { ...app.manifest, name };
  appsChanged();
  return '';
}

export function deleteDialog(app: AppListItem): void {
  if (isAdopted(app)) {
    refuse('删除草稿', '已纳管应用不能直接删除，请先在应用市场下架/解绑。');
    return;
  }
  actionDialog({
    title: '删除草稿',
    text: `只删本机草稿「${displayName(app)}」，不影响市场已上架版本。`,
    action: '删除',
    danger: true,
    busy: '正在删除…',
    run: () => remove(app),
    done: refocus, // the button that opened it went with the app
  });
}

async function remove({ name: folder }: AppListItem): Promise<string> {
  const reply = await deleteApp(folder);
  if (!reply.ok) return failureText(reply, '删除失败');
  dock.apps = dock.apps.filter(({ name }) => name !== folder);
  if (dock.name === folder) clearApp();
  appsChanged();
  void poll();
  return '';
}

/** It may have been adopted since the menu was opened. */
function isAdopted({ name }: AppListItem): boolean {
  return dock.name === name ? dock.adopted !== null : Boolean(dock.apps.find((app) => app.name === name)?.adopted);
}

function refuse(title: string, text: string): void {
  dialog({ title, content: () => text });
}
