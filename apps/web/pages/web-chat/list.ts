/*
 * Draws the list of conversations from the shared `state` and turns clicks and keys into calls of
 * the session functions. Nothing is kept here: a handler ends in `change`, which redraws the page,
 * and the templates are built anew. `renaming`, `armed` and `currentId` hold one id each, so one
 * row at a time shows the name field, asks for confirmation or counts as open.
 */
import { html, nothing } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import { timeAgo, whileBusy } from '#kit';
import type { WebChatRow } from '../data/chat/web-chat.ts';
import { focusRow, selectName } from './places.ts';
import { endRename, newSession, openSession, pressDelete } from './sessions.ts';
import { change, state } from './state.ts';

export function sessionList() {
  const search = ({ target }: Event) => change({ filter: (target as HTMLInputElement).value });
  return html`<aside id="list" class="list ${state.listOpen ? 'open' : ''}" aria-label="会话">
    <header class="row">
      <h2 class="grow">会话</h2>
      <button type="button" id="new" class="icon small" title="新建会话" aria-label="新建会话"
        @click=${whileBusy(newSession)}>＋</button>
    </header>
    <input type="search" placeholder="搜索会话…" aria-label="搜索会话…" autocomplete="off" @input=${search}>
    ${rows()}
  </aside>`;
}

function rows() {
  const { sessions, listFault } = state;
  // Three cases in one field: null is still loading, a text is the fault to show, and the empty
  // string, being falsy, goes on to the rows.
  if (listFault === null) return html`<div class="loading"></div>`;
  if (listFault) return html`<p class="notice bad" role="alert">${listFault}</p>`;
  const wanted = state.filter.trim().toLowerCase();
  const found = sessions.filter(({ title }) => title.toLowerCase().includes(wanted));
  if (!found.length) {
    return html`<p class="empty">${sessions.length ? '没有匹配的会话' : '还没有会话，点右上角 ＋ 新建'}</p>`;
  }
  // Keyed by id, so a row's elements move with their conversation when the order changes, and a
  // half-typed name stays in its own row.
  return html`<ul>${repeat(found, ({ id }) => id, row)}</ul>`;
}

function row(session: WebChatRow) {
  const { id, messageCount, updatedAt } = session;
  const title = session.title || '（未命名会话）';
  const isOpen = id === state.currentId;
  const keys = (event: KeyboardEvent) => {
    // Keys from the name field bubble up to the row; there Delete has to edit the text, not the
    // list.
    if (state.renaming === id || !['F2', 'Delete'].includes(event.key)) return;
    event.preventDefault();
    if (event.key === 'F2') startRename(id);
    else void pressDelete(id);
  };
  return html`<li class="session" data-id=${id} aria-current=${isOpen || nothing} @keydown=${keys}>
    ${
      state.renaming === id
        ? nameField(session)
        : html`<button type="button" class="quiet open-session" title=${title} @click=${() => openSession(id)}>
            <span class="cut">${title}</span>
            <span class="cut hint">${messageCount} 条 · ${timeAgo(updatedAt)}</span>
          </button>`
    }
    <span class="tools">
      <button type="button" class="icon small quiet" title="重命名" aria-label="重命名会话"
        @click=${() => startRename(id)}>✎</button>
      ${deleteButton(id, isOpen && state.sending)}
    </span>
  </li>`;
}

function deleteButton(id: string, disabled: boolean) {
  const press = () => pressDelete(id);
  // Both forms call the same `pressDelete`, which tells the first press from the second by
  // `state.armed`.
  return state.armed === id
    ? html`<button type="button" class="small danger" ?disabled=${disabled} @click=${press}>确认删除</button>`
    : html`<button type="button" class="icon small quiet" title="删除" aria-label="删除会话" ?disabled=${disabled}
        @click=${press}>×</button>`;
}

function startRename(id: string): void {
  change({ renaming: id });
  selectName();
}

function nameField({ id, title }: WebChatRow) {
  const keys = (event: KeyboardEvent) => {
    // An Enter that only confirms an input method's suggestion must not end the renaming.
    if (event.isComposing || !['Enter', 'Escape'].includes(event.key)) return;
    // Otherwise Escape would also reach the window's listener and close the open list.
    event.stopPropagation();
    // Escape passes an empty name, which keeps the old title. `renaming` is cleared before this
    // call returns, so a blur that follows saves nothing more.
    void endRename(id, event.key === 'Enter' ? (event.target as HTMLInputElement).value : '');
    focusRow(id);
  };
  const leave = ({ target }: Event) => endRename(id, (target as HTMLInputElement).value);
  return html`<input maxlength="60" aria-label="会话名称" value=${title} @keydown=${keys} @blur=${leave}>`;
}
