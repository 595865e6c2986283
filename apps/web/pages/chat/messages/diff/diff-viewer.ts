/*
 * Shows in one layer the files that a turn changed and the lines of the active one. `showChanges`
 * reads the list, `loadDiff` one file of it, and `renderDiff` parses and shows that file.
 * Everything but the lines is kept in `state` and drawn by lit through `draw`; the lines go by
 * hand into `view`, an element that the template merely contains. After each wait for data the
 * signal taken before it decides whether the reply may still be shown.
 */
import { html, nothing, render, type TemplateResult } from 'lit';
import type { ChangeDiff, ChangeRow } from '#contracts/outcomes';
import { type Layer, latest, layer } from '#kit';
import { changeDiff, turnChanges } from '../../../data/chat/changes.ts';
import { copy } from '../copy.ts';
import { drawHunks } from './diff-rows.ts';
import { isText, sizeTextOf, statTextOf, statusHint, statusLabel } from './diff-texts.ts';
import { type DiffHunk, parseUnified } from './parse-unified.ts';

export interface DiffTarget {
  sessionId: string;
  turnId: string;
  /** The file to begin with; the first when not given. */
  changeId?: string;
  title?: string;
}

const COPIED_MS = 1500;
const ONLY_NAMED: Record<string, string> = {
  binary: '图片 / PDF / 压缩包 / Office 文件的内容无法按行比较；文件本身已变化。',
  too_large: '超过 256 KB 的文件只列出变化，不在页面上展开正文。',
};

/**
 * Copied shallowly for each opening, so the two arrays here are shared by all copies: put a new
 * array into `state`, never push to the old one.
 */
const CLOSED = {
  title: '',
  /** What stands under the title. */
  sub: '正在读取…',
  files: [] as ChangeRow[],
  active: undefined as ChangeRow | undefined,
  /** The active file's, once it is there. */
  diff: undefined as ChangeDiff | undefined,
  hunks: [] as DiffHunk[],
  hunkIndex: 0,
  copied: false,
};

/**
 * The module has one state, one layer and one view, so there is one comparison at a time.
 */
let state = { ...CLOSED };
let overlay: Layer | undefined;
/** Where the lines stand. It is filled bit by bit, beside the drawing of the rest. */
let view: HTMLElement;
const newest = latest();

/** Shows what a turn changed, file by file. */
export async function showChanges({ sessionId, turnId, changeId, title }: DiffTarget): Promise<void> {
  // The former layer is closed first, and `state` and `view` are made anew before the next one,
  // because `overlayHtml` reads both.
  overlay?.close();
  state = { ...CLOSED, title: title ? `改动对比 · ${title}` : '改动对比' };
  view = document.createElement('div');
  view.className = 'diff-view';
  view.tabIndex = 0;
  overlay = layer({ label: state.title, class: 'diff', focus: '.diff-close', content: overlayHtml, onClose: newest });
  if (!sessionId || !turnId) {
    return showEmpty('这一轮还没有改动记录：改动快照从 0.9.2 开始记录，且只保留最近 3 轮。');
  }
  const signal = newest();
  const changes = await turnChanges(sessionId, turnId);
  // While the list was read the reader may have closed the layer or opened another turn; an
  // aborted signal means that this reply must not touch the state.
  if (signal.aborted) return;
  // No reply at all is a failed read. A reply without files is a valid one and shows its own note,
  // if it has one.
  if (!changes) return showEmpty('改动列表读取失败（服务端不可达或会话已删除）。');
  state.files = changes.files ?? [];
  // An id that is not in the list falls back to the first file; an empty list leaves `first`
  // undefined.
  const first = state.files.find((file) => file.changeId === changeId) ?? state.files[0];
  if (!first) return showEmpty(changes.note || '这一轮没有可对比的改动（快照只保留最近 3 轮）');
  await loadDiff(first);
}

export function closeChanges(): void {
  overlay?.close();
}

/**
 * Only the keys that are given change. A key given as undefined does clear its value, which is how
 * `loadDiff` drops the former diff.
 */
function draw(changes: Partial<typeof state>): void {
  Object.assign(state, changes);
  overlay?.update();
}

/** Puts a sentence in place of the lines. */
function say(text: unknown): void {
  // Rendered into a fresh element, not into `view`: the children of `view` are replaced by hand,
  // which would take away the markers that lit keeps in a container it has rendered to.
  const note = document.createElement('div');
  note.className = 'diff-note';
  render(text, note);
  view.replaceChildren(note);
}

function showEmpty(text: string): void {
  say(text);
  draw({ sub: '没有可对比的改动' });
}

async function loadDiff(active: ChangeRow): Promise<void> {
  const signal = newest();
  // The old lines and hunks go before the request, so that the new file's name never stands over
  // the lines of another, and the buttons are disabled meanwhile.
  view.replaceChildren();
  draw({ active, diff: undefined, hunks: [], sub: '正在读取改动…' });
  const diff = await changeDiff(active.changeId);
  if (signal.aborted) return;
  // The row supplies what the diff does not carry; where both have a field, the diff wins.
  if (diff) return renderDiff({ ...active, ...diff }, signal);
  say('改动内容读取失败（服务端不可达，或这一轮的快照已过期——只保留最近 3 轮）。');
  draw({ sub: '读取失败' });
}

function renderDiff(diff: ChangeDiff, signal: AbortSignal): void {
  const hunks = isText(diff.status) ? parseUnified(diff.unified) : [];
  // The hunks must be in `state` before `scrollToHunk` counts them. For a text file the line given
  // here lasts only when there are no hunks, since `scrollToHunk` replaces it.
  draw({ diff, hunks, sub: isText(diff.status) ? '无行级差异' : statusLabel(diff.status) });
  if (hunks.length) {
    // Not awaited: the sections are made before the first pause in `drawHunks`, so there is
    // already something to scroll to while the lines still come.
    void drawHunks(view, hunks, signal);
    scrollToHunk(0, 'instant');
  } else say(withoutLines(diff));
}

/** Goes to a place that was changed; after the last one comes the first. */
function scrollToHunk(index: number, behavior: ScrollBehavior = 'smooth'): void {
  const count = state.hunks.length;
  // Wraps both ways: with three hunks, -1 gives 2 and 3 gives 0. With no hunks the result would be
  // NaN, so `renderDiff` checks the count first and the buttons are disabled.
  const hunkIndex = (index + count) % count;
  // Set by hand, since lit does not draw the children of `view`.
  for (const [at, block] of [...view.children].entries()) block.classList.toggle('current', at === hunkIndex);
  view.children[hunkIndex]?.scrollIntoView({ block: 'start', behavior });
  draw({ hunkIndex, sub: `第 ${hunkIndex + 1}/${count} 处 · ${summary()}` });
}

function summary(): string {
  // Counts the parsed lines, so the totals are complete even while `drawHunks` is still adding
  // rows.
  const lines = state.hunks.flatMap((hunk) => hunk.lines);
  const count = (kind: string) => lines.filter(({ t }) => t === kind).length;
  const cut = state.diff?.truncated ? ' · 已截断' : '';
  return `${state.hunks.length} 处改动 · +${count('add')} −${count('del')}${cut}`;
}

async function copyCurrent(): Promise<void> {
  // `diff` is there whenever the button is enabled, because `renderDiff` sets it together with the
  // hunks. The path goes on a line of its own before the diff.
  const { relPath, unified } = state.diff!;
  if (!(await copy(`${relPath}\n${unified}`))) return;
  draw({ copied: true });
  setTimeout(() => draw({ copied: false }), COPIED_MS);
}

/**
 * Run again at each update. `view` is put in as the same element each time, so the lines in it
 * survive a redraw.
 */
function overlayHtml(): TemplateResult {
  const idle = state.hunks.length === 0;
  return html`<header class="diff-head">
      <div class="grow">
        <h2 class="cut">${state.title}</h2>
        <div class="muted small" aria-live="polite">${state.sub}</div>
      </div>
      <button type="button" class="small" title="复制当前文件的 diff" ?disabled=${idle} @click=${copyCurrent}>
        ${state.copied ? '已复制' : '复制'}
      </button>
      <button type="button" class="small diff-close" aria-label="关闭（Esc）" @click=${closeChanges}>关闭</button>
    </header>
    <div class="diff-files" role="listbox" aria-label="本轮改动的文件">${state.files.map(fileHtml)}</div>
    <div class="diff-bar">
      ${state.active ? fileBarHtml(state.diff ?? state.active) : nothing}
      <button type="button" class="small" title="跳到上一处改动" ?disabled=${idle}
        @click=${() => scrollToHunk(state.hunkIndex - 1)}>上一处</button>
      <button type="button" class="small" title="跳到下一处改动" ?disabled=${idle}
        @click=${() => scrollToHunk(state.hunkIndex + 1)}>下一处</button>
    </div>
    ${view}
    <footer class="hint">
      只显示本轮改动的行级差异（前后各 3 行上下文）；二进制与超过 256KB 的文件只给状态。快照只保留最近 3 轮。
    </footer>`;
}

function fileHtml(file: ChangeRow): TemplateResult {
  // The active file is found by identity: `active` has to be the very object from `state.files`.
  // The merged copy that `renderDiff` makes goes into `diff` instead.
  const { relPath, status } = file;
  return html`<button type="button" role="option" aria-selected=${file === state.active} @click=${() => loadDiff(file)}>
    <span class="tag ${status}">${statusLabel(status)}</span>
    <span class="grow cut" title=${relPath}>${relPath}</span>
    <span class="muted">${statTextOf(file)}</span>
  </button>`;
}

function fileBarHtml(file: ChangeRow): TemplateResult {
  const tip = file.status === 'added' ? '新增文件：整篇都是新增行' : '修改：红底是删掉的行，绿底是新加的行';
  return html`<div class="grow">
    <div class="cut" title=${state.hunks.length ? tip : file.relPath}>${file.relPath}</div>
    <div class="muted small">${state.diff ? statLine(state.diff) : nothing}</div>
  </div>`;
}

/** How the whole file changed; the line under the title counts what is drawn, which may be less. */
function statLine({ status, add, del, sizeBefore, sizeAfter }: ChangeDiff): string {
  // The old size is worth naming only when both sizes are known and differ, whether the file grew
  // or shrank.
  const grown = status === 'modified' && sizeBefore !== null && sizeAfter !== null && sizeBefore !== sizeAfter;
  // Parts that do not apply are false or empty and are filtered out, so no separator is left over.
  // A modified file with 3 added lines and 1 deleted line ends in `+3 −1`.
  const parts = [
    statusLabel(status),
    sizeTextOf(sizeAfter),
    grown && `原 ${sizeTextOf(sizeBefore)}`,
    isText(status) && Number.isFinite(add) && Number.isFinite(del) && `+${add} −${del}`,
  ];
  return parts.filter(Boolean).join(' · ');
}

/** What to say of a file without lines to show. */
function withoutLines(diff: ChangeDiff): unknown {
  const { status, after } = diff;
  // A text file gets here when parsing gave no hunk. An added one without content is called empty,
  // any other just has no lines to show.
  if (isText(status)) {
    return status === 'added' && !after ? '新增了一个空文件（没有内容行）。' : '这个文件没有可显示的行级差异。';
  }
  return html`<p><b>${statusHint(diff) || statusLabel(status)}</b></p><p>${ONLY_NAMED[status]}</p>`;
}
