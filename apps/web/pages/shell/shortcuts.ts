import { html } from 'lit';
import { layer } from '#kit';
import { t } from '../client/index.ts';
import { go, shown, startNewChat } from './navigate.ts';
import { closePalette, togglePalette } from './palette.ts';
import { askDelete, askTitle } from './sessions/dialogs.ts';
import { PAGE_ORDER } from './views.ts';

const SHORTCUTS: [keys: string, meaning: string][] = [
  ['Ctrl+1 … Ctrl+7', '切换 新工作 / 我的数据 / 我的算力 / 应用市场 / 自检 / 设置 / 模型与密钥'],
  ['Ctrl+N', '新会话'],
  ['Ctrl+K', '命令面板'],
  ['F2', '重命名当前会话'],
  ['Delete', '删除当前会话（需确认）'],
  ['Esc', '关闭最上层浮层'],
  ['Enter / Shift+Enter', '发送 / 换行（焦点在输入框时）'],
];

export function openShortcuts(): void {
  const dialog = layer({
    label: t('快捷键'),
    class: 'shortcuts',
    content: () => html`
      <h2>${t('快捷键')}</h2>
      <table>
        ${SHORTCUTS.map(([keys, meaning]) => html`<tr><th scope="row">${keys}</th><td>${t(meaning)}</td></tr>`)}
      </table>
      <div class="actions">
        <button type="button" class="primary" @click=${() => dialog.close()}>${t('知道了')}</button>
      </div>
    `,
  });
}

export function bindShortcuts(): void {
  document.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || event.isComposing) return;
    if (runCommandKey(event) || runPlainKey(event)) event.preventDefault();
  });
}

/** Lets the keys with Ctrl or Cmd also work while a page in the content frame has the focus. */
export function hearCommandKeys(page: Document): void {
  page.addEventListener('keydown', (event) => {
    if (!event.defaultPrevented && !event.isComposing && runCommandKey(event)) event.preventDefault();
  });
}

/** Keys with Ctrl or Cmd work everywhere, also while the palette is open. */
function runCommandKey({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): boolean {
  if (!(ctrlKey || metaKey) || shiftKey || altKey) return false;
  const view = PAGE_ORDER[Number(key) - 1];
  if (key.toLowerCase() === 'k') togglePalette();
  else if (view) leavePalette(() => go(view));
  else if (key.toLowerCase() === 'n') leavePalette(startNewChat);
  else return false;
  return true;
}

function leavePalette(then: () => void): void {
  closePalette();
  then();
}

/** Keys that are letters or editing keys elsewhere: not while something is written or a dialog asks. */
function runPlainKey({ key, target }: KeyboardEvent): boolean {
  if ((target as Element).closest('input, textarea, select, [contenteditable], dialog')) return false;
  if (key === '?') openShortcuts();
  else if (key === 'F2' && shown.session) askTitle(shown.session);
  else if (key === 'Delete' && shown.session) askDelete(shown.session);
  else return false;
  return true;
}
