/*
 * Ties the messages of a conversation to the comparison of their changes. A turn id and a file
 * count are stored on the bubble through `change`; the two templates put the id on their buttons,
 * and one click listener reads it back and opens the viewer.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { S } from '../../chat-state.ts';
import { type Bubble, byElement, change } from '../bubble.ts';
import {
  CHANGE_STATUS_HINT,
  CHANGE_STATUS_LABEL,
  sizeTextOf,
  statTextOf,
  statusHint,
  statusLabel,
} from './diff-texts.ts';
import type { DiffTarget } from './diff-viewer.ts';
import { parseUnified } from './parse-unified.ts';

export { CHANGE_STATUS_HINT, CHANGE_STATUS_LABEL, parseUnified, sizeTextOf, statTextOf, statusHint, statusLabel };

/** Opens the comparison of what a turn changed, of the current session when none is named. */
export async function openDiff(target: Partial<DiffTarget> = {}): Promise<boolean> {
  // The viewer is imported on demand. Later calls get the same module, and so the same open layer
  // that `closeDiff` has to close.
  const { showChanges } = await import('./diff-viewer.ts');
  // An empty turn id is passed on as it is: the viewer then shows a sentence and fetches nothing.
  await showChanges({ ...target, sessionId: target.sessionId ?? S.sessionId, turnId: target.turnId ?? '' });
  return true;
}

export async function closeDiff(): Promise<void> {
  const { closeChanges } = await import('./diff-viewer.ts');
  closeChanges();
}

/** Lets the reader see what a turn changed. Without its id the comparison says that there is none. */
export function attachChangeButton(bubble: Bubble, turnId = ''): void {
  // A call without an id keeps the one that the bubble already has.
  change(bubble, { turnId: turnId || bubble.turnId || '' });
}

/** Says under an answer how many files its turn changed. */
export function attachChangeRow(bubble: Bubble, { turnId, count }: { turnId?: string; count?: number }): void {
  // A count of 0 changes nothing on the bubble, so a row that it already has stays.
  if (turnId && count && count > 0) change(bubble, { turnId, changes: count });
}

export function changeButton(turnId: string): TemplateResult {
  return html`<button type="button" class="msg-changes" aria-label="查看这一轮改了哪些文件"
    title="看这一轮改了哪些文件、具体哪几行（只按 id 取数，页面上不出现绝对路径）"
    data-turn-id=${turnId || nothing}>改动</button>`;
}

export function changeRow({ turnId, changes }: Bubble): TemplateResult | typeof nothing {
  // No row for a missing count, nor for 0.
  if (!changes) return nothing;
  return html`<div class="change-row" role="group" aria-label="本轮改动">
    <span>本轮改动 ${changes} 个文件</span>
    <button type="button" class="change-compare small" title="在页内对比这一轮改动（左文件列表 / 右 unified diff）"
      data-turn-id=${turnId || nothing}>对比</button>
  </div>`;
}

// One listener on the document serves buttons that are drawn later too. The `?.` lets the module
// load where there is no document, as in the tests.
globalThis.document?.addEventListener('click', (event) => {
  const { target } = event;
  const button = target instanceof Element && target.closest<HTMLElement>('.msg-changes, .change-compare');
  if (!button) return;
  event.preventDefault();
  void openDiff({ turnId: button.dataset.turnId });
});

// For the browser's console.
Object.assign(globalThis, {
  DavudovDiff: {
    openDiff,
    closeDiff,
    attachChangeButton: byElement(attachChangeButton),
    attachChangeRow: byElement(attachChangeRow),
    parseUnified,
    statusLabel,
    statusHint,
    statTextOf,
    sizeTextOf,
    CHANGE_STATUS_LABEL,
    CHANGE_STATUS_HINT,
  },
});
