/*
 * Turns the shared list state into the session column: folders, rows, counts and notes.
 * `showSessions` registers the drawing, and from then on `paintSessions` runs it, whoever changed
 * `list`, `shown` or `dragged`. Handlers on rows and folder heads change no markup themselves;
 * they call navigation, dialogs, menus or the drag code, which then ask for a repaint. The
 * `data-session` and `data-folder` attributes are what the focus and drop code and the dialogs
 * find their elements by.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import { cutUnits } from '#common/text';
import type { ChatFolder, SessionListRow } from '#contracts/sessions';
import { type IconName, icon, mount } from '#kit';
import { $, t } from '../../client/index.ts';
import { openSession, shown } from '../navigate.ts';
import { askDelete, askDissolve, askFolderName, askTitle, TITLE_MAX } from './dialogs.ts';
import { dragged, dragHandlers } from './drag.ts';
import { keepFocus } from './focus.ts';
import { renderSessions } from './list.ts';
import { isRunning, isWaiting, list, onListChange, paintSessions, rowsIn } from './list-state.ts';
import { openFolderMenu, openSessionMenu } from './menus.ts';
import { relTime, shortElapsed } from './times.ts';

/**
 * Length at which a title is cut in the row; the tooltip holds up to `TITLE_MAX`.
 */
const ROW_TITLE = 22;

/** Shows the list, and from then on each change of it. Only what changed is touched: focus, scroll and a drag go on. */
export function showSessions(): void {
  // Until this has run, `paintSessions` draws nothing.
  onListChange(mount($('sessionList'), draw));
}

function draw(): TemplateResult {
  const count = countLine();
  $('sessCount').textContent = count;
  $('sessCount').title = count;
  // An empty string means that a drag is over the root, which has no section of its own, so the
  // whole list is marked; null means no target.
  $('sessionList').classList.toggle('over', dragged.over === '');
  // Must be called before the new rows are in place: it notes where the focus is among the old
  // ones and restores it in a microtask after the drawing.
  keepFocus();
  return html`${sessions()} ${list.state === 'unavailable' ? unavailable() : nothing}`;
}

function countLine(): string {
  if (list.state !== 'ready') return list.state === 'loading' ? '' : '—';
  const waiting = list.rows.filter(isWaiting).length;
  // `list.running` includes the sessions that wait for an answer. With 12 rows, 3 running and 1 of
  // them waiting, the line reads 12, then 2 running, then 1 waiting; zero counts are left out.
  const running = list.running.size - waiting;
  return [
    `${list.rows.length}`,
    running > 0 ? `${running} ${t('运行中')}` : '',
    waiting > 0 ? `${waiting} ${t('待回答')}` : '',
  ]
    .filter(Boolean)
    .join(' · ');
}

/** Stands under what was last known: most of the time the gateway is back before anybody needs the list. */
function unavailable(): TemplateResult {
  return html`<p class="note away">
    ${t('会话列表不可用')}
    <button type="button" class="icon small quiet" title=${t('重试')} aria-label=${t('重试')} @click=${renderSessions}>
      ${icon('retry')}
    </button>
  </p>`;
}

function sessions(): TemplateResult | typeof nothing {
  if (list.state === 'loading') return html`<div class="loading"></div>`;
  // Hits of a search stand in one flat list, so that none is hidden in a closed folder.
  if (list.query) return list.rows.length ? rows(list.rows) : note('没有匹配的会话');
  if (!list.rows.length && !list.folders.length) {
    // With the gateway away and nothing known, no claim of an empty list is made; `draw` adds the
    // notice below.
    return list.state === 'ready' ? note('还没有会话，点右上角 ＋ 新建') : nothing;
  }
  const root = rowsIn('');
  // Keyed by id, so that a folder keeps its elements when the order changes. The heading over the
  // root rows is needed only when folders stand above them.
  return html`
    ${repeat(list.folders, ({ id }) => id, folder)}
    ${list.folders.length && root.length ? html`<p class="group">${t('其他会话')}</p>` : nothing} ${rows(root)}
  `;
}

function note(text: string): TemplateResult {
  return html`<p class="note">${t(text)}</p>`;
}

function folder(folder: ChatFolder): TemplateResult {
  const { id, name } = folder;
  const inside = rowsIn(id);
  // Folders are open unless closed by hand, so a new one shows its content at once. The mark lives
  // in this page and is not sent anywhere.
  const open = !list.closed.has(id);
  const toggle = () => {
    if (open) list.closed.add(id);
    else list.closed.delete(id);
    paintSessions();
  };
  // Enter and Space need no case here, as the head is a real button and they click it.
  const keys = (event: KeyboardEvent) => {
    if (event.key === 'F2') askFolderName(folder);
    else if (event.key === 'Delete') askDissolve(folder);
    else return;
    event.preventDefault();
  };
  const menu = (event: MouseEvent) => openFolderMenu(event, folder);
  // A drop reads the folder's id from `data-folder` of the nearest section, so the head, the rows
  // and the empty note all count as the folder.
  return html`<section class=${dragged.over === id ? 'folder over' : 'folder'} data-folder=${id}>
    <button
      type="button"
      class="folder-head"
      tabindex="-1"
      aria-expanded=${open}
      title=${`${name}（${inside.length} ${t('个会话；右键可重命名 / 解散')}）`}
      @click=${toggle}
      @keydown=${keys}
      @contextmenu=${menu}
    >
      ${icon('chevron')} ${icon('folder')} <span class="grow cut">${name}</span> <span class="when">${inside.length}</span>
    </button>
    ${open && !inside.length ? note('这个文件夹还没有会话：把会话拖进来，或右键会话选「移动到文件夹」。') : nothing}
    ${open ? rows(inside) : nothing}
  </section>`;
}

function rows(of: SessionListRow[]): TemplateResult {
  // The id as key ties each element to its session: when a poll reorders the rows, elements move
  // along instead of being filled with another session.
  return html`<div role="list">${repeat(of, ({ id }) => id, row)}</div>`;
}

function row(session: SessionListRow): TemplateResult {
  const { id, title } = session;
  const active = id === shown.session;
  const open = () => openSession(id);
  // The row is a div, so it must handle Enter and Space itself. Handled keys lose their default,
  // such as Space scrolling the list; all others pass through, among them the arrows that the list
  // listens for.
  const keys = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget) return; // a key on one of the row's own buttons
    if (event.key === 'Enter' || event.key === ' ') open();
    else if (event.key === 'F2') askTitle(id);
    else if (event.key === 'Delete') askDelete(id);
    else return;
    event.preventDefault();
  };
  // Conditions that don't hold leave false in the array, which the filter below removes before
  // joining.
  const classes = [
    'session',
    active && 'active',
    active && shown.view !== 'chat' && 'aside', // the navigation says where the user is
    isRunning(session) && 'running',
    dragged.session === id && 'dragged',
  ];
  // `tabindex` is fixed text in the template, so a redraw leaves alone the 0 that the focus code
  // sets on one item.
  return html`<div
    class=${classes.filter(Boolean).join(' ')}
    role="listitem"
    tabindex="-1"
    draggable="true"
    data-session=${id}
    aria-label=${accessibleName(session)}
    aria-current=${active ? 'true' : nothing}
    @click=${open}
    @keydown=${keys}
    @contextmenu=${(event: MouseEvent) => openSessionMenu(event, id)}
    @dragstart=${(event: DragEvent) => dragHandlers.start(event, id)}
    @dragend=${dragHandlers.end}
  >
    <span class=${title.length > ROW_TITLE ? 'title cut more' : 'title cut'} title=${[cutUnits(title, TITLE_MAX), workHint(session)].join('\n').trim()}
      >${cutUnits(title, ROW_TITLE) || t('（空会话）')}</span
    >
    ${state(session, active)}
    <span class="row-tools">
      ${rowButton('pen', '重命名会话', '重命名（F2）', () => askTitle(id))}
      ${rowButton('bin', '删除会话', '删除会话（Delete）', () => askDelete(id))}
    </span>
  </div>`;
}

function rowButton(name: IconName, label: string, hint: string, act: () => void): TemplateResult {
  const click = (event: Event) => {
    event.stopPropagation(); // the row itself would open
    act();
  };
  // Out of the Tab order, since the whole list is a single stop; F2 and Delete on the row do the
  // same from the keyboard.
  return html`<button
    type="button"
    class="icon small quiet"
    tabindex="-1"
    title=${t(hint)}
    aria-label=${t(label)}
    @click=${click}
  >
    ${icon(name)}
  </button>`;
}

function accessibleName(session: SessionListRow): string {
  // Waiting is tested first, because a waiting session also counts as running.
  const state = isWaiting(session) ? '待回答' : isRunning(session) ? '正在执行' : '';
  return `${t('会话')}：${session.title || t('（空会话）')}${state && `（${t(state)}）`}`;
}

/** What a running session does. The row's buttons cover its state under the pointer, so its title tells this as well. */
function workHint(session: SessionListRow): string {
  const { running } = session;
  // Empty for a session at rest, so that the row's tooltip is left with the title alone once the
  // line break is trimmed.
  if (!running || !isRunning(session)) return '';
  if (!isWaiting(session)) {
    // Without a phase or a step count the text falls back to the analysing phrase and 0 steps.
    return `${t('正在执行')}：${running.phase || t('分析中')}（${running.steps || 0} ${t('步')}）`;
  }
  return running.question ? `${t('等你回答')}：${running.question.question}` : t('这一轮在等你回答，切回去就能答');
}

/** What stands at the right of a row: what the session waits for or does, that it has news, or its age. */
function state(session: SessionListRow, active: boolean): TemplateResult {
  const { running } = session;
  const hint = workHint(session);
  if (running && isWaiting(session)) {
    return html`<span class="when live" title=${hint}><i class="dot warn"></i>${t('待回答')}</span>`;
  }
  if (running && isRunning(session)) {
    // Without a start time the clock counts from now and stays near zero. The list is repainted
    // each second while a row runs, which moves this time on.
    return html`<span class="when live" title=${hint}
      ><i class="dot on"></i><span class="time">${shortElapsed(running.startedAt || Date.now())}</span></span
    >`;
  }
  // The session being looked at never shows news. For the others the stored count may be 0, hence
  // the comparison with undefined instead of a test for truth.
  const failedBefore = active ? undefined : list.done.get(session.id);
  if (failedBefore !== undefined) {
    // Compares failures now with those noted while it ran: 2 before and 3 now reads as unfinished,
    // 2 and 2 as done.
    const [word, look] = (session.failedCount ?? 0) > failedBefore ? ['未完成', 'unfinished'] : ['已完成', ''];
    return html`<span class="when news ${look}" title=${t('你离开后有新结果，点开查看')}>${t(word)}</span>`;
  }
  // The age counts from creation; the last update stands in when no creation time is known.
  return html`<span class="when time">${relTime(session.createdAt || session.updatedAt)}</span>`;
}
