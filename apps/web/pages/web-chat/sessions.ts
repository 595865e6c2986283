/*
 * Lists, opens, begins, renames and deletes conversations: the functions ask the server, write the
 * outcome to the shared state, and mostly end by reading the list again so that it follows the
 * server. Opening and beginning take their signal from `newestPlace`, list reads from
 * `newestList`; a reply whose signal is aborted by then is dropped. An answer still pending on the
 * server is polled for under the signal that opened its conversation.
 */
import type { WebChatConversation } from '#contracts/web-chat';
import { latest } from '#kit';
import {
  beginWebChat,
  deleteWebChat,
  renameWebChat,
  webChatFault,
  webChatSession,
  webChatSessions,
} from '../data/chat/web-chat.ts';
import { focusQuestion, focusRow, scrollToEnd } from './places.ts';
import { type Bubble, change, hint, newestPlace, readNewest, state } from './state.ts';

const NO_ANSWER = '（没有拿到回复）';
const newestList = latest();
const ARMED_MS = 5000;
/** How often the page looks for an answer that it didn't ask for itself. */
const LOOK_MS = 2000;
let disarm: ReturnType<typeof setTimeout> | undefined;

export async function loadSessions(): Promise<void> {
  const signal = newestList();
  const reply = await webChatSessions(signal);
  if (signal.aborted) return;
  if (reply.ok) change({ sessions: reply.data.sessions, listFault: '' });
  else change({ listFault: webChatFault(reply, '会话列表读取失败') });
}

export async function openSession(id: string): Promise<void> {
  // While an answer is pending the open conversation must stay: `ask` adds the answer to whatever
  // bubbles are in `state` when it arrives.
  if (!id || state.sending) return;
  const signal = newestPlace();
  const reply = await webChatSession(id, signal);
  if (signal.aborted) return;
  if (!reply.ok) {
    hint(webChatFault(reply, '打开会话失败'), true);
    return loadSessions();
  }
  change({ currentId: reply.data.id, listOpen: false });
  showMessages(reply.data);
  focusQuestion();
  if (reply.data.answering) void awaitAnswer(id, signal);
}

function showMessages({ messages: stored, answering }: WebChatConversation): void {
  const messages = stored.map((message) => ({ ...message, failed: message.status === 'failed' }));
  // A failed message shows its own text if it has one, else the stored error, else the fixed
  // phrase.
  const bubbles: Bubble[] = messages.map(({ role, text, failed, error }) => ({
    role,
    failed,
    text: failed ? text || error || NO_ANSWER : text,
  }));
  // the service has ended meanwhile, or couldn't store what came
  if (bubbles.at(-1)?.role === 'user' && !answering) bubbles.push({ role: 'assistant', text: NO_ANSWER, failed: true });
  // Failed messages stay visible but are kept from the model. A question whose answer failed
  // remains in the context, so `retryLast` can ask it again.
  change({
    context: messages.filter(({ failed }) => !failed).map(({ role, text }) => ({ role, content: text })),
    bubbles,
  });
  hint(answering ? '思考中…' : '');
  scrollToEnd();
}

/** The question was asked before the page was left. The server still waits for its answer, and keeps it. */
async function awaitAnswer(id: string, signal: AbortSignal): Promise<void> {
  let known: WebChatConversation | undefined;
  // The first look always happens, as `known` is still undefined. A failed reply other than 404
  // changes nothing, so the loop tries again after the next pause.
  while (!known || known.answering) {
    await new Promise((next) => setTimeout(next, LOOK_MS));
    if (signal.aborted) return;
    const reply = await webChatSession(id, signal);
    if (signal.aborted) return;
    if (reply.status === 404) return loadSessions(); // somebody has deleted it
    if (reply.ok) known = reply.data;
  }
  showMessages(known);
  readNewest();
  await loadSessions();
}

export async function newSession(): Promise<void> {
  if (state.sending) return;
  const signal = newestPlace();
  const reply = await beginWebChat(signal);
  if (signal.aborted) return;
  if (!reply.ok) return hint(webChatFault(reply, '新建会话失败'), true);
  change({ currentId: reply.data.session.id, context: [], bubbles: [], listOpen: false });
  hint();
  focusQuestion();
  await loadSessions();
}

/** Saves the name that was typed, or none; whatever ends the typing first counts. */
export async function endRename(id: string, typed = ''): Promise<void> {
  // Enter and the blur after it may both call this. The first call clears `renaming` before it
  // awaits anything, so the second stops here.
  if (state.renaming !== id) return;
  const title = typed.trim();
  const named = (session: (typeof state.sessions)[number]) => (session.id === id ? { ...session, title } : session);
  // The new name shows before the server has confirmed it; if the server refuses, the list read at
  // the end brings back the stored one.
  change({ renaming: '', sessions: title ? state.sessions.map(named) : state.sessions });
  // An empty title makes `reply` an empty string, and no request goes out.
  const reply = title && (await renameWebChat(id, title));
  if (reply && !reply.ok) hint(webChatFault(reply, '重命名失败'), true);
  await loadSessions();
}

/** The first press only asks: the button says so, and a second one deletes. */
export async function pressDelete(id: string): Promise<void> {
  if (state.sending && id === state.currentId) return; // its answer is still to come
  const isArmed = state.armed === id;
  // Without this, arming one row at 0 s and another at 4 s would let the first timer disarm the
  // second row at 5 s, after one second instead of five.
  clearTimeout(disarm);
  change({ armed: isArmed ? '' : id });
  if (isArmed) await deleteSession(id);
  else disarm = setTimeout(() => change({ armed: '' }), ARMED_MS);
}

async function deleteSession(id: string): Promise<void> {
  const reply = await deleteWebChat(id);
  if (!reply.ok) return hint(webChatFault(reply, '删除失败'), true);
  if (id === state.currentId) change({ currentId: '', context: [], bubbles: [] });
  // The old index now belongs to the row that moved up. Deleting the second of three focuses the
  // former third; deleting the last focuses the new last; with none left, `focusRow` gets
  // undefined and takes the button for a new conversation.
  const at = state.sessions.findIndex((session) => session.id === id);
  const sessions = state.sessions.filter((session) => session.id !== id);
  change({ sessions });
  hint();
  focusRow(sessions[at]?.id ?? sessions.at(-1)?.id);
  await loadSessions();
}
