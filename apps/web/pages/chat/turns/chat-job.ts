import type { ChatStreamEvent, DoneEvent, JobSummary } from '#contracts/chat';
import { failureText } from '#kit';
import { fetchJobSummary, latestJob, streamJobEvents } from '../../data/chat/chat.ts';
import { historyState, S } from '../chat-state.ts';
import { lastTurn } from '../history/chat-history.ts';
import { addNotice, bubbles, openAskPanel, removeBubble } from '../messages/index.ts';
import { enterBusy, leaveBusy } from './busy.ts';
import { applyRunEvent, createRunView, type RunView } from './chat-run.ts';
import { endForgotten } from './forgotten-job.ts';
import { forgetJob, keptJob } from './kept.ts';
import { fail, finish, type RunInfo } from './run-outcome.ts';
import { adoptSession } from './session.ts';
import { UNHEARD } from './stop.ts';

export { cancelCurrent, stopRun } from './stop.ts';

// A turn outlives its connection: on the gateway it is a job that keeps its events. Only a `done` event, or a job that
// has ended, ends a bubble; a lost connection never does.

const POLL_MS = 1000;
const RECONNECTS = 30;
const DRAIN_MS = 2500;
/** A gateway that is away when a stream breaks is often back a moment later. */
const AWAY_MS = 5000;

/** Ends early when the signal is given. */
function sleep(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (signal?.aborted) return resolve();
    setTimeout(resolve, ms);
    signal?.addEventListener('abort', () => resolve(), { once: true });
  });
}

interface JobReply {
  job: JobSummary | null;
  /** Why there is no job to read. */
  error: string;
  /** The gateway answered that it holds no such job: it was started anew, or the job ended long ago. */
  gone: boolean;
}

async function readJob(id: string, options?: { snapshot: boolean }): Promise<JobReply> {
  const reply = await fetchJobSummary(id, options);
  const job = (reply.ok && reply.data?.job) || null;
  return { job, error: job ? '' : reply.ok ? 'bad_response' : failureText(reply), gone: reply.status === 404 };
}

/** Follows a turn in its bubble, from where that stands, until the turn ends or the page gives up. */
export async function attachJob(view: RunView): Promise<void> {
  const own = !S.busy; // else the sender that handed its bubble over stays busy, and leaves that state itself
  if (own) enterBusy();
  const abort = new AbortController();
  S.abortCtrl = abort;
  S.activeJobId = view.jobId;
  try {
    const { job, error, gone } = await findJob(view, abort.signal);
    if (gone) await endForgotten(view);
    else if (abort.signal.aborted) endClosed(view, abort.signal.reason);
    else if (!job) fail(view, `接回失败：${error}`, `/chat/jobs/${view.jobId}`);
    else if (job.status === 'running') await follow(view, job, abort);
    else await finishEnded(view, job);
  } finally {
    view.stopTicker();
    if (own) {
      S.activeJobId = '';
      leaveBusy();
      setTimeout(jobOver); // what was queued meanwhile goes out after the job, never beside it
    }
  }
}

async function findJob(view: RunView, signal: AbortSignal): Promise<JobReply> {
  const end = Date.now() + AWAY_MS;
  for (let attempt = 1; ; attempt++) {
    const reply = await readJob(view.jobId, { snapshot: true });
    if (reply.job || reply.gone || signal.aborted || Date.now() > end) return reply;
    view.reconnecting(attempt);
    await sleep(500, signal);
  }
}

let jobOver = () => {};

/** Called when the page is idle again after it followed a job on its own. */
export function onJobOver(next: () => void): void {
  jobOver = next;
}

async function follow(view: RunView, job: JobSummary, abort: AbortController): Promise<void> {
  showPhase(view, job);
  if (view.lastSeq === 0 || lostEvents(view, job)) seed(view, job);
  view.startTicker();
  const watch = watchStatus(view, abort);
  try {
    await readToEnd(view, job.lastSeq, abort.signal, watch);
  } finally {
    clearInterval(watch.timer);
  }
}

/** Says that the turn goes on, and asks again what it still waits for. */
function showPhase(view: RunView, { id, question }: JobSummary): void {
  const waiting = question?.status === 'waiting';
  view.setStatus(waiting ? '等你回答…' : '正在继续执行…');
  if (!waiting) return;
  view.pendingQid = question.id;
  openAskPanel(question, id);
}

/** The gateway holds a job's first events only: what came after them is in its snapshot alone. */
function lostEvents({ lastSeq }: RunView, job: JobSummary): boolean {
  return (job.firstSeq > 0 && lastSeq < job.firstSeq - 1) || (job.dropped > 0 && lastSeq < job.lastSeq);
}

function seed(view: RunView, job: JobSummary): void {
  if (job.snapshot) view.seed(job.snapshot, job.lastSeq);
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
    const { job } = await readJob(view.jobId);
    if (!job || job.status === 'running') return;
    watch.ended = job;
    abort.abort();
  }, POLL_MS);
  return watch;
}

async function readToEnd(view: RunView, liveFrom: number, signal: AbortSignal, watch: StatusWatch): Promise<void> {
  for (let attempt = 1; attempt <= RECONNECTS; attempt++) {
    await showEvents(view, liveFrom, signal);
    if (view.done) return;
    if (watch.ended) return finishEnded(view, watch.ended);
    if (signal.aborted) return endClosed(view, signal.reason);
    view.reconnecting(attempt);
    await sleep(Math.min(1000 * attempt, 5000), signal);
    const { job, gone } = await readJob(view.jobId, { snapshot: true });
    if (gone) return endForgotten(view);
    if (!job) continue;
    if (job.status !== 'running') return finishEnded(view, job);
    showPhase(view, job);
    if (lostEvents(view, job)) seed(view, job);
  }
  fail(view, '重连超时：后台任务仍在运行，稍后刷新本页即可继续查看');
}

/** Ends a bubble whose connection the user's stop has closed. */
export function endClosed(view: RunView, reason: unknown): void {
  if (reason === UNHEARD) fail(view, '没能停止：网关没有回应，任务可能仍在运行');
  else finish(view, false, { error: 'cancelled', elapsedMs: view.elapsed() });
}

/** Reads a job's events from the last one drawn; those up to `liveFrom` happened before the page came. */
async function showEvents(view: RunView, liveFrom: number, signal: AbortSignal): Promise<void> {
  const take = (event: ChatStreamEvent) => {
    if (event.kind === 'done') {
      adoptSession(event.sessionId);
      forgetJob();
      finish(view, event.ok, infoOf(event));
    } else if (event.kind === 'session') adoptSession(event.sessionId);
    else if (!view.done) applyRunEvent(view, event, event.seq <= liveFrom); // a stopped agent may still complain
  };
  await streamJobEvents(view.jobId, view.lastSeq, signal, take);
}

/** What a `done` event says about its turn, as the bubble shows it. */
export function infoOf(event: DoneEvent & { seq?: number }): RunInfo {
  const { answer, error, seq, elapsedMs, plan, artifacts, turnId, changeCount, agents, team } = event;
  return { answer, error, seq, elapsedMs, plan: plan === true, artifacts, turnId, changeCount, agents, team };
}

/** Reads what an ended job still holds; true when that ended the bubble. */
async function drainJobEvents(view: RunView, limitMs = DRAIN_MS): Promise<boolean> {
  await showEvents(view, Number.POSITIVE_INFINITY, AbortSignal.timeout(limitMs));
  return view.done;
}

/** An ended job still hands out its last events, `done` among them as a rule; otherwise its summary tells the end. */
async function finishEnded(view: RunView, job: JobSummary): Promise<void> {
  if (await drainJobEvents(view)) return;
  const whole = (await readJob(view.jobId, { snapshot: true })).job ?? job;
  if (view.lastSeq < whole.lastSeq) seed(view, whole);
  const error = job.status === 'done' ? '' : job.status === 'cancelled' ? 'cancelled' : `job_${job.status}`;
  finish(view, job.status === 'done', { answer: view.bubble.text, error, seq: job.lastSeq, elapsedMs: job.elapsedMs });
}

/**
 * At page start: takes up the session's turn that still runs, or that ended before its answer was stored. False when
 * there surely is none.
 */
export async function maybeAttachRunningJob(): Promise<boolean> {
  const kept = S.sessionId ? '' : keptJob();
  if (!S.sessionId && !kept) return false;
  const reply = kept ? await fetchJobSummary(kept) : await latestJob(S.sessionId);
  if (!reply.ok && !(kept && reply.status === 404)) {
    console.warn(`[davudov] 无法查询后台任务：${failureText(reply)}`);
    addNotice(`无法查询后台任务：${failureText(reply)}（若任务其实在跑，完成后重进本会话即可看到结果）`);
    return true;
  }
  const job = reply.data?.job;
  if (!kept && (!job || (job.status !== 'running' && isStored(job)))) return false;
  for (const bubble of bubbles.filter(({ placeholder }) => placeholder)) removeBubble(bubble);
  removeCopy();
  const view = createRunView('attach', job?.startedAt);
  view.jobId = job?.id ?? kept;
  const turn = lastTurn();
  if (turn) view.sending = { do: 'send', turn: { ...turn, plan: job?.plan } }; // a stopped plan isn't carried on
  S.lastUserText ||= turn?.text ?? '';
  await attachJob(view);
  return true;
}

/** Whether the history that was drawn holds what an ended job has said. */
function isStored(job: JobSummary): boolean {
  const { merged } = historyState;
  if (merged.at(-1)?.status === 'running') return false;
  return job.chars === 0 || merged.some((row) => row.role === 'bot' && row.text);
}

/** Removes what there is already of the answer that the job draws whole: what a session file or the cache held of it. */
function removeCopy(): void {
  const last = bubbles.at(-1);
  if (last?.role === 'bot' && last.status !== 'failed') removeBubble(last);
}
