import { cutUnits } from '#common';
import type { RunningState } from '#contracts/chat';
import { type ChatJob, emit, expireQuestions } from './job.ts';

const MAX_JOBS = 40;
const KEEP_AFTER_END_MS = 60_000;
const DUPLICATE_WINDOW_MS = 10_000;
const MESSAGE_KEY_MAX = 200;

/** In order of creation. A restarted gateway has none. */
const jobs = new Map<string, ChatJob>();
let created = 0;

export function createJob(turn: Partial<Pick<ChatJob, 'appId' | 'sessionId' | 'message' | 'plan'>> = {}): ChatJob {
  const at = Date.now();
  const job: ChatJob = {
    id: `job_${at.toString(36)}_${++created}`,
    appId: turn.appId ?? '',
    sessionId: turn.sessionId ?? '',
    message: messageKey(turn.message ?? ''),
    plan: turn.plan ?? false,
    status: 'running',
    at,
    phase: '',
    steps: 0,
    chars: 0,
    events: [],
    lastSeq: 0,
    text: '',
    textTruncated: false,
    timeline: [],
    agents: new Map(),
    questions: new Map(),
    askLog: [],
    pending: null,
    subs: new Set(),
  };
  jobs.set(job.id, job);
  prune(at);
  return job;
}

/** Forgets the oldest ended jobs beyond the limit, never one that a page may still be coming back to. */
function prune(now: number): void {
  const surplus = jobs.size - MAX_JOBS;
  if (surplus <= 0) return;
  const old = [...jobs.values()].filter(
    (job) => job.status !== 'running' && now - (job.endedAt ?? job.at) > KEEP_AFTER_END_MS,
  );
  for (const job of old.sort((a, b) => a.at - b.at).slice(0, surplus)) jobs.delete(job.id);
}

export function getJob(id: string): ChatJob | null {
  return jobs.get(id) ?? null;
}

export function _jobCount(): number {
  return jobs.size;
}

/** The session's latest job, running or ended. */
export function latestJobForSession(sessionId: string): ChatJob | null {
  let latest: ChatJob | null = null;
  for (const job of jobs.values()) {
    if (sessionId && job.sessionId === sessionId && (!latest || job.at > latest.at)) latest = job;
  }
  return latest;
}

/**
 * The running job that the same message started a moment ago: a page that sends it twice gets one turn. Once a new
 * session has its id, its job is no longer taken for a repeat.
 */
export function findRunningDuplicate(message: string, sessionId = '', withinMs = DUPLICATE_WINDOW_MS): ChatJob | null {
  const key = messageKey(message);
  const since = Date.now() - withinMs;
  for (const job of jobs.values()) {
    if (job.status === 'running' && job.sessionId === sessionId && job.message === key && job.at >= since) return job;
  }
  return null;
}

function messageKey(message: string): string {
  return cutUnits(message, MESSAGE_KEY_MAX);
}

/** The running turn of each session that has one, the latest where there are several. */
export function runningBySession(): Map<string, RunningState> {
  const now = Date.now();
  const running = new Map<string, RunningState>();
  for (const job of jobs.values()) {
    if (job.status !== 'running' || !job.sessionId) continue;
    const known = running.get(job.sessionId);
    if (!known || known.startedAt <= job.at) running.set(job.sessionId, runningState(job, now));
  }
  return running;
}

function runningState(job: ChatJob, now: number): RunningState {
  const { id: jobId, at: startedAt, phase, steps, chars, message } = job;
  const asked = job.pending ? job.questions.get(job.pending) : undefined;
  const question = asked ? { id: asked.id, header: asked.header, question: asked.question } : null;
  const elapsedMs = now - startedAt;
  return { jobId, startedAt, elapsedMs, phase, steps, chars, message, waiting: question !== null, question };
}

/**
 * Marks a running job cancelled; false when it had ended. The caller stops the agent's run afterwards: the turn then
 * finds its job cancelled and does not take the end of the run for a failure.
 */
export function cancelJob(job: ChatJob | null): boolean {
  if (job?.status !== 'running') return false;
  expireQuestions(job, 'cancelled');
  job.status = 'cancelled';
  job.endedAt = Date.now();
  const plan = job.plan ? ({ plan: true } as const) : {};
  emit(job, { kind: 'done', ok: false, error: 'cancelled', answer: '', sessionId: job.sessionId, ...plan });
  return true;
}

/** Cancels the running jobs of a session, or all of them for an empty id, and gives their number. */
export function cancelJobsForSession(sessionId: string): number {
  return runningJobs(sessionId).filter(cancelJob).length;
}

/** The running jobs of a session, or all of them for an empty id. */
export function runningJobs(sessionId: string): ChatJob[] {
  return [...jobs.values()].filter((job) => job.status === 'running' && (!sessionId || job.sessionId === sessionId));
}
