import { html } from 'lit';
import { layer } from '#kit';
import { $, desktopBridge, t } from '../../client/index.ts';
import { openMenuPage } from '../navigate.ts';
import { openShortcuts } from './shortcuts-dialog.ts';

interface Entry {
  label: string;
  keys?: string;
  act(): void;
}

const edit = (label: string, keys: string, command: string): Entry => ({
  label,
  keys,
  act: () => editCommand(command),
});
const control = (name: 'minimize' | 'toggleMaximize' | 'close') => () =>
  void desktopBridge()?.windowControls?.[name]?.();

// No entry pastes: a page may not read the clipboard by command, and Ctrl+V works anyway.
const MENUS: Record<string, Entry[]> = {
  menuEdit: [
    edit('撤销', 'Ctrl+Z', 'undo'),
    edit('重做', 'Ctrl+Y', 'redo'),
    edit('剪切', 'Ctrl+X', 'cut'),
    edit('复制', 'Ctrl+C', 'copy'),
    edit('全选', 'Ctrl+A', 'selectAll'),
  ],
  menuWindow: [
    { label: '最小化', act: control('minimize') },
    { label: '最大化 / 还原', act: control('toggleMaximize') },
    { label: '重新加载', keys: 'Ctrl+R', act: reload },
    { label: '隐藏到托盘', act: control('close') },
  ],
  menuHelp: [
    { label: '使用说明', act: () => openMenuPage('help') },
    { label: '快捷键', act: openShortcuts },
  ],
};

export function initSysMenu(): void {
  for (const [id, entries] of Object.entries(MENUS)) {
    $(id).addEventListener('click', () => openMenu($(id), entries));
    // A click elsewhere makes Firefox forget where in the frame the user was writing.
    $(id).addEventListener('mousedown', (event) => event.preventDefault());
  }
  $('menuAbout').addEventListener('click', () => openMenuPage('about'));
}

function openMenu(button: HTMLElement, entries: Entry[]): void {
  const choose = ({ act }: Entry) => {
    menu.close();
    act();
  };
  const menu = layer({
    kind: 'menu',
    label: button.textContent ?? '',
    at: button,
    content: () =>
      html`${entries.map(
        (entry) => html`<button type="button" role="menuitem" @click=${() => choose(entry)}>
        ${t(entry.label)}<kbd>${entry.keys ?? ''}</kbd>
      </button>`,
      )}`,
  });
}

function reload(): void {
  const reloadWindow = desktopBridge()?.windowControls?.reload;
  if (reloadWindow) reloadWindow();
  else location.reload();
}

/** Edits where the user was writing: in the content frame when it can be reached, else in this page. */
function editCommand(command: string): void {
  try {
    const inside = $<HTMLIFrameElement>('frame').contentDocument;
    const target = inside ?? document;
    inside?.defaultView?.focus();
    (target.activeElement as HTMLElement | null)?.focus();
    target.execCommand(command);
  } catch {
    // the command is not possible there
  }
}
