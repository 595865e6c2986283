/*
 * Keeps the list of files that a session has produced and draws it in the dock. `loadArts`, the
 * change of session and a refused clean-up write to `files`, `listHtml` reads it, and a `redraw`
 * follows each change. The tab's badge is set from the same results, so it also tells of an empty
 * list or a failed read.
 */
import { html, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { SessionArtifactRow } from '#contracts/sessions';
import { clockTime, failureText, latest, mount } from '#kit';
import { sessionArtifacts } from '../../data/chat/sessions.ts';
import { S } from '../chat-state.ts';
import { openArtifactPreview } from '../messages/artifacts/artifact-preview.ts';
import { dedupeArts, kindOf, SOURCES } from '../messages/artifacts/artifact-records.ts';
import { $, fmtSize } from '../messages/index.ts';
import { dock } from './dock-state.ts';
import { setBadge } from './dock-tabs.ts';

/** The files of the session as the tab shows them. `notice` stands in place of the list. */
const files = { rows: [] as SessionArtifactRow[], loading: false, error: '', notice: '' };
/**
 * Each call gives a new signal and aborts the one before, so a slow reply can't write over what a
 * later read has found.
 */
const newest = latest();
let redraw = () => {};

/** Lists what the session's turns have made. It is read when the tab is shown and when a turn has made something. */
export function initSessionFiles(): void {
  const list = $('artsList');
  if (!list) return;
  redraw = mount(list, listHtml);
  $('artsRefresh')?.addEventListener('click', () => void loadArts());
  for (const [id, mode] of [
    ['artsClear', 'all'],
    ['artsClearBroken', 'broken'],
  ] as const) {
    $(id)?.addEventListener('click', () => void openArtsClear(mode));
  }
  window.addEventListener('davudov:session-changed', () => {
    newest(); // what is on its way belongs to the session before
    // The old rows must go too: `listHtml` prefers rows to the loading text, so they would be
    // shown under the new session while it is read.
    Object.assign(files, { rows: [], loading: false, error: '', notice: '切到「本会话」查看' });
    setArtsBadge(0);
    // `loadArts` runs at once up to its first await and replaces the notice that was just set.
    // With another tab shown the notice stays until this one is entered.
    if (dock.tab === 'arts') void loadArts();
    redraw();
  });
  window.addEventListener('davudov:artifacts-updated', () => dock.tab === 'arts' && void loadArts());
}

async function openArtsClear(mode: 'all' | 'broken'): Promise<void> {
  const { sessionId } = S;
  if (!sessionId) {
    files.notice = '还没有会话，没有可清理的成果记录。';
    return redraw();
  }
  // The session was taken before this await, so the dialog is about the one in which the button
  // was pressed.
  const { cleanupDialog } = await import('./files-cleanup.ts');
  cleanupDialog(sessionId, mode, loadArts);
}

export async function loadArts(): Promise<void> {
  const { sessionId } = S;
  // Taken before the check for a session, so that a read still on its way is dropped even when
  // there is nothing new to read.
  const signal = newest();
  Object.assign(files, { error: '', notice: '', loading: sessionId !== '' });
  if (!sessionId) {
    Object.assign(files, { rows: [], notice: '还没有会话。先发一条提问，再回来看成果。' });
    setArtsBadge(0);
    return redraw();
  }
  redraw();
  const reply = await sessionArtifacts(sessionId);
  if (signal.aborted) return;
  files.loading = false;
  // A failed read keeps the former rows. The error hides them, and they come back as soon as the
  // next read clears it.
  if (reply.ok) files.rows = reply.data?.artifacts ?? [];
  else files.error = failureText(reply, '读取失败', '网关不可达，稍后重试');
  setArtsBadge(files.rows.length, files.error);
  redraw();
}

function setArtsBadge(count: number, error = ''): void {
  if (error) setBadge('arts', { text: '失败', title: error });
  else if (count) setBadge('arts', { text: `${count} 个`, title: `本会话共 ${count} 个成果` });
  else setBadge('arts', { text: '空', title: '本会话还没有成果', look: 'empty' });
}

/**
 * The order decides what is seen: a notice or an error hides the rows, and rows hide the loading
 * text, so reading again doesn't empty the list.
 */
function listHtml(): unknown {
  const { rows, loading, error, notice } = files;
  if (notice) return noteHtml(notice);
  if (error) return noteHtml(html`${error} <button type="button" class="small" @click=${loadArts}>重试</button>`);
  if (rows.length) return repeat(rows, ({ id }) => id, rowHtml);
  if (loading) return noteHtml('加载中…');
  return noteHtml(html`本会话还没有成果。<br>让它生成报告、图片、表格或压缩包后，这里会自动出现。`);
}

function noteHtml(text: unknown): TemplateResult {
  return html`<p class="hint">${text}</p>`;
}

function rowHtml(row: SessionArtifactRow): TemplateResult {
  const { id, name, relPath, kind, size, source, turn, at } = row;
  const { badge, label } = kindOf(row);
  const open = () => {
    // The row goes through `dedupeArts` as a list of one. If nothing comes out, the click has no
    // effect.
    const [card] = dedupeArts([{ id, name, relPath, kind, size, source } as Parameters<typeof dedupeArts>[0][0]]);
    if (card) openArtifactPreview(card);
  };
  return html`<button type="button" class="file-row" title=${relPath || name} @click=${open}>
    <span class="art-badge" aria-hidden="true">${badge}</span>
    <span class="grow">
      <span class="cut">${name}</span>
      <span class="hint">${label} · ${fmtSize(size)} · <b>${SOURCES[source]?.label ?? '生成'}</b> · 第${turn || 1}轮 · ${at ? clockTime(at) : '—'}</span>
    </span>
  </button>`;
}
