import { asRecord, textOf } from '#common';
import { stopJob } from '#runtime';
import type { RouteContext, RouteSpec } from '#server';
import type { ChatJob } from '../chat/jobs/job.ts';
import {
  type AskOutcome,
  type AskRefusal,
  answerQuestion,
  askQuestion,
  skipQuestion,
  waitForQuestion,
} from '../chat/jobs/questions.ts';
import { cancelJob, getJob, latestJobForSession } from '../chat/jobs/registry.ts';
import { pipeJobEvents } from '../chat/jobs/stream.ts';
import { jobSummary } from '../chat/jobs/summary.ts';
import { rawRoute } from '../http.ts';
import { type Answer, answerRoute, refuse, sendAnswer, success } from '../plane/answer.ts';

export const routes: RouteSpec[] = [
  answerRoute('GET', '/chat/jobs/latest', latest),
  jobRoute('GET', '/chat/jobs/:id', (job, { query }) =>
    success({ job: jobSummary(job, { snapshot: query.snapshot === '1' }) }),
  ),
  { ...rawRoute('GET', '/chat/jobs/:id/events', sendEvents), stream: true },
  jobRoute('POST', '/chat/jobs/:id/cancel', cancel),
  jobRoute('POST', '/chat/jobs/:id/ask', (job, { body }) => answerOf(askQuestion(job, asRecord(body)))),
  jobRoute('GET', '/chat/jobs/:id/ask/:qid', awaitAnswer),
  jobRoute('POST', '/chat/jobs/:id/answer', (job, { body }) =>
    answerOf(answerQuestion(job, textOf(body?.qid), asRecord(body))),
  ),
  jobRoute('POST', '/chat/jobs/:id/skip', (job, { body }) => answerOf(skipQuestion(job, textOf(body?.qid)))),
];

const NO_JOB = refuse(404, 'job_not_found');

function jobRoute(
  method: string,
  path: string,
  answer: (job: ChatJob, ctx: RouteContext) => Answer | Promise<Answer>,
): RouteSpec {
  return answerRoute(method, path, (ctx) => {
    const job = getJob(ctx.params.id!);
    return job ? answer(job, ctx) : NO_JOB;
  });
}

function latest({ query }: RouteContext): Answer {
  const job = latestJobForSession(query.sessionId ?? '');
  return success({ job: job && jobSummary(job) });
}

async function sendEvents({ res, params, query }: RouteContext): Promise<void> {
  const job = getJob(params.id!);
  if (job) await pipeJobEvents(job, res, Number(query.from));
  else sendAnswer(res, NO_JOB);
}

function cancel(job: ChatJob): Answer {
  const wasRunning = cancelJob(job);
  const stopped = wasRunning && stopJob(job.id);
  return success({ job: jobSummary(job), wasRunning, stopped });
}

/** Holds the request until the question is settled, or for `wait` seconds; then the caller asks again. */
async function awaitAnswer(job: ChatJob, { query, params }: RouteContext): Promise<Answer> {
  const seconds = Math.min(Number(query.wait) || 25, 55);
  const result = await waitForQuestion(job, params.qid!, seconds * 1000);
  if (result.status === 'not_found') return refuse(404, 'question_not_found');
  return success({ result }, result.status === 'waiting' ? 202 : 200);
}

const REFUSAL_STATUS: Partial<Record<AskRefusal, number>> = {
  question_already_pending: 409,
  job_not_running: 409,
  question_expired: 409,
  question_already_answered: 409,
  question_not_found: 404,
};

function answerOf(outcome: AskOutcome): Answer {
  const { question } = outcome;
  if (outcome.ok) return success({ question });
  return {
    status: REFUSAL_STATUS[outcome.code] ?? 400,
    body: { code: 4400, message: outcome.code, data: { question } },
  };
}
