import type { ChatStreamEvent, DoneEvent, TurnRequest } from '#contracts/chat';
import { clockTime, failureText, type StreamEnd } from '#kit';
import { streamTurn } from '../../data/chat.ts';
import { sessionHistory } from '../../data/sessions.ts';
import { S, setSession } from '../chat-state.ts';
import { $, addMsg, addNotice, clearAskNotices, fmtTok } from '../messages/index.ts';
import type { Sending, SendPayload } from '../records.ts';
import { enterBusy, leaveBusy } from './busy.ts';
import { remember } from './chat-cache.ts';
import { attachJob, endClosed, infoOf } from './chat-job.ts';
import { applyRunEvent, createRunView, type RunView } from './chat-run.ts';
import { forgetJob, forgetUnsent, keepJob } from './kept.ts';
import { fail, finish } from './run-outcome.ts';
import { saidBy } from './said.ts';
import { adoptSession } from './session.ts';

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

/**
 * Runs one agent turn: asks, shows it in one bubble while it runs, and returns when it is over for the page. `instead`
 * is the bubble of an earlier try, whose place the new one takes.
 */
export async function sendNow(sending: Sending, instead?: HTMLElement): Promise<void> {
  const said = saidBy(sending);
  S.interrupting = false;
  forgetUnsent();
  enterBusy(said.text);
  const abort = new AbortController();
  S.abortCtrl = abort;
  let done: DoneEvent | undefined;
  let view: RunView | undefined;
  try {
    if (sending.do === 'send') S.lastUserText = said.text;
    drawQuestion(said, instead);
    view = createRunView('live');
    view.sending = sending;
    view.startTicker();
    done = await runTurn(view, requestOf(sending, said), abort.signal);
  } finally {
    if (view && S.activeJobId === view.jobId) S.activeJobId = '';
    leaveBusy();
  }
  if (done) await runRoundDoneHooks(done, view.jobId, said);
}

function requestOf(sending: Sending, said: SendPayload): TurnRequest {
  const { text, prompt, plan, planContext, quote, quoteRole, goal, schedule } = said;
  const body: TurnRequest = {
    message: prompt?.trim() || text,
    userText: text,
    attachments: [],
    sessionId: S.sessionId,
    mode: S.chatMode,
  };
  if (S.sessionPlugins) body.plugins = S.sessionPlugins;
  if (quote) Object.assign(body, { quote, quoteRole });
  if (planContext) Object.assign(body, { planContext, plan: false });
  else if (plan) body.plan = true;
  if (goal) body.goal = { goalId: goal.goalId, round: goal.round || 1 };
  if (schedule) Object.assign(body, { source: 'schedule', schedule });
  if (sending.do !== 'send') {
    const { continueFrom, continuePaths } = sending;
    Object.assign(body, { continueFrom, continuePaths });
    body[sending.do === 'continue' ? 'continueTurn' : 'resume'] = true;
  }
  return body;
}

/** A turn that takes the place of the last answer has its question there already. */
function drawQuestion(said: SendPayload, instead: HTMLElement | undefined): void {
  const list = $('msgs')!;
  const start = list.querySelector('.empty-state');
  if (start) {
    start.remove();
    clearAskNotices();
  }
  if (instead && instead === [...list.querySelectorAll(':scope > .msg')].at(-1)) {
    instead.remove();
    return;
  }
  const meta = said.schedule ? '定时任务' : said.goal ? `目标第 ${said.goal.round || 1} 轮` : '';
  addMsg('user', said.text, meta);
  remember('user', said.text);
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
      keepJob(event.jobId);
      named(event.jobId);
    }
    if (event.kind === 'done') {
      done = event;
      forgetJob();
      finishTurn(view, event, body.sessionId ?? '', Math.round(performance.now() - startedAt));
    } else if (event.kind === 'session') adoptSession(event.sessionId);
    else applyRunEvent(view, event);
  };
  const end = await streamTurn(body, take, signal);
  named('');
  if (!done) await endWithoutDone(view, end, signal.reason);
  return done;
}

/** The connection is gone, the turn perhaps not: a turn that the gateway named is followed there. */
async function endWithoutDone(view: RunView, end: StreamEnd, closedBy: unknown): Promise<void> {
  if (end.error === 'aborted') endClosed(view, closedBy);
  else if (view.jobId) {
    view.reconnecting(1);
    await attachJob(view);
  } else if (end.ok) fail(view, '连接已结束，没有收到完成事件，请重试');
  else fail(view, `连接中断：${end.status ? `HTTP ${end.status}` : failureText(end)}`, end.message);
  if (end.message === 'bad_plugins') {
    addNotice('本会话选用的插件里有已经卸载的，这一轮没有开始。点输入框下面的「插件」，再点「恢复全局」，然后重试。');
  }
}

function finishTurn(view: RunView, event: DoneEvent, askedFor: string, elapsedMs: number): void {
  const lost = event.error === 'session_missing' || (askedFor && event.sessionId && event.sessionId !== askedFor);
  if (event.sessionId) adoptSession(event.sessionId);
  else if (event.error === 'session_missing') setSession('');
  if (lost) {
    addNotice('原会话已不存在（可能被清理或换过安装目录），已自动新开会话；上面的历史不会带入新上下文。');
  }
  if (finish(view, event.ok, { ...infoOf(event), elapsedMs }) && event.ok && S.sessionId) showUsage(view, S.sessionId);
}

/** Whether the gateway counts what this session uses: one answer without a count tells for all later turns. */
let usageCounted = true;

/** Adds what the turn has used to its last line, once the gateway has counted it. */
async function showUsage(view: RunView, sessionId: string): Promise<void> {
  if (!usageCounted) return;
  const time = clockTime();
  const steps = view.steps().length;
  const reply = await sessionHistory(sessionId);
  const total = reply.data?.usage.total;
  if (total) view.meta.textContent = `执行了 ${steps} 步 · 用量 ${fmtTok(total)} tok · ${time}`;
  else if (reply.ok) usageCounted = false;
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
