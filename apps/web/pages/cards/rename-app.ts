import type { AppListItem } from '#contracts/apps';
import { actionDialog, dialog, failureText } from '#kit';
import { renameApp } from '../data/apps/apps.ts';
import { displayName } from './app-words.ts';

const TITLE = '重命名应用';
const NAME_MAX = 40;

interface RenameOptions {
  /** People know an adopted app by its name, so that stays. */
  isAdopted: boolean;
  /** What the name is and is not, in a sentence. */
  about?: string;
  /** Shows the new name; the dialog waits for it. */
  renamed(name: string): unknown;
}

/** Asks for the name that people see of an app. */
export function renameDialog(app: AppListItem, { isAdopted, about, renamed }: RenameOptions): void {
  if (isAdopted) {
    dialog({ title: TITLE, content: () => '已纳管应用改名会影响市场展示，请先解绑/下架' });
    return;
  }
  const rename = async (wanted: string) => {
    const reply = await renameApp(app.name, wanted);
    if (!reply.ok) return failureText(reply, '重命名失败', '网关不可达，稍后再试。');
    await renamed(reply.data?.displayName || reply.data?.name || wanted);
    return '';
  };
  actionDialog({
    title: TITLE,
    text: about,
    // The field counts UTF-16 units, of which one character may take two.
    field: { value: displayName(app), placeholder: '应用显示名（1–40 字）', maxLength: 2 * NAME_MAX },
    action: '保存',
    busy: '正在保存…',
    run(typed) {
      const name = typed.trim();
      if (!name) return '应用名不能为空。';
      return [...name].length > NAME_MAX ? '应用名不能超过 40 个字。' : rename(name);
    },
  });
}
