import { tellShell } from '#kit';
import { announce, S, sessionKey, setSession } from '../chat-state.ts';
import { migrateCache } from '../history/chat-cache.ts';
import { sessionUrl } from '../messages/index.ts';
import { migrateChoices } from '../modes/chat-modes.ts';
import { migrateQueue } from '../queue/queue.ts';
import { forgetJob } from './kept.ts';

const GONE_MS = 30_000;
/**
 * Another page is on its way, and the frame must not take this session for the one it shows. Where only a file is fetched,
 * this page stays, and the frame hears of the session late.
 */
let waitMs = 0;
window.addEventListener('beforeunload', () => {
  waitMs = GONE_MS;
});

/** The gateway named the session of this page, or goes on under a new name: everything kept for it moves along. */
export function adoptSession(id: string): void {
  if (!id) return;
  const address = sessionUrl(location.href, id);
  if (address && address !== location.pathname + location.search + location.hash) {
    history.replaceState(null, '', address);
  }
  if (id === S.sessionId) return;
  const before = sessionKey();
  migrateCache(before, id);
  migrateQueue(before, id);
  migrateChoices(before, id);
  setSession(id);
  forgetJob();
  const tell = () => tellShell({ type: 'davudov:session', id, title: S.lastUserText }, location.origin);
  if (waitMs) setTimeout(tell, waitMs);
  else tell();
  announce('session-changed', { sessionId: id });
}
