import { store, tellShell } from '#kit';
import { S, sessionKey, setSession } from '../chat-state.ts';
import { migrateCache } from '../history/chat-cache.ts';
import { sessionUrl } from '../messages/index.ts';
import { migratePlanFlag, syncPlanComposer } from '../plan/chat-plan.ts';
import { migrateQueue } from '../queue/queue.ts';
import { forgetJob } from './kept.ts';

/** What the user chose for a session; each is kept under its prefix and the session's id. */
const CHOICES = ['davudov.skills.', 'davudov.mode.', 'davudov.plugins.'];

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
  for (const prefix of CHOICES) moveChoice(prefix + before, prefix + id);
  migratePlanFlag(before, id);
  setSession(id);
  syncPlanComposer(id);
  forgetJob();
  tellShell({ type: 'davudov:session', id, title: S.lastUserText }, location.origin);
  announce('session-changed', { sessionId: id });
}

function moveChoice(from: string, to: string): void {
  const value = store.get(from);
  if (value === null) return;
  store.set(to, value);
  store.remove(from);
}

/** Tells the other parts of this page. */
export function announce(name: string, detail: Record<string, unknown>): void {
  window.dispatchEvent(new CustomEvent(`davudov:${name}`, { detail }));
}
