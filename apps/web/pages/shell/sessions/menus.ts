/*
 * Opens the context menus of a session row and of a folder head at the pointer. Every entry goes
 * through `choose`, which closes the menu and then calls the dialog or the move.
 */
import { html, nothing } from 'lit';
import type { ChatFolder } from '#contracts/sessions';
import { layer } from '#kit';
import { t } from '../../client/index.ts';
import { askDelete, askDissolve, askFolderName, askTitle } from './dialogs.ts';
import { list } from './list-state.ts';
import { moveSessionToFolder } from './move.ts';

export function openSessionMenu(event: MouseEvent, id: string): void {
  event.preventDefault();
  // The root is the empty id, so a row without a folder, or one no longer in the list, marks the
  // root as current.
  const current = list.rows.find((row) => row.id === id)?.folderId || '';
  // Returns the click handler. It may name `menu` before that is assigned, since it reads it no
  // earlier than the click.
  const choose = (act: () => void) => () => {
    menu.close();
    act();
  };
  // The current folder can be chosen too; `moveSessionToFolder` then returns without a request.
  const place = (folderId: string, name: string) => html`<button
    type="button"
    role="menuitem"
    @click=${choose(() => void moveSessionToFolder(id, folderId))}
  >
    <span class="cut">${name}</span>${folderId === current ? html`<kbd>${t('当前')}</kbd>` : nothing}
  </button>`;
  const menu = layer({
    kind: 'menu',
    label: t('会话'),
    at: { x: event.clientX, y: event.clientY },
    back: event.currentTarget as HTMLElement,
    content: () => html`
      <button type="button" role="menuitem" @click=${choose(() => askTitle(id))}>${t('重命名')}<kbd>F2</kbd></button>
      <button type="button" role="menuitem" @click=${choose(() => askDelete(id))}>${t('删除')}<kbd>Delete</kbd></button>
      <hr>
      <p class="label">${t('移动到文件夹')}</p>
      <div id="sessCtxFolders">
        ${
          list.folders.length
            ? [place('', t('根目录')), ...list.folders.map((folder) => place(folder.id, folder.name))]
            : html`<p class="label">${t('还没有文件夹。点会话区右上角「新建文件夹」。')}</p>`
        }
      </div>
    `,
  });
}

export function openFolderMenu(event: MouseEvent, folder: ChatFolder): void {
  // Keeps the browser's own context menu from opening as well.
  event.preventDefault();
  // Hands the folder on, which is what makes `askFolderName` rename it instead of creating a new
  // one.
  const choose = (act: (folder: ChatFolder) => void) => () => {
    menu.close();
    act(folder);
  };
  const menu = layer({
    kind: 'menu',
    label: folder.name,
    at: { x: event.clientX, y: event.clientY },
    back: event.currentTarget as HTMLElement,
    content: () => html`
      <button type="button" role="menuitem" @click=${choose(askFolderName)}>${t('重命名文件夹')}</button>
      <button type="button" role="menuitem" @click=${choose(askDissolve)}>${t('解散文件夹')}</button>
    `,
  });
}
