import { latest } from '#kit';
import { $ } from '../../client/index.ts';
import { loadSessions } from '../../data/chat/sessions.ts';
import { shown, takeTitle, writeTitle } from '../navigate.ts';
import { isRunning, list, paintSessions, takeList } from './list-state.ts';

const SOME = 40;
const ALL = 200;
const POLL_MS = 5000;
const BUSY_POLL_MS = 2000;
const SEARCH_PAUSE_MS = 200;

const newest = latest();
let asking = 0;
let busy = false;
let gatewayTurned: () => void = () => {};

/** The chat page says that it sends or follows a turn: its session changes faster. */
export function setChatBusy(now: boolean): void {
  busy = now;
  void renderSessions();
}

/** Fetches the list and paints it. */
export async function renderSessions(): Promise<void> {
  const signal = newest();
  const query = $<HTMLInputElement>('sessSearch').value.trim();
  const limit = query || list.folders.length ? ALL : SOME;
  asking++;
  const reply = await loadSessions(limit, query, signal);
  asking--;
  if (signal.aborted) return;
  const turned = reply.ok === (list.state === 'unavailable');
  if (reply.ok) {
    takeList(reply.data, query, shown.session);
    for (const { id, title } of list.rows) if (title) takeTitle(id, title);
    writeTitle();
  } else list.state = 'unavailable';
  paintSessions();
  if (turned) gatewayTurned();
  // Folders may hold older sessions than the first answer had room for.
  if (limit === SOME && list.folders.length && list.rows.length >= SOME) await renderSessions();
}

/** `onTurn` is called when the gateway stops answering, and when it answers again. */
export function startSessions(onTurn: () => void): void {
  gatewayTurned = onTurn;
  bindSearch();
  void renderSessions();
  setInterval(poll, POLL_MS);
  setInterval(() => (busy || list.running.size) && poll(), BUSY_POLL_MS);
  setInterval(() => list.state === 'ready' && list.rows.some(isRunning) && paintSessions(), 1000);
}

/** A slow answer is waited for: asking again would only throw it away. */
function poll(): void {
  if (!asking) void renderSessions();
}

function bindSearch(): void {
  const box = $<HTMLInputElement>('sessSearch');
  const clear = $('sessSearchClear');
  let pause: number | undefined;
  const search = (wait: number) => {
    clear.hidden = !box.value;
    clearTimeout(pause);
    pause = window.setTimeout(renderSessions, wait);
  };
  box.addEventListener('input', () => search(SEARCH_PAUSE_MS));
  clear.addEventListener('click', () => {
    box.value = '';
    box.focus();
    search(0);
  });
}
