import type { ChatStreamEvent, DoneEvent, TurnRequest } from '#contracts/chat';
import { CONTINUE_TEXT } from '#contracts/continue-context';
import { clockTime, readEvents, request, type StreamEnd } from '../../kit/index.ts';
import { $, addMsg, addNotice, clearAskNotices, fmtTok } from '../messages/index.ts';
import { MOCK_BASE } from './chat-api.ts';
import { enterBusy, leaveBusy } from './chat-busy.ts';
import { remember } from './chat-cache.ts';
import { attachJob, infoOf } from './chat-job.ts';
import type { QueueItem } from './chat-queue.ts';
import { RunView } from './chat-run.ts';
import { adoptSession } from './chat-session.ts';
import { S, setSession } from './chat-state.ts';

/** What one turn asks for: a message from the queue, without its place there. */
export type SendPayload = Omit<QueueItem, 'id' | 'at'>;

/** A new message, the last one once more, or an ended turn carried on from what it had produced. */
export type Sending =
  | { do: 'send'; turn: SendPayload }
  | { do: 'retry' }
  | { do: 'continue' | 'resume'; continueFrom: string; continuePaths: string[] };

/** What the functions learn that decide, at the end of a turn, what comes next. */
export interface RoundDoneInfo {
  ok: boolean;
  sessionId: string;
  answer: string;
  error: string;
  jobId: string;
  goal?: SendPayload['goal'];
  schedule?: SendPayload['schedule'];
}

type RoundDoneHook = (info: RoundDoneInfo) => unknown;
const roundDoneHooks = new Set<RoundDoneHook>();

/** Gives a function that removes the hook again. */
export function addRoundDoneHook(hook: RoundDoneHook): () => void {
  roundDoneHooks.add(hook);
  return () => roundDoneHooks.delete(hook);
}

/** Runs one agent turn: asks, shows it in one bubble while it runs, and returns when it is over for the page. */
export async function sendNow(sending: Sending): Promise<void> {
  const turn = turnOf(sending);
  if (!turn.text) return;
  S.interrupting = false;
  enterBusy(turn.text);
  const abort = new AbortController();
  S.abortCtrl = abort;
  let done: DoneEvent | undefined;
  let view: RunView | undefined;
  try {
    if (sending.do === 'send') S.lastTurn = turn;
    drawQuestion(sending, turn);
    view = new RunView('live');
    view.startTicker();
    done = await runTurn(view, requestOf(sending, turn), abort.signal);
  } finally {
    leaveBusy();
    if (view && S.activeJobId === view.jobId) S.activeJobId = '';
    $('input')?.focus();
  }
  if (done) await runRoundDoneHooks(done, view.jobId, turn);
}

function turnOf(sending: Sending): SendPayload {
  if (sending.do === 'send') return { ...sending.turn, text: sending.turn.text.trim() };
  if (sending.do === 'retry') return S.lastTurn ?? { text: '' };
  const text = sending.do === 'continue' ? CONTINUE_TEXT.stop : CONTINUE_TEXT.retry;
  return { text, planContext: S.lastTurn?.planContext };
}

function requestOf(sending: Sending, turn: SendPayload): TurnRequest {
  const { text, prompt, plan, planContext, quote, quoteRole, goal, schedule } = turn;
  const body: TurnRequest = {
    message: prompt?.trim() || text,
    userText: text,
    attachments: [],
    sessionId: S.sessionId,
    mode: S.chatMode,
  };
  if (quote) Object.assign(body, { quote, quoteRole });
  if (planContext) Object.assign(body, { planContext, plan: false });
  else if (plan) body.plan = true;
  if (goal) body.goal = { goalId: goal.goalId, round: goal.round || 1 };
  if (schedule) Object.assign(body, { source: 'schedule', schedule });
  if (sending.do === 'continue' || sending.do === 'resume') {
    const { continueFrom, continuePaths } = sending;
    Object.assign(body, { continueFrom, continuePaths });
    body[sending.do === 'continue' ? 'continueTurn' : 'resume'] = true;
  }
  return body;
}

/** A turn that is made anew takes the place of the old answer; every other one begins with what the user said. */
function drawQuestion(sending: Sending, turn: SendPayload): void {
  const list = $('msgs')!;
  if (list.querySelector('.empty-state')) {
    list.querySelector('.empty-state')!.remove();
    clearAskNotices();
  }
  if (sending.do === 'retry' || sending.do === 'resume') {
    [...list.querySelectorAll(':scope > .msg.bot')].at(-1)?.remove();
    return;
  }
  const meta = turn.schedule ? '定时任务' : turn.goal ? `目标第 ${turn.goal.round || 1} 轮` : '';
  addMsg('user', turn.text, meta);
  remember('user', turn.text);
}

/** Posts the turn and draws its events. Gives the `done` event when it came on this stream. */
async function runTurn(view: RunView, body: TurnRequest, signal: AbortSignal): Promise<DoneEvent | undefined> {
  const startedAt = performance.now();
  let done: DoneEvent | undefined;
  let named = (_jobId: string) => {};
  S.jobNamed = new Promise((resolve) => {
    named = resolve;
  });
  const take = (event: ChatStreamEvent) => {
    if (event.kind === 'start') {
      view.jobId = event.jobId;
      S.activeJobId = event.jobId;
      named(event.jobId);
    }
    if (event.kind === 'done') {
      done = event;
      finishTurn(view, event, body.sessionId ?? '', Math.round(performance.now() - startedAt));
    } else if (event.kind === 'session') adoptSession(event.sessionId);
    else view.apply(event);
  };
  const end = await readEvents<ChatStreamEvent>(`${MOCK_BASE()}/chat/stream`, take, { body, signal });
  named('');
  if (!done) await endWithoutDone(view, end);
  return done;
}

/** The connection is gone, the turn perhaps not: a turn that the gateway named is followed there. */
async function endWithoutDone(view: RunView, end: StreamEnd): Promise<void> {
  if (end.error === 'aborted') {
    view.finish(false, { error: 'cancelled', elapsedMs: view.elapsed() });
  } else if (view.jobId) {
    view.reconnecting(1);
    await attachJob(view.jobId, { from: view.lastSeq, view });
  } else if (end.ok) view.fail('连接已结束，没有收到完成事件，请重试');
  else view.fail(`连接中断：${end.status ? `HTTP ${end.status}` : end.message}`, end.message);
}

function finishTurn(view: RunView, event: DoneEvent, askedFor: string, elapsedMs: number): void {
  const lost = event.error === 'session_missing' || (askedFor && event.sessionId && event.sessionId !== askedFor);
  if (event.sessionId) adoptSession(event.sessionId);
  else if (event.error === 'session_missing') setSession('');
  if (lost) {
    addNotice('原会话已不存在（可能被清理或换过安装目录），已自动新开会话；上面的历史不会带入新上下文。');
  }
  if (view.finish(event.ok, { ...infoOf(event), elapsedMs }) && event.ok && S.sessionId) showUsage(view, S.sessionId);
}

/** Adds what the turn has used to its last line, once the gateway has counted it. */
async function showUsage(view: RunView, sessionId: string): Promise<void> {
  const time = clockTime();
  const steps = view.steps().length;
  const reply = await request(`${MOCK_BASE()}/sessions/${encodeURIComponent(sessionId)}`);
  const total = reply.data?.usage?.total;
  if (total) view.meta.textContent = `执行了 ${steps} 步 · 用量 ${fmtTok(total)} tok · ${time}`;
}

async function runRoundDoneHooks(done: DoneEvent, jobId: string, { goal, schedule }: SendPayload): Promise<void> {
  const { ok, answer = '', error } = done;
  const info = { ok, sessionId: done.sessionId || S.sessionId, answer, error: error ?? '', jobId, goal, schedule };
  for (const hook of roundDoneHooks) {
    try {
      await hook(info);
    } catch (fault) {
      console.warn('[davudov] 轮末钩子失败（不影响对话）：', fault);
    }
  }
}
