/*
 * Rebuilds a session's conversation for the page, or as a download. For the page the chat store is
 * asked first, and the agent runtime's file steps in when no messages come back; the file also
 * supplies a missing title and the frame counts. Both routes end in the same reply shape, and
 * `source` tells which one was taken. The download reads the runtime's file alone and leaves its
 * texts as they are. A session that can't be found is refused with `session_not_found`.
 */
import { Refusal } from '#common';
import type { MessageRow, ReplayMessage, SessionReplay, SessionRow, TokenUsage } from '#contracts/sessions';
import { displayUserText, extractAttachments, normalizeAttachments } from '../chat-display.ts';
import { splitUserText } from '../chat-marks.ts';
import { splitPlan } from '../chat-plan.ts';
import { type Spoken, spokenIn, tokensUsed } from '../store/agent-files.ts';
import { withChatStore } from '../store/index.ts';
import { type EngineSessionRow, findAgentSession, readAgentSession } from './agent-sessions.ts';
import { restoreArtifacts } from './restore.ts';

/** The history of a session: from the database, else from the agent runtime's file. */
export async function replaySession(id: string): Promise<SessionReplay> {
  const { session, messages } = await readStored(id);
  // The runtime's file is searched only when messages or title are missing. A stored session with
  // both therefore reports 0 frames and 0 bad frames.
  const file = messages.length && session?.title ? null : await findAgentSession(id);
  // Messages decide, not the session row: a stored title without any message still leads to the
  // file, or to the refusal.
  if (!messages.length) return replayFile(file ?? unknownSession());
  return {
    id,
    title: session?.title || file?.title || '',
    frames: file?.frames ?? 0,
    badFrames: file?.badFrames ?? 0,
    usage: sumOf(messages.map(usageOf)),
    source: 'db',
    messages: messages.map(replayMessage).filter((message) => message !== null),
  };
}

async function readStored(id: string): Promise<{ session: SessionRow | null; messages: MessageRow[] }> {
  const stored = await withChatStore('/sessions/:id', '读取会话库失败（回退到 DSH 解析）', async (store) => {
    // `newest` matters for long sessions: of 2003 stored messages the reply holds the last 2000,
    // still oldest first.
    const messages = await store.getMessages(id, { newest: true });
    const session = await store.getSession(id);
    return { session, messages: await restoreArtifacts(store, id, messages) };
  });
  // An empty result instead of an error is what lets replaySession go on to the file.
  return stored ?? { session: null, messages: [] };
}

function usageOf({ tokensIn, tokensOut }: MessageRow): TokenUsage {
  // Counts may be null, and one null would otherwise spoil the sums: 7 in and null out give a
  // total of 7.
  const [input, output] = [tokensIn ?? 0, tokensOut ?? 0];
  return { input, output, total: input + output };
}

function sumOf(used: TokenUsage[]): TokenUsage {
  const sum = (field: keyof TokenUsage) => used.reduce((total, one) => total + one[field], 0);
  return { input: sum('input'), output: sum('output'), total: sum('total') };
}

/** A message as the page shows it; null for an answer that says and did nothing. */
function replayMessage(message: MessageRow): ReplayMessage | null {
  const { at, status, error } = message;
  // `status` and `error` are present only when something went wrong, so a reader may test for the
  // key itself.
  const state = status === 'ok' ? { at } : { at, status, error };
  if (message.role === 'user') {
    const { text, goal, schedule } = splitUserText(message.text);
    // Stored attachments win; only when there are none are they parsed from the raw message,
    // before displayUserText has shortened it.
    const attachments = normalizeAttachments(message.attachments);
    return {
      role: 'user',
      text: displayUserText(text),
      attachments: attachments.length ? attachments : extractAttachments(message.text),
      ...state,
      ...(goal ? { goal } : {}),
      ...(schedule ? { source: 'schedule' } : {}),
    };
  }
  const { artifacts, trace, id } = message;
  const { plan, text } = splitPlan(message.text);
  // A failed answer stays even when empty, because its error has to be shown.
  if (!text && status === 'ok' && !artifacts.length && !trace.length) return null;
  return { role: 'assistant', text, artifacts, ...state, trace, turnId: String(id), ...(plan ? { plan } : {}) };
}

async function replayFile(session: EngineSessionRow): Promise<SessionReplay> {
  const { events, frames, badFrames } = await readAgentSession(session);
  // Usage is summed over the events, not the shown messages, so an answer without text counts too:
  // twice 10 and 5 give 20, 10 and 30.
  const usage = sumOf(events.flatMap((event) => tokensUsed(event) ?? []));
  const messages = spokenIn(events).map(
    ({ role, text }): ReplayMessage =>
      role === 'user'
        ? { role, text: displayUserText(text), attachments: extractAttachments(text) }
        : { role, text, trace: [] },
  );
  return { id: session.id, title: session.title, frames, badFrames, usage, source: 'dsh', messages };
}

/** The agent runtime's own record of a session, whole prompts included, for download. */
export interface SessionExport {
  id: string;
  title: string;
  exportedAt: string;
  frames: number;
  messages: Spoken[];
}

export async function exportSession(id: string): Promise<SessionExport> {
  const session = (await findAgentSession(id)) ?? unknownSession();
  const { events, frames } = await readAgentSession(session);
  const exportedAt = new Date().toISOString();
  return { id: session.id, title: session.title, exportedAt, frames, messages: spokenIn(events) };
}

/**
 * The return type `never` lets the call stand to the right of `??` and leaves a plain session row
 * as the result type.
 */
function unknownSession(): never {
  throw new Refusal('session_not_found');
}
