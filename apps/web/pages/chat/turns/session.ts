import { tellShell } from '#kit';
import { announce, S, sessionKey, setSession } from '../chat-state.ts';
import { migrateCache } from '../history/chat-cache.ts';
import { sessionUrl } from '../messages/index.ts';
import { migrateChoices } from '../modes/chat-modes.ts';
import { migrateQueue } from '../queue/queue.ts';
import { forgetJob } from './kept.ts';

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
  tellShell({ type: 'davudov:session', id, title: S.lastUserText }, location.origin);
  announce('session-changed', { sessionId: id });
}
