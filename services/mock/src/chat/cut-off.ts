import { randomUUID } from 'node:crypto';
import { titleForUserMessage } from '../chat-display.ts';
import { splitUserText } from '../chat-marks.ts';
import { sessionFolders } from '../store/agent-files.ts';
import { type ImportedSession, readSession, versionOf } from '../store/import.ts';
import { type ChatStore, INTERRUPTED_TEXT } from '../store/index.ts';

/**
 * A new chat whose first turn was cut off before the agent runtime had named the session would be in no list. It gets
 * its session here, so that the user finds the question again. `dir` holds the session files of the agent runtime;
 * `alone`: no other gateway uses the store, so that whatever still runs in it was cut off. Gives the number of chats.
 */
export async function listCutOff(store: ChatStore, { dir, alone }: { dir: string; alone: boolean }): Promise<number> {
  let listed = 0;
  for (const pending of await store.pendingSessions()) {
    const [question, answer] = await store.getMessages(pending, { limit: 2 });
    const isCutOff = answer?.error === INTERRUPTED_TEXT || (alone && (!answer || answer.status === 'running'));
    if (!question || !isCutOff) continue;
    const text = splitUserText(question.text).text;
    const id = (await agentSessionOf(store, dir, question.at, text)) ?? `session-${randomUUID()}`;
    const title = titleForUserMessage({ userText: text, attachments: question.attachments, message: '' });
    await store.moveSession(pending, id);
    await store.upsertSession({ id, title, at: question.at });
    listed++;
  }
  return listed;
}

/**
 * The session that the agent runtime had begun for a question when the gateway was killed. With its id the chat goes on
 * where it was, and is not taken over a second time from its file.
 */
async function agentSessionOf(store: ChatStore, dir: string, askedAt: number, text: string): Promise<string | null> {
  const found: ImportedSession[] = [];
  for (const folder of sessionFolders(dir)) {
    const changedAt = versionOf(folder.file)?.at ?? 0;
    const session = changedAt < askedAt ? null : await readSession(folder, changedAt);
    if (!session || session.isSubagent || session.createdAt < askedAt) continue;
    if ((await store.getMessages(session.id, { limit: 1 })).length === 0) found.push(session);
  }
  found.sort((a, b) => a.createdAt - b.createdAt);
  const holds = ({ messages: [first] }: ImportedSession) => first?.text.includes(text);
  return (found.find(holds) ?? found.find(({ messages }) => messages.length === 0))?.id ?? null;
}
