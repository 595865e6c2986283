import type {
  AskLogEntry,
  AskQuestion,
  AskReason,
  AskStatus,
  ChatEvent,
  ChatStreamEvent,
  JobStatus,
} from '#contracts/chat';
import { type JobProgress, noteProgress } from './progress.ts';

export const MAX_EVENTS = 5000;
const ASK_LOG_MAX = 20;

/** One turn in memory: all that it streamed, so that a page can leave and take it up again. */
export interface ChatJob extends JobProgress {
  id: string;
  appId: string;
  message: string;
  /** It is to make a plan, and does nothing else. */
  plan: boolean;
  status: JobStatus;
  at: number;
  endedAt?: number;
  /** The first `MAX_EVENTS` events; an event stands at the position `seq` - 1. */
  events: ChatStreamEvent[];
  lastSeq: number;
  questions: Map<string, JobQuestion>;
  askLog: AskLogEntry[];
  /** The question that waits for the user. */
  pending: string | null;
  subs: Set<(event: ChatStreamEvent) => void>;
}

export interface JobQuestion extends AskQuestion {
  /** Each takes itself out when it is woken. */
  waiters: Set<() => void>;
  deadline?: NodeJS.Timeout;
}

/** Numbers an event, keeps it for replay, and tells everybody who follows the job. */
export function emit(job: ChatJob, event: ChatEvent): ChatStreamEvent {
  const stamped: ChatStreamEvent = { ...event, seq: ++job.lastSeq, t: Date.now() - job.at };
  if (job.events.length < MAX_EVENTS) job.events.push(stamped);
  noteProgress(job, stamped);
  if (stamped.kind === 'done') endJob(job, stamped.ok);
  for (const tell of [...job.subs]) {
    try {
      tell(stamped);
    } catch {
      // one reader's fault is not another's
    }
  }
  return stamped;
}

const texts = new WeakMap<ChatStreamEvent, string>();

/** An event as JSON, made once however many read it. */
export function eventText(event: ChatStreamEvent): string {
  let text = texts.get(event);
  if (text === undefined) {
    text = JSON.stringify(event);
    texts.set(event, text);
  }
  return text;
}

function endJob(job: ChatJob, ok: boolean): void {
  expireQuestions(job, ok ? 'done' : 'error');
  // The turn of a cancelled job ends later than the job; it stays cancelled.
  if (job.status !== 'cancelled') job.status = ok ? 'done' : 'error';
  job.endedAt = Date.now();
  job.phase = '';
}

/** Gives the number of questions that were still waiting. */
export function expireQuestions(job: ChatJob, reason: AskReason): number {
  const waiting = [...job.questions.values()].filter((question) => question.status === 'waiting');
  for (const question of waiting) settleQuestion(job, question, 'expired', { reason });
  return waiting.length;
}

/** Ends a question once, whoever comes first, and wakes all who wait for it. */
export function settleQuestion(
  job: ChatJob,
  question: JobQuestion,
  status: Exclude<AskStatus, 'waiting'>,
  { selected = [], text = '', reason = '' }: { selected?: number[]; text?: string; reason?: AskReason } = {},
): void {
  if (question.status !== 'waiting') return;
  Object.assign(question, { status, selected, text, reason });
  clearTimeout(question.deadline);
  if (job.pending === question.id) {
    job.pending = null;
    if (job.status === 'running') job.phase = '';
  }
  const { id, header, question: asked, options, page } = question;
  const answeredAt = Date.now();
  job.askLog.push({ id, status, header, question: asked, options, selected, text, reason, page, answeredAt });
  if (job.askLog.length > ASK_LOG_MAX) job.askLog.shift();
  emit(job, { kind: 'ask_done', qid: id, status, selected, text, reason });
  for (const wake of question.waiters) wake();
}
