import { S } from '../../chat-state.ts';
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
  const { showChanges } = await import('./diff-viewer.ts');
  await showChanges({ ...target, sessionId: target.sessionId ?? S.sessionId, turnId: target.turnId ?? '' });
  return true;
}

export async function closeDiff(): Promise<void> {
  const { closeChanges } = await import('./diff-viewer.ts');
  closeChanges();
}

/** Lets the reader see what the turn of a bubble changed. Without a turn's id the comparison says that there is none. */
export function attachChangeButton(bubble: HTMLElement, turnId = ''): HTMLElement | undefined {
  const actions = bubble.querySelector<HTMLElement>('.msg-actions');
  if (!actions) return undefined;
  const button = actions.querySelector<HTMLElement>('.msg-changes') ?? newButton('msg-changes', '改动');
  button.ariaLabel = '查看这一轮改了哪些文件';
  button.title = '看这一轮改了哪些文件、具体哪几行（只按 id 取数，页面上不出现绝对路径）';
  if (turnId) button.dataset.turnId = turnId;
  if (!button.isConnected || button.parentElement !== actions) actions.append(button);
  return button;
}

/** Says under an answer how many files its turn changed. */
export function attachChangeRow(
  bubble: HTMLElement,
  { turnId, count }: { turnId?: string; count?: number },
): HTMLElement | undefined {
  if (!turnId || !count || count < 0) return undefined;
  const row = bubble.querySelector<HTMLElement>('.change-row') ?? newRow(bubble);
  row.querySelector('span')!.textContent = `本轮改动 ${count} 个文件`;
  row.querySelector('button')!.dataset.turnId = turnId;
  return row;
}

function newRow(bubble: HTMLElement): HTMLElement {
  const row = document.createElement('div');
  row.className = 'change-row';
  row.role = 'group';
  row.ariaLabel = '本轮改动';
  const button = newButton('change-compare small', '对比');
  button.title = '在页内对比这一轮改动（左文件列表 / 右 unified diff）';
  row.append(document.createElement('span'), button);
  const actions = bubble.querySelector('.msg-actions');
  bubble.insertBefore(row, actions?.parentElement === bubble ? actions : null);
  return row;
}

function newButton(className: string, text: string): HTMLElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.className = className;
  button.textContent = text;
  return button;
}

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
    attachChangeButton,
    attachChangeRow,
    parseUnified,
    statusLabel,
    statusHint,
    statTextOf,
    sizeTextOf,
    CHANGE_STATUS_LABEL,
    CHANGE_STATUS_HINT,
  },
});
