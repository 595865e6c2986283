import type { ChatStreamEvent, DoneEvent, JobSummary } from '#contracts/chat';
import { failureText, readEvents, request } from '../../kit/index.ts';
import { addNotice, openAskPanel } from '../messages/index.ts';
import { MOCK_BASE } from './chat-api.ts';
import { enterBusy, leaveBusy } from './chat-busy.ts';
import { pauseQueue } from './chat-queue.ts';
import { RunView } from './chat-run.ts';
import { adoptSession } from './chat-session.ts';
import { historyState, jobAborts, jobViews, S } from './chat-state.ts';
import type { RunInfo } from './run-outcome.ts';

// A turn outlives its connection: on the gateway it is a job that keeps its events. Only a `done` event, or a job that
// has ended, ends a bubble; a lost connection never does.

const POLL_MS = 1000;
const RECONNECTS = 30;
const DRAIN_MS = 2500;
const NAMING_MS = 3000;

const jobUrl = (id: string, rest = '') => `${MOCK_BASE()}/chat/jobs/${encodeURIComponent(id)}${rest}`;
const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

interface JobReply {
  job: JobSummary | null;
  /** Why there is no job to read. */
  error: string;
  /** The gateway answered that it holds no such job: it was started anew, or the job ended long ago. */
  gone: boolean;
}

export async function fetchJobSummary(id: string, options: { snapshot?: boolean } = {}): Promise<JobReply> {
  const reply = await request(jobUrl(id, options.snapshot ? '?snapshot=1' : ''), { cache: 'no-store' });
  const job: JobSummary | null = reply.ok ? (reply.data?.job ?? null) : null;
  return { job, error: job ? '' : reply.ok ? 'bad_response' : failureText(reply), gone: reply.status === 404 };
}

/** Follows a job in its one bubble until it ends or the page gives up. */
export async function attachJob(id: string, options: { from?: number; view?: RunView } = {}): Promise<void> {
  if (!id) return;
  const known = options.view ?? jobViews.get(id);
  const { job, error, gone } = await fetchJobSummary(id, { snapshot: true });
  const view = known ?? new RunView('attach', job?.startedAt);
  view.jobId = id;
  jobViews.set(id, view);
  if (!job) {
    if (gone) endLost(view);
    else view.fail(`接回失败：${error}`, jobUrl(id));
    return forget(view);
  }
  S.activeJobId = id;
  if (job.question?.status === 'waiting') {
    view.pendingQid = job.question.id;
    view.setStatus('等你回答…');
    openAskPanel(job.question, id);
  }
  const from = Math.max(0, options.from ?? 0);
  if (from === 0 || lostEvents(job, from)) seed(view, job, from);
  view.startTicker();
  if (job.status === 'running') await follow(view, job);
  else if (!view.done) view.finish(job.status === 'done', infoOfSummary(job, view.answer));
  if (view.done) forget(view);
}

/** The gateway holds a job's first events only: what came after them is in its snapshot alone. */
function lostEvents(job: JobSummary, from: number): boolean {
  return (job.firstSeq > 0 && from < job.firstSeq - 1) || (job.dropped > 0 && from < job.lastSeq);
}

function seed(view: RunView, job: JobSummary, from: number): void {
  if (job.snapshot) view.seed(job.snapshot, job.lastSeq, from);
}

function infoOfSummary(job: JobSummary, streamed: string): RunInfo {
  const error = job.status === 'done' ? '' : job.status === 'cancelled' ? 'cancelled' : `job_${job.status}`;
  const kept = job.snapshot?.text ?? '';
  const answer = kept.length > streamed.length ? kept : streamed;
  return { answer, error, seq: job.lastSeq, elapsedMs: job.elapsedMs };
}

/** The job went down with the gateway. The turn can be sent again. */
function endLost(view: RunView): void {
  view.finish(false, { answer: view.answer, error: '上一次运行被中断' });
}

function forget(view: RunView): void {
  if (jobViews.get(view.jobId) === view) jobViews.delete(view.jobId);
  if (S.activeJobId === view.jobId) S.activeJobId = '';
}

async function follow(view: RunView, job: JobSummary): Promise<void> {
  if (view.done) return;
  const own = !S.busy; // else the sender that handed its bubble over stays busy, and leaves that state itself
  if (own) enterBusy();
  const abort = new AbortController();
  jobAborts.get(view.jobId)?.abort();
  jobAborts.set(view.jobId, abort);
  const watch = watchStatus(view, abort);
  try {
    await readToEnd(view, job.lastSeq, abort.signal, watch);
  } finally {
    clearInterval(watch.timer);
    if (jobAborts.get(view.jobId) === abort) jobAborts.delete(view.jobId);
    view.stopTicker();
    if (own) {
      leaveBusy();
      setTimeout(jobOver); // what was queued meanwhile goes out after the job, never beside it
    }
  }
}

let jobOver = () => {};

/** Called when the page is idle again after it followed a job on its own. */
export function onJobOver(next: () => void): void {
  jobOver = next;
}

interface StatusWatch {
  timer: number;
  /** The job's summary once it has ended. */
  ended: JobSummary | null;
}

/** Asks for the status beside the stream, and cuts the stream off once the job has ended. */
function watchStatus(view: RunView, abort: AbortController): StatusWatch {
  const watch: StatusWatch = { timer: 0, ended: null };
  watch.timer = window.setInterval(async () => {
    if (view.done) return;
    const { job } = await fetchJobSummary(view.jobId);
    if (!job || job.status === 'running') return;
    watch.ended = job;
    abort.abort();
  }, POLL_MS);
  return watch;
}

async function readToEnd(view: RunView, liveFrom: number, signal: AbortSignal, watch: StatusWatch): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    await streamJobEvents(view, liveFrom, signal);
    if (view.done) return;
    const { job, gone } = watch.ended ? { job: watch.ended, gone: false } : await fetchJobSummary(view.jobId);
    if (gone) return endLost(view);
    if (job && job.status !== 'running') return finishEnded(view, job);
    if (signal.aborted) return;
    if (attempt > RECONNECTS) return view.fail('重连超时：后台任务仍在运行，稍后刷新本页即可继续查看');
    view.reconnecting(attempt);
    await sleep(Math.min(1000 * attempt, 5000));
    if (signal.aborted && !watch.ended) return;
    await catchUp(view);
  }
}

/** Before a stream is taken up again: what the gateway no longer holds as events comes from the snapshot. */
async function catchUp(view: RunView): Promise<void> {
  const { job } = await fetchJobSummary(view.jobId, { snapshot: true });
  if (job && lostEvents(job, view.lastSeq)) seed(view, job, view.lastSeq);
}

/** Reads a job's events from the last one drawn; those up to `liveFrom` happened before the page came. */
async function streamJobEvents(view: RunView, liveFrom: number, signal: AbortSignal): Promise<void> {
  const take = (event: ChatStreamEvent) => {
    if (event.kind === 'done') {
      adoptSession(event.sessionId);
      view.finish(event.ok, infoOf(event));
    } else if (event.kind === 'session') adoptSession(event.sessionId);
    else view.apply(event, event.seq <= liveFrom);
  };
  await readEvents<ChatStreamEvent>(jobUrl(view.jobId, `/events?from=${view.lastSeq}`), take, {
    signal,
    cache: 'no-store',
  });
}

/** What a `done` event says about its turn, as the bubble shows it. */
export function infoOf(event: DoneEvent & { seq?: number }): RunInfo {
  const { answer, error, seq, elapsedMs, plan, artifacts } = event;
  return { answer, error, seq, elapsedMs, plan: plan === true, artifacts };
}

/** An ended job still hands out its last events, `done` among them as a rule; otherwise its summary tells the end. */
async function finishEnded(view: RunView, job: JobSummary): Promise<void> {
  await streamJobEvents(view, Number.POSITIVE_INFINITY, AbortSignal.timeout(DRAIN_MS));
  if (view.done) return;
  const whole = (await fetchJobSummary(view.jobId, { snapshot: true })).job ?? job;
  view.finish(job.status === 'done', infoOfSummary(whole, view.answer));
}

/** At page start: takes up the session's turn that still runs, or that ended before its answer was stored. */
export async function maybeAttachRunningJob(): Promise<void> {
  if (!S.sessionId || S.busy) return;
  const url = `${MOCK_BASE()}/chat/jobs/latest?sessionId=${encodeURIComponent(S.sessionId)}`;
  const reply = await request(url, { cache: 'no-store' });
  if (!reply.ok) {
    console.warn(`[davudov] 无法查询后台任务：${failureText(reply)}`);
    return addNotice(`无法查询后台任务：${failureText(reply)}（若任务其实在跑，完成后重进本会话即可看到结果）`);
  }
  const job: JobSummary | undefined = reply.data?.job;
  if (!job || S.busy) return;
  for (const bubble of document.querySelectorAll('#msgs .placeholder')) bubble.remove();
  if (job.status === 'running') {
    answers().at(-1)?.remove(); // the stored part of the answer, which the snapshot draws whole
  } else {
    if (job.chars === 0 || historyState.merged.some((row) => row.role === 'bot' && row.text)) return;
    answers().findLast(isCachedAnswer)?.remove();
  }
  await attachJob(job.id);
}

function answers(): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>('#msgs > .msg.bot')];
}

function isCachedAnswer(bubble: HTMLElement): boolean {
  const text = bubble.querySelector('.body')?.textContent?.trim() ?? '';
  return !bubble.querySelector('.run-line') && text !== '' && !text.startsWith('✗');
}

/** The stop button: what waits in the queue stays there until the user says so. */
export async function stopRun(): Promise<void> {
  pauseQueue();
  await cancelCurrent();
}

/** Cancels the current turn on the gateway, and only that one; then closes the page's own connections. */
export async function cancelCurrent(): Promise<void> {
  const jobId = S.activeJobId || (await Promise.race([S.jobNamed, sleep(NAMING_MS)])) || '';
  const reply = jobId
    ? await request(jobUrl(jobId, '/cancel'), { method: 'POST' })
    : S.sessionId
      ? await request(`${MOCK_BASE()}/chat/stop`, { body: { sessionId: S.sessionId } })
      : null;
  S.abortCtrl?.abort();
  for (const abort of jobAborts.values()) abort.abort();
  if (!reply || reply.ok) return;
  const failure = reply.status ? `HTTP ${reply.status}` : reply.message;
  addNotice(`取消接口不可达（${failure}）：已断开本地连接，当前任务可能仍在后台结束，稍后刷新会话可看结果。`);
}
