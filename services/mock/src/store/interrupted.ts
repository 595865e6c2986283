import { randomUUID } from 'node:crypto';
import { titleForUserMessage } from '../chat-display.ts';
import { splitUserText } from '../chat-marks.ts';
import { PENDING_PREFIX, type StoreBackend } from './records.ts';

/**
 * A new session's first turn that was cut off before the agent runtime had named the session would be in no list. It
 * gets a session of its own, so that the user finds the question again.
 */
export function listInterrupted(store: StoreBackend, messageId: number, now: number): void {
  const from = store.getMessage(messageId)?.sessionId ?? '';
  if (!from.startsWith(PENDING_PREFIX)) return;
  const [question] = store.getMessages(from, { limit: 1 });
  const id = `session-${randomUUID()}`;
  store.moveSession(from, id, now);
  const { text = '', attachments = [], at = now } = question ?? {};
  const title = titleForUserMessage({ userText: splitUserText(text).text, attachments, message: '' });
  store.upsertSession({ id, title, appId: '', mode: '', cwd: '', at, source: 'local' });
}
