import { store, tellShell } from '#kit';
import { desktopBridge } from '../client/index.ts';

// Tells a user who has looked away that a turn is over: once, and only where he had to wait for it.

/** The settings page has a switch for it. */
export const NOTIFY_KEY = 'davudov.notify.done';
export const NOTIFY_MIN_MS = 30_000;
export const NOTIFY_GAP_MS = 60_000;
export const NOTIFY_TITLE = 'Tarnello';

interface EndedTurn {
  title: string;
  ok: boolean;
  /** The user has stopped it. */
  stopped: boolean;
  /** Empty while the session has no name yet. */
  sessionId: string;
  elapsedMs: number;
}

/** When each session last had a notification. */
const told = new Map<string, number>();

export function resetNotifyThrottle(): void {
  told.clear();
}

export function notifyEnabled(): boolean {
  return store.get(NOTIFY_KEY) !== '0';
}

export function writeNotifyEnabled(on: boolean): boolean {
  store.set(NOTIFY_KEY, on ? '1' : '0');
  return on;
}

export function pageState(): { hidden: boolean; focused: boolean } {
  return { hidden: document.hidden, focused: document.hasFocus() };
}

/** `lastAt`: when the session last had a notification. */
export function shouldNotify({
  enabled = true,
  hidden = true,
  focused = false,
  lastAt = 0,
  now = Date.now(),
  elapsedMs = 0,
} = {}): boolean {
  const watched = !hidden && focused;
  return enabled && !watched && now - lastAt >= NOTIFY_GAP_MS && elapsedMs >= NOTIFY_MIN_MS;
}

export function notifyBody(title: string, ok: boolean, stopped: boolean): string {
  const end = ok ? '任务已完成' : stopped ? '任务已停止' : '任务失败';
  return `${end}：${title.trim() || '本轮任务'}`;
}

/** True when the user was told. On the desktop its host does that, and looks at its own window first. */
export function notifyDone(turn: EndedTurn, now = Date.now(), enabled = notifyEnabled()): boolean {
  const { sessionId, elapsedMs } = turn;
  const lastAt = told.get(sessionId) ?? 0;
  if (!shouldNotify({ enabled, ...pageState(), lastAt, now, elapsedMs })) return false;
  const done = tellDesktop(turn) || showInBrowser(turn);
  if (done) told.set(sessionId, now);
  return done;
}

function tellDesktop({ title, ok, stopped, sessionId }: EndedTurn): boolean {
  try {
    const notify = desktopBridge()?.notify;
    notify?.done({ title, sessionId, ok, stopped });
    return notify !== undefined;
  } catch {
    return false;
  }
}

/** Only where the user has allowed it: the page never asks. */
function showInBrowser({ title, ok, stopped, sessionId }: EndedTurn): boolean {
  if (globalThis.Notification?.permission !== 'granted') return false;
  try {
    const tag = `davudov-done-${sessionId || 'new'}`;
    const notice = new Notification(NOTIFY_TITLE, { body: notifyBody(title, ok, stopped), tag });
    notice.onclick = () => {
      window.focus();
      // Without the session's name the frame would begin a new chat.
      tellShell({ type: 'davudov:goto', view: 'chat', ...(sessionId ? { session: sessionId } : {}) });
      notice.close();
    };
    return true;
  } catch {
    return false; // the system refused
  }
}
