import { html, nothing, render } from 'lit';
import type { ReplyModeChoice } from '#contracts/settings';
import { store } from '#kit';
import { replyModes } from '../../data/chat/chat.ts';
import { S, sessionKey } from '../chat-state.ts';
import { syncSkillsUi } from '../composer/chat-skills.ts';
import { type Popup, popup } from '../controls/popup.ts';
import { $ } from '../messages/index.ts';

type ModeRow = Pick<ReplyModeChoice, 'id' | 'label'> & { desc?: string };

/** How the agent answers: what the page accepts and calls them, in the order of their keys. */
export const REPLY_MODES: readonly ModeRow[] = [
  { id: 'standard', label: '标准' },
  { id: 'brief', label: '极简' },
  { id: 'plan', label: '方案' },
  { id: 'build', label: '创造' },
];

const USUAL = REPLY_MODES[0]!;
const modeOf = (id: string | null) => REPLY_MODES.find((mode) => mode.id === id) ?? USUAL;
const storeKey = (sessionId: string) => `davudov.mode.${sessionKey(sessionId)}`;

let rows = REPLY_MODES;
let menu: Popup | undefined;

export const openModeMenu = () => menu?.open();
export const closeModeMenu = () => menu?.close();

export function readMode(sessionId = S.sessionId): string {
  return modeOf(store.get(storeKey(sessionId))).id;
}

/** The session got another name: the mode that the composer shows goes along. */
export function migrateMode(from: string, to: string): void {
  store.remove(storeKey(from));
  store.set(storeKey(to), S.chosen.mode);
}

/** Answers follow this mode from the next turn on. */
export function applyMode(sessionId: string, id: string, { persist = true } = {}): void {
  const mode = modeOf(id);
  S.chosen.mode = mode.id;
  if (persist) store.set(storeKey(sessionId), mode.id);
  const label = $('modeLabel');
  if (label) label.textContent = mode.label;
  const button = $('modeBtn');
  if (button) button.dataset.mode = mode.id;
  syncSkillsUi();
  drawRows();
}

/** Draws the menu from the gateway's list, or from the page's own where there is none. */
export function renderModeMenu(modes?: readonly ModeRow[]): void {
  rows = Array.isArray(modes) && modes.length > 0 ? modes : REPLY_MODES;
  drawRows();
}

function drawRows(): void {
  const list = $('modeMenu');
  if (list) render(rows.map(rowOf), list);
}

function rowOf({ id, label, desc }: ModeRow): unknown {
  const pick = () => {
    applyMode(S.sessionId, id);
    closeModeMenu();
  };
  return html`<button type="button" role="option" data-mode=${id} aria-selected=${id === S.chosen.mode} @click=${pick}>
    <b>${label}</b>${desc ? html`<span class="picker-note">${desc}</span>` : nothing}
  </button>`;
}

export async function initMode(): Promise<void> {
  const [wrap, button, list] = [$('modeWrap'), $('modeBtn'), $('modeMenu')];
  if (wrap && button && list) menu = popup(wrap, button, list);
  const reply = await replyModes();
  renderModeMenu(reply.data?.modes);
}
