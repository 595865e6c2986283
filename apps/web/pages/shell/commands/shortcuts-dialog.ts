/*
 * Shows the keyboard shortcuts as a table in a dialog. The rows are text only: changing one
 * changes no key, so they have to be kept in step with the key handlers by hand.
 */
import { html } from 'lit';
import { layer } from '#kit';
import { t } from '../../client/index.ts';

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
    // `dialog` is read only at the click, when `layer` has long returned it.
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
