/*
 * Bounds what an agent may ask the user and what the user may answer, and lets callers wait for
 * the outcome. A request is checked, cut to size and stored in the job's `questions`, with
 * `pending` naming the open one. Answering and skipping look it up and, like the deadline timer,
 * end it through `settleQuestion`, which changes the stored object in place and wakes the waiters.
 * Callers get copies without the timer and the waiters.
 */
import { asRecord, cutUnits, recordsIn, textOf } from '#common';
import type { Unchecked } from '#contracts/call';
import type { AskAnswer, AskOption, AskQuestion, AskRequest, AskResult } from '#contracts/chat';
import { type ChatJob, emit, type JobQuestion, settleQuestion } from './job.ts';

/**
 * Both the default and the upper limit: a request can shorten the wait but not lengthen it.
 */
export const ASK_TIMEOUT_MS = 10 * 60_000;
const ASK_TIMEOUT_MIN_MS = 5000;
const MAX_OPTIONS = 9;

export type AskRefusal =
  | 'job_not_running'
  | 'question_already_pending'
  | 'question_required'
  | 'question_not_found'
  | 'question_expired'
  | 'question_already_answered'
  | 'answer_required'
  | 'single_choice_only';

export type AskOutcome =
  { ok: true; question: AskQuestion } | { ok: false; code: AskRefusal; question: AskQuestion | null };

/** Hangs a question on a running job. One at a time: the user sees a single panel. */
export function askQuestion(
  job: ChatJob,
  request: Unchecked<AskRequest>,
  options: { timeoutMs?: number } = {},
): AskOutcome {
  if (job.status !== 'running') return refuse('job_not_running');
  const waiting = findQuestion(job, '');
  if (waiting) return refuse('question_already_pending', waiting);
  if (!textOf(request.question)) return refuse('question_required');

  const timeoutMs = askTimeout(options.timeoutMs || request.timeoutMs);
  const question = questionOf(`q_${job.id}_${job.questions.size + 1}`, request, timeoutMs);
  job.questions.set(question.id, question);
  // Pending and phase are set before the event goes out, so a follower that looks at the job from
  // its callback finds the question in place.
  job.pending = question.id;
  job.phase = 'waiting_user';
  question.deadline = setTimeout(() => settleQuestion(job, question, 'expired', { reason: 'timeout' }), timeoutMs);
  question.deadline.unref();
  emit(job, { kind: 'ask', question: publicQuestion(question) });
  return { ok: true, question: publicQuestion(question) };
}

/**
 * Missing, zero or non-numeric values give the default of 600,000 ms; 3000 is raised to 5000, and
 * 1,200,000 is lowered to 600,000.
 */
function askTimeout(value: unknown): number {
  const asked = Number(value) || ASK_TIMEOUT_MS;
  return Math.max(ASK_TIMEOUT_MIN_MS, Math.min(asked, ASK_TIMEOUT_MS));
}

function questionOf(id: string, request: Unchecked<AskRequest>, timeoutMs: number): JobQuestion {
  const createdAt = Date.now();
  const page = asRecord(request.page);
  return {
    id,
    createdAt,
    status: 'waiting',
    header: cutUnits(plainText(request.header), 40),
    question: cutUnits(textOf(request.question), 600),
    options: optionsOf(request.options),
    allowFreeText: request.allowFreeText !== false,
    multiSelect: Boolean(request.multiSelect),
    page: { index: Number(page.index) || 1, total: Number(page.total) || 1 },
    deadlineAt: createdAt + timeoutMs,
    selected: [],
    text: '',
    reason: '',
    waiters: new Set(),
  };
}

/**
 * Options without a label are dropped before the cut, so they use up no place: one blank and
 * twelve good ones give the first nine good ones. Answers number the options from 1 in this kept
 * list.
 */
function optionsOf(value: unknown): AskOption[] {
  return recordsIn(value)
    .map((option) => ({
      label: cutUnits(textOf(option.label), 80),
      description: cutUnits(textOf(option.description), 240),
      value: cutUnits(plainText(option.value), 80),
    }))
    .filter((option) => option.label)
    .slice(0, MAX_OPTIONS);
}

/** Like `textOf`, with the white space that the user or the agent put around it. */
function plainText(value: unknown): string {
  return typeof value === 'string' ? value : textOf(value);
}

/** Answers the question `qid`, or the one that waits when the id is empty. */
export function answerQuestion(job: ChatJob, qid: string, answer: Unchecked<AskAnswer>): AskOutcome {
  const found = openQuestion(job, qid);
  if (!found.ok) return found;
  const { question } = found;
  const selected = chosenOptions(answer.optionIndexes, question.options.length);
  const text = cutUnits(plainText(answer.text), 1000);
  // White space alone is no answer, but around real text it is kept. A refusal here or below
  // leaves the question waiting, so the user can try again.
  if (!selected.length && !text.trim()) return refuse('answer_required');
  if (selected.length > 1 && !question.multiSelect) return refuse('single_choice_only');
  settleQuestion(job, question, 'answered', { selected, text });
  return { ok: true, question: publicQuestion(question) };
}

export function skipQuestion(job: ChatJob, qid: string): AskOutcome {
  const found = openQuestion(job, qid);
  if (!found.ok) return found;
  settleQuestion(job, found.question, 'skipped');
  return { ok: true, question: publicQuestion(found.question) };
}

/**
 * An expired question has a code of its own; answered and skipped ones share
 * `question_already_answered`.
 */
function openQuestion(job: ChatJob, qid: string): { ok: true; question: JobQuestion } | (AskOutcome & { ok: false }) {
  const question = findQuestion(job, qid);
  if (!question) return refuse('question_not_found');
  if (question.status === 'expired') return refuse('question_expired', question);
  if (question.status !== 'waiting') return refuse('question_already_answered', question);
  return { ok: true, question };
}

/**
 * Numbers count from 1. With nine options, [0, 2, 2, 99] gives [2], so a repeated choice still
 * passes as a single one.
 */
function chosenOptions(value: unknown, count: number): number[] {
  if (!Array.isArray(value)) return [];
  const numbers = value.map(Number).filter((n) => Number.isInteger(n) && n >= 1 && n <= count);
  return [...new Set(numbers)].sort((a, b) => a - b);
}

/** Waits until the question is settled, at most `timeoutMs`; then it is still `waiting` and the caller asks again. */
export function waitForQuestion(job: ChatJob, qid: string, timeoutMs = 25_000): Promise<AskResult> {
  const question = findQuestion(job, qid);
  if (!question) return Promise.resolve({ qid, status: 'not_found', selected: [], text: '', reason: '' });
  if (question.status !== 'waiting') return Promise.resolve(resultOf(question));
  return new Promise((resolve) => {
    // Called by `settleQuestion` or by the timer, whichever is first, and it undoes the other.
    // `settleQuestion` is looping over this set at the time, which a JavaScript `Set` allows while
    // entries are deleted.
    const wake = () => {
      clearTimeout(timer);
      question.waiters.delete(wake);
      resolve(resultOf(question));
    };
    const timer = setTimeout(wake, Math.max(1000, timeoutMs));
    timer.unref();
    question.waiters.add(wake);
  });
}

function resultOf({ id: qid, status, selected, text, reason }: JobQuestion): AskResult {
  return { qid, status, selected, text, reason };
}

/**
 * An empty id means the pending question. Once that has ended, `pending` is null and nothing is
 * found, so a late caller has to name the id.
 */
function findQuestion(job: ChatJob, qid: string): JobQuestion | undefined {
  return job.questions.get(qid || job.pending || '');
}

function refuse(code: AskRefusal, question?: JobQuestion): AskOutcome & { ok: false } {
  return { ok: false, code, question: publicQuestion(question) };
}

/** A question without what only the gateway needs of it; null for none. */
export function publicQuestion(question: JobQuestion): AskQuestion;
export function publicQuestion(question: JobQuestion | undefined): AskQuestion | null;
/**
 * The copy keeps the status of this moment; settling the question later does not change it. A new
 * internal field of `JobQuestion` has to be taken out here too, or it reaches the pages.
 */
export function publicQuestion(question: JobQuestion | undefined): AskQuestion | null {
  if (!question) return null;
  const { waiters, deadline, ...rest } = question;
  return rest;
}
