import type { ServerResponse } from 'node:http';
import { asRecord, type RouteContext, type RouteSpec, textOf } from '#common';
import { stopJob } from '#runtime';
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
import { sendJson, sendOk } from '../http.ts';

export const routes: RouteSpec[] = [
  { method: 'GET', path: '/chat/jobs/latest', raw: true, handle: sendLatest },
  jobRoute('GET', '/chat/jobs/:id', (job, { res, query }) =>
    sendOk(res, { job: jobSummary(job, { snapshot: query.snapshot === '1' }) }),
  ),
  {
    ...jobRoute('GET', '/chat/jobs/:id/events', (job, { res, query }) => pipeJobEvents(job, res, Number(query.from))),
    stream: true,
  },
  jobRoute('POST', '/chat/jobs/:id/cancel', cancel),
  jobRoute('POST', '/chat/jobs/:id/ask', (job, { res, body }) => sendOutcome(res, askQuestion(job, fieldsOf(body)))),
  jobRoute('GET', '/chat/jobs/:id/ask/:qid', awaitAnswer),
  jobRoute('POST', '/chat/jobs/:id/answer', (job, { res, body }) =>
    sendOutcome(res, answerQuestion(job, textOf(body?.qid), fieldsOf(body))),
  ),
  jobRoute('POST', '/chat/jobs/:id/skip', (job, { res, body }) =>
    sendOutcome(res, skipQuestion(job, textOf(body?.qid))),
  ),
];

function jobRoute(method: string, path: string, handle: (job: ChatJob, ctx: RouteContext) => unknown): RouteSpec {
  return {
    method,
    path,
    raw: true,
    handle(ctx) {
      const job = getJob(ctx.params.id ?? '');
      return job ? handle(job, ctx) : sendJson(ctx.res, 404, { code: 4404, message: 'job_not_found' });
    },
  };
}

function sendLatest({ res, query }: RouteContext): void {
  const job = latestJobForSession(query.sessionId ?? '');
  sendOk(res, { job: job && jobSummary(job) });
}

function cancel(job: ChatJob, { res }: RouteContext): void {
  const wasRunning = cancelJob(job);
  const stopped = wasRunning && stopJob(job.id);
  sendOk(res, { job: jobSummary(job), wasRunning, stopped });
}

/** Holds the request until the question is settled, or for `wait` seconds; then the caller asks again. */
async function awaitAnswer(job: ChatJob, { res, query, params }: RouteContext): Promise<void> {
  const seconds = Math.min(Number(query.wait) || 25, 55);
  const result = await waitForQuestion(job, params.qid ?? '', seconds * 1000);
  if (result.status === 'not_found') return sendJson(res, 404, { code: 4404, message: 'question_not_found' });
  const status = result.status === 'waiting' ? 202 : 200;
  sendJson(res, status, { code: 0, message: 'success', data: { result } });
}

const REFUSAL_STATUS: Partial<Record<AskRefusal, number>> = {
  question_already_pending: 409,
  job_not_running: 409,
  question_expired: 409,
  question_already_answered: 409,
  question_not_found: 404,
};

function sendOutcome(res: ServerResponse, outcome: AskOutcome): void {
  const { question } = outcome;
  if (outcome.ok) sendOk(res, { question });
  else sendJson(res, REFUSAL_STATUS[outcome.code] ?? 400, { code: 4400, message: outcome.code, data: { question } });
}

function fieldsOf(body: unknown): Record<string, unknown> {
  return asRecord(body);
}
