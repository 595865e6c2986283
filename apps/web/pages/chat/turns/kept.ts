import { store, tabStore } from '#kit';
import { S, sessionKey } from '../chat-state.ts';
import { $ } from '../messages/index.ts';

// What the tab keeps of a chat that the gateway can't give back: a turn that has no session yet, and unsent words.

const JOB_KEY = 'davudov.chat.job';
const UNSENT_KEY = 'davudov.chat.unsent';
/** What was sent last, and when: the same text a moment later is a double click. */
export const LAST_SEND_KEY = 'davudov.lastSend';
const draftKey = () => `davudov.chat.draft.${sessionKey()}`;
/** Under which key it lies now. */
let keptAs = '';

/** The first turn of a new chat may wait for minutes before its session has a name. A reload finds it by its job. */
export function keepJob(id: string): void {
  if (S.sessionId) return;
  tabStore.set(JOB_KEY, id);
  settleIn();
}

export function keptJob(): string {
  return tabStore.get(JOB_KEY) ?? '';
}

export function forgetJob(): void {
  tabStore.remove(JOB_KEY);
}

/** The turn failed for want of a key: its question comes back once the user has seen to that. */
export function keepUnsent(question: string): void {
  tabStore.set(UNSENT_KEY, question);
  store.remove(LAST_SEND_KEY); // however soon he sends it again, he means it
}

export function forgetUnsent(): void {
  tabStore.remove(UNSENT_KEY);
}

/** New work begins with nothing of the last one, but for a question that could not be asked. */
export function clearKept(): void {
  forgetJob();
  const unsent = tabStore.get(UNSENT_KEY);
  if (unsent) tabStore.set(draftKey(), unsent);
  else tabStore.remove(draftKey());
  forgetUnsent();
}

/**
 * Puts back what was being written in this session, or else offers a question. From now on each word is kept: a window may
 * close without warning.
 */
export function keepDraft(question = ''): void {
  const input = $('input') as HTMLTextAreaElement;
  keptAs = draftKey();
  input.value ||= tabStore.get(keptAs) || question;
  if (input.value) settleIn();
  else input.addEventListener('input', settleIn, { once: true });
  keepWords(); // some were written before this script ran
  input.addEventListener('input', keepWords);
  window.addEventListener('pagehide', keepWords);
}

/** What stands in the composer now. A new chat's words move along when its session gets a name. */
export function keepWords(): void {
  const { value } = $('input') as HTMLTextAreaElement;
  if (keptAs !== draftKey()) tabStore.remove(keptAs);
  keptAs = draftKey();
  if (value.trim()) tabStore.set(keptAs, value);
  else tabStore.remove(keptAs);
}

/** The page holds something now. A reload must go on with it, not begin new work once more. */
function settleIn(): void {
  const address = new URL(location.href);
  if (!address.searchParams.has('new')) return;
  address.searchParams.delete('new');
  history.replaceState(null, '', address);
}
