import type { ChatStreamEvent, DoneEvent, TurnRequest } from '#contracts/chat';
import { failureText, type StreamEnd } from '#kit';
import { streamTurn } from '../../data/chat/chat.ts';
import { S, setSession } from '../chat-state.ts';
import { uploadAttachments } from '../composer/chat-attach.ts';
import { restoreQuote } from '../composer/chat-quote.ts';
import { noteHeard, remember } from '../history/chat-cache.ts';
import {
  $,
  addMsg,
  addNotice,
  type Bubble,
  bubbles,
  change,
  clearAskNotices,
  removeBubble,
} from '../messages/index.ts';
import { isTyped } from '../queue/queue.ts';
import type { DeliveredFile, Sending, SendPayload } from '../records.ts';
import { enterBusy, leaveBusy, showProgress } from './busy.ts';
import { attachJob, endClosed, infoOf } from './chat-job.ts';
import { applyRunEvent, createRunView, type RunView } from './chat-run.ts';
import { forgetJob, forgetUnsent, keepJob } from './kept.ts';
import { fail, finish } from './run-outcome.ts';
import { saidBy } from './said.ts';
import { adoptSession } from './session.ts';
import { describeFiles, requestOf } from './turn-request.ts';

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
export async function sendNow(sending: Sending, instead?: Bubble): Promise<void> {
  const said = saidBy(sending);
  S.interrupting = false;
  forgetUnsent();
  enterBusy(said.text);
  const abort = new AbortController();
  S.abortCtrl = abort;
  S.jobNamed = Promise.resolve(''); // a stop before the request is out concerns no job
  let done: DoneEvent | undefined;
  let view: RunView | undefined;
  try {
    const again = said.uploads !== undefined;
    const uploads = await upload(said, abort.signal);
    if (!said.text && uploads.length === 0) return; // none of its files arrived, and it says nothing else
    if (sending.do === 'send') S.lastUserText = said.text;
    drawQuestion(said, sending.do === 'send' && isTyped(said), instead);
    view = createRunView('live');
    view.sending = sending;
    view.startTicker();
    const files = await describeFiles(uploads, again, abort.signal);
    if (abort.signal.aborted) finish(view, false, { error: 'cancelled' });
    else done = await runTurn(view, requestOf(sending, said, files), abort.signal);
  } finally {
    if (view && S.activeJobId === view.jobId) S.activeJobId = '';
    leaveBusy();
  }
  if (done) await runRoundDoneHooks(done, view.jobId, said);
}

/** Brings a message's files to the agent. A second try finds them there. */
async function upload(turn: SendPayload, signal: AbortSignal): Promise<DeliveredFile[]> {
  if (turn.attach?.length && !turn.uploads) {
    showProgress('正在上传附件…');
    const arrived = await uploadAttachments(turn.attach, signal);
    if (arrived.length) turn.uploads = arrived; // where none has, a second try brings them
    showProgress();
  }
  return turn.uploads ?? [];
}

/** A turn that takes the place of the last answer has its question there already. */
function drawQuestion(said: SendPayload, typed: boolean, instead: Bubble | undefined): void {
  const start = $('msgs')?.querySelector('.empty-state');
  if (start) {
    start.remove();
    clearAskNotices();
  }
  if (instead && instead === bubbles.at(-1)) {
    removeBubble(instead);
    const question = bubbles.at(-1);
    if (question?.role === 'user' && said.uploads) change(question, { attachments: said.uploads }); // only now have they arrived
    return;
  }
  if (instead) change(instead, { actions: [] }); // it is asked again further down, and once is enough
  const meta = said.schedule ? '定时任务' : said.goal ? `目标第 ${said.goal.round || 1} 轮` : '';
  addMsg('user', said.text, meta, said.uploads);
  remember('user', said.text, '', [], typed ? { unheard: { plan: said.plan } } : {});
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
      noteHeard();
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

/** What to do about a choice of the session's that no longer holds, by the gateway's reason for refusing the turn. */
const ADVICE = new Map([
  [
    'bad_plugins',
    '本会话选用的插件里有已经卸载的，这一轮没有开始。点输入框下面的「插件」，再点「恢复全局」，然后重试。',
  ],
  [
    'bad_skills',
    '本会话选用的技能里有已经不在的，这一轮没有开始。点输入框下面的「技能」，再点「恢复模式默认」，然后重试。',
  ],
]);

/** The connection is gone, the turn perhaps not: a turn that the gateway named is followed there. */
async function endWithoutDone(view: RunView, end: StreamEnd, closedBy: unknown): Promise<void> {
  if (end.error === 'aborted') endClosed(view, closedBy);
  else if (view.jobId) {
    view.reconnecting(1);
    await attachJob(view);
  } else if (end.ok) fail(view, '连接已结束，没有收到完成事件，请重试');
  else {
    const turn = view.sending?.turn;
    restoreQuote(turn?.quote, turn?.quoteRole);
    fail(view, `连接中断：${end.status ? `HTTP ${end.status}` : failureText(end)}`, end.message);
  }
  const advice = ADVICE.get(end.message);
  if (advice) addNotice(advice);
}

function finishTurn(view: RunView, event: DoneEvent, askedFor: string, elapsedMs: number): void {
  const lost = event.error === 'session_missing' || (askedFor && event.sessionId && event.sessionId !== askedFor);
  if (event.sessionId) adoptSession(event.sessionId);
  else if (event.error === 'session_missing') setSession('');
  if (lost) {
    addNotice('原会话已不存在（可能被清理或换过安装目录），已自动新开会话；上面的历史不会带入新上下文。');
  }
  finish(view, event.ok, { ...infoOf(event), elapsedMs });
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
