import { render } from 'lit';
import type { SessionReplay } from '#contracts/sessions';
import { failureText, pageState } from '#kit';
import { sessionHistory } from '../../data/chat/sessions.ts';
import { announce, historyState, S, setSession } from '../chat-state.ts';
import { showUsage } from '../composer/chat-usage.ts';
import {
  $,
  addMsg,
  addNotice,
  appendBubble,
  approvalsFromSteps,
  type Bubble,
  bubbles,
  clearAskNotices,
  clearBubbles,
  followEnd,
  friendlyError,
  mergeApprovals,
  mountFromHistory,
  newMsg,
  prependBubbles,
  retryStored,
  scrollToEnd,
  type TurnAction,
} from '../messages/index.ts';
import { showChoices } from '../modes/chat-modes.ts';
import { mountPlanCard } from '../plan/chat-plan.ts';
import type { HistoryRow, SendPayload } from '../records.ts';
import { type ChatCacheEntry, readCache } from './chat-cache.ts';
import { CUT_OFF, compared, mergeHistory, UNHEARD, withUnheard } from './history-rows.ts';

const CACHED_QUESTIONS = 20;
const SLICE_MS = 8;

/** Makes a session current and draws what was said in it. */
export async function switchSession(id: string): Promise<void> {
  setSession(id);
  showChoices(id);
  clearMessages();
  announce('session-changed', { sessionId: id });
  const waiting = showWaiting();
  try {
    const source = await renderHistory(id);
    const cached = readCache(id);
    if (historyState.n === 0) return drawUnstored(cached);
    addHistoryDivider(historyState.n);
    // The chat database holds every question from the start of its turn; session files may lack the newest.
    if (source === 'dsh') drawMissingQuestions(cached);
  } catch (fault) {
    console.warn('[davudov] 历史回放失败：', fault);
    addMsg('bot', `已切到会话 ${id.slice(-6)}。历史回放失败，但可以继续提问。`);
  } finally {
    waiting.remove();
  }
}

function showWaiting(): HTMLElement {
  const waiting = document.createElement('div');
  render(pageState({ state: 'loading', text: '正在读取对话…' }), waiting);
  $('msgs')?.append(waiting);
  return waiting;
}

function clearMessages(): void {
  clearBubbles();
  clearAskNotices();
}

function drawUnstored(cached: ChatCacheEntry[]): void {
  if (cached.length) {
    renderCached(cached);
    addHistoryDivider(cached.length, '本地缓存');
    return;
  }
  const text = '这个会话还没有可回放的历史（上一轮可能没跑起来，服务端没落盘）。\n继续提问仍然会接着它的上下文。';
  appendBubble(newMsg({ role: 'bot', text, placeholder: true }));
}

function drawMissingQuestions(cached: ChatCacheEntry[]): void {
  const stored = new Set(historyState.merged.filter((row) => row.role === 'user').map((row) => compared(row.text)));
  const missing = cached.filter(({ role, text }) => role === 'user' && text.trim() && !stored.has(compared(text)));
  const newest = missing.slice(-CACHED_QUESTIONS);
  if (newest.length === 0) return;
  addNotice(`以下 ${newest.length} 条为本地缓存（服务端尚未落盘，通常是刚发出/正在跑的那一轮）`);
  for (const { text, meta } of newest) addMsg('user', text, meta, [], [], 0);
}

/** Draws the stored history and tells whether it came from the chat database or from session files. */
async function renderHistory(id: string): Promise<SessionReplay['source']> {
  const reply = await sessionHistory(id);
  if (!reply.body) throw new Error(failureText(reply));
  clearMessages();
  void showUsage(reply.data);
  const merged = mergeHistory(withUnheard(reply.data?.messages ?? [], readCache(id)));
  const n = merged.length - (openAnswer(merged) ? 1 : 0);
  Object.assign(historyState, { n, merged });
  drawRows(merged, n);
  return reply.data?.source === 'db' ? 'db' : 'dsh';
}

/** The newest messages stand at once. The older ones are put above them bit by bit, so that a long session opens fast. */
async function drawRows(rows: HistoryRow[], count: number): Promise<void> {
  for (let start = count; start > 0; ) {
    const older: Bubble[] = [];
    const slice = performance.now() + SLICE_MS;
    while (start > 0 && performance.now() < slice) older.unshift(messageOf(rows, --start));
    prependBubbles(older);
    if (start + older.length === count) scrollToEnd();
    else followEnd();
    await new Promise((resolve) => setTimeout(resolve));
  }
}

/** The answer that was still being written when the history was read. Its job draws it, if there is one. */
function openAnswer(rows: HistoryRow[]): HistoryRow | undefined {
  return rows.at(-1)?.status === 'running' ? rows.at(-1) : undefined;
}

/** No turn runs: an answer that is still open was cut off, and a question that was never stored can be sent again. */
export function settleHistory(): void {
  const { n, merged } = historyState;
  if (openAnswer(merged)) appendBubble(messageOf(merged, n));
  const input = $('input') as HTMLTextAreaElement | null;
  if (merged.length === 0 && input && !input.value.trim()) input.value = lastQuestion();
}

function messageOf(rows: HistoryRow[], index: number): Bubble {
  const row = rows[index]!;
  const { role, status, plan, trace, at, atts: attachments, arts: files } = row;
  if (role === 'user') return newMsg({ role, text: row.text, meta: replayMetaText(row), attachments, at });
  const turnId = row.turnIds.at(-1) ?? '';
  const text = status === 'ok' ? row.text : replayStateText(row);
  const bubble = newMsg({
    role,
    status: status === 'running' ? 'failed' : status,
    text,
    files,
    at,
    turnId,
    actions: actionsFor(rows, index, text),
  });
  mergeApprovals(bubble, approvalsFromSteps(trace));
  void mountFromHistory(bubble, { sessionId: S.sessionId, turnId, trace });
  if (plan && status === 'ok') mountPlanCard(bubble, text, true);
  return bubble;
}

/** A failed turn can be asked again, unless that has been done. */
function actionsFor(rows: HistoryRow[], index: number, failure: string): TurnAction[] {
  const { status } = rows[index]!;
  if (status === 'ok' || status === 'cancelled') return [];
  const question = questionOf(rows, index);
  return rows[index + 1]?.text === (question?.text ?? '') ? [] : retryStored(question, failure);
}

/** How an answer ended that did not end well. One that runs in the history only was cut off. */
function replayStateText({ status, error, text }: HistoryRow): string {
  const state = status === 'cancelled' ? '已停止' : `✗ ${friendlyError(status === 'running' ? CUT_OFF : error)}`;
  return text ? `${state}\n\n${text}` : state;
}

function replayMetaText({ source, goal }: HistoryRow): string {
  if (source === 'schedule') return '定时任务';
  return goal ? `目标第 ${goal.round || 1} 轮` : '';
}

/** The question of an answer, to be asked again; none for a round whose instruction the history doesn't hold. */
function questionOf(rows: HistoryRow[], answer: number): SendPayload | undefined {
  const question = rows.slice(0, answer).findLast((row) => row.role === 'user');
  if (!question || question.goal || question.source) return undefined;
  return {
    text: question.text,
    plan: rows[answer]?.plan,
    uploads: question.atts.map((file) => ({ ...file, relPath: `uploads/${file.relPath}` })),
  };
}

/** The same for the end of the conversation, where a question may stand that the history lacks. */
export function lastTurn(): SendPayload | undefined {
  const text = lastQuestion();
  const stored = questionOf(historyState.merged, historyState.merged.length);
  return stored?.text === text ? stored : text ? { text } : undefined;
}

/** The question at the end of the conversation; none for a round whose instruction doesn't show in it. */
function lastQuestion(): string {
  const question = bubbles.findLast(({ role }) => role === 'user');
  return question && !question.meta ? question.text : '';
}

/** Draws what only the browser kept. */
export function renderCached(entries: ChatCacheEntry[]): void {
  for (const entry of entries) {
    const { text, meta, arts: files } = entry;
    const role = entry.role === 'user' ? 'user' : 'bot';
    const failed = role === 'bot' && (entry.failed ?? text.startsWith('✗')); // what is older doesn't say
    const actions = failed && entry === entries.at(-1) ? retryStored(lastTurn(), text) : [];
    appendBubble(newMsg({ role, status: failed ? 'failed' : 'ok', text, meta, files, at: 0, actions }));
    if (!entry.unheard) continue;
    const fault = `✗ ${friendlyError(UNHEARD)}`;
    const again = retryStored({ text, ...entry.unheard }, fault);
    appendBubble(newMsg({ role: 'bot', status: 'failed', text: fault, at: 0, actions: again }));
  }
}

export function addHistoryDivider(count: number, source = '历史记录'): void {
  const line = document.createElement('div');
  line.className = 'history-divider';
  line.textContent = `以上 ${count} 条为${source} · 继续提问会沿用该会话上下文`;
  $('msgs')?.append(line);
  scrollToEnd();
}
