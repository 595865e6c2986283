import type { AppListItem } from '#contracts/apps';
import { actionDialog, dialog, failureText } from '#kit';
import { displayName } from '../../cards/app-words.ts';
import { renameDialog } from '../../cards/rename-app.ts';
import { deleteApp } from '../../data/apps/apps.ts';
import { refocus } from '../controls/refocus.ts';
import { appsChanged, clearApp, poll } from './app-list.ts';
import { dock } from './dock-state.ts';

// Each dialog acts on the app for which it was opened, whatever the dock shows meanwhile.

export function renameAppDialog(app: AppListItem): void {
  renameDialog(app, {
    isAdopted: isAdopted(app),
    renamed(name) {
      for (const one of [dock.app, ...dock.apps]) if (one?.name === app.name) one.manifest = { ...one.manifest, name };
      appsChanged();
    },
  });
}

export function deleteAppDialog(app: AppListItem): void {
  if (isAdopted(app)) {
    dialog({ title: '删除草稿', content: () => '已纳管应用不能直接删除，请先在应用市场下架/解绑。' });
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
