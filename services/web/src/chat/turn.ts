import { cutUnits, describeError, isRecord, Refusal, textOf } from '#common';
import type { Unchecked } from '#contracts/call';
import {
  WEB_CHAT_CONTEXT,
  type WebChatAnswer,
  type WebChatEntry,
  type WebChatPlace,
  type WebChatRequest,
} from '#contracts/web-chat';
import { type HistoryStore, isValidSessionId, newSessionId, titleFromText } from '../history-store.ts';
import type { ModelSettings } from '../settings.ts';
import { historyFor } from './history.ts';
import { askModel, type ModelFault } from './model.ts';

const MOST_MESSAGES = 40;
const ROLES = ['system', 'user', 'assistant'];

interface Turn {
  sessionId: string;
  messages: WebChatEntry[];
}

type TurnOutcome = { place: WebChatPlace } & ({ answer: WebChatAnswer } | { fault: ModelFault });

/** What a page sent as a turn; one without a conversation begins one. */
export function checkedTurn(body: unknown): Turn {
  const { messages = [], sessionId }: Unchecked<WebChatRequest> = isRecord(body) ? body : {};
  if (!Array.isArray(messages) || !messages.length || messages.length > MOST_MESSAGES || !messages.every(isEntry)) {
    throw new Refusal('bad_messages', `messages 需为 1–${MOST_MESSAGES} 条 {role, content}`);
  }
  const length = messages.reduce((sum, { content }) => sum + content.length, 0);
  if (length > WEB_CHAT_CONTEXT) throw new Refusal('too_long', `上下文过长（> ${WEB_CHAT_CONTEXT} 字符）`);
  return { sessionId: checkedSessionId(sessionId), messages };
}

/** The named conversation's id, or a new one when none is named. */
export function checkedSessionId(named: unknown): string {
  const id = typeof named === 'string' ? named.trim() : (named ?? '');
  if (id === '') return newSessionId();
  if (isValidSessionId(id)) return id;
  throw new Refusal('bad_session_id', '会话 id 不合法');
}

function isEntry(entry: unknown): entry is WebChatEntry {
  return isRecord(entry) && ROLES.includes(String(entry.role)) && typeof entry.content === 'string';
}

const underWay = new Set<Turn>();

/** Whether an answer is on its way. Once there is none, all that will come of the conversation's questions is stored. */
export function isAnswering(sessionId: string): boolean {
  return underWay.values().some((turn) => turn.sessionId === sessionId);
}

export async function runTurn(model: ModelSettings, turn: Turn): Promise<TurnOutcome> {
  underWay.add(turn);
  try {
    return await answerTurn(model, turn);
  } finally {
    underWay.delete(turn);
  }
}

/**
 * Puts a turn to the model and keeps both sides of it. The question is kept before the model is asked, and the answer
 * whether or not the page still waits for it. No fault of the history costs anybody the answer.
 */
async function answerTurn(model: ModelSettings, { sessionId, messages }: Turn): Promise<TurnOutcome> {
  const store = await historyFor('POST /web/chat');
  let kept = store !== null;
  const keep = (what: string, write: (store: HistoryStore) => Promise<unknown>) =>
    store &&
    write(store).catch((error) => {
      kept = false;
      console.warn(`[davudov-web] ${what}：${describeError(error)}`);
    });

  await keep('写历史失败（用户消息，不影响对话）', (store) => keepQuestion(store, sessionId, messages));
  const outcome = await askModel(model, messages);
  // Somebody may have deleted the conversation meanwhile, and an answer would bring it back.
  const session = await store?.getSession(sessionId).catch(() => undefined);
  if (session !== null) {
    const message = { sessionId, role: 'assistant' };
    if ('answer' in outcome) {
      const { content: text, model } = outcome.answer;
      await keep('写历史失败（助手消息，不影响返回）', (store) => store.appendMessage({ ...message, text, model }));
    } else {
      const failed = { status: 'failed', error: cutUnits(outcome.fault.message, 300), model: model.name || null };
      await keep('写历史失败（失败轮）', (store) => store.appendMessage({ ...message, ...failed }));
    }
  }
  return { ...outcome, place: { sessionId, title: session?.title ?? '', ...(!kept && { kept }) } };
}

async function keepQuestion(store: HistoryStore, id: string, messages: WebChatEntry[]): Promise<void> {
  await store.createSession({ id });
  const question = messages.findLast(({ role }) => role === 'user')?.content ?? '';
  if (!textOf(question)) return;
  await store.setTitleIfEmpty(id, titleFromText(question));
  await store.appendMessage({ sessionId: id, role: 'user', text: question });
}
