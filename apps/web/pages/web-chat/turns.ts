import { sendWebChat, webChatFault } from '../data/chat/web-chat.ts';
import { scrollToEnd } from './places.ts';
import { loadSessions } from './sessions.ts';
import { type Bubble, change, hint, newestPlace, readNewest, sentContext, state } from './state.ts';

/** Puts a new question to the model. False when there is none, or it isn't its turn. */
export function send(typed: string): boolean {
  const text = typed.trim();
  if (!text || !state.ready || state.sending) return false;
  change({ context: [...state.context, { role: 'user', content: text }] });
  show({ role: 'user', text });
  void ask();
  return true;
}

/** Asks the last question again, in place of the answer that failed. */
export function retryLast(): void {
  if (!state.ready || state.sending) return;
  if (!state.context.some(({ role }) => role === 'user')) {
    hint('没有可以重试的问题', true);
    return;
  }
  change({ bubbles: state.bubbles.slice(0, state.bubbles.findLastIndex(({ role }) => role === 'user') + 1) });
  void ask();
}

async function ask(): Promise<void> {
  newestPlace(); // the answer belongs to the conversation that is open now
  change({ sending: true });
  hint('思考中…');
  const messages = sentContext(state.context);
  const { reply, place } = await sendWebChat({ sessionId: state.currentId || undefined, messages });
  change({ sending: false, currentId: place?.sessionId ?? state.currentId });
  if (reply.ok) {
    const { content, usage } = reply.data;
    const text = content || '(空回复)';
    change({ context: [...state.context, { role: 'assistant', content: text }] });
    show({ role: 'assistant', text, unkept: place?.kept === false });
    readNewest();
    hint(usage ? `本轮用量：${JSON.stringify(usage)}` : '');
  } else {
    const reason = webChatFault(reply, '请求失败');
    show({ role: 'assistant', text: `这一条没成功：${reason}`, failed: true });
    hint(`请求失败：${reason}`, true);
  }
  await loadSessions();
}

function show(bubble: Bubble): void {
  change({ bubbles: [...state.bubbles, bubble] });
  scrollToEnd();
}
