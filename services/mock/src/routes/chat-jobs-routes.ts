import { asRecord, Refusal, textOf } from '#common';
import type { AskQuestion } from '#contracts/chat';
import { stopJob } from '#runtime';
import { type Answer, answer, type RouteContext, route, routeGroup } from '#server';
import {
  type AskOutcome,
  answerQuestion,
  askQuestion,
  type ChatJob,
  cancelJob,
  getJob,
  jobSummary,
  latestJobForSession,
  pipeJobEvents,
  skipQuestion,
  waitForQuestion,
} from '../chat-jobs.ts';
import { featureForm } from '../http.ts';

export const routes = routeGroup({ envelope: featureForm }, [
  route('GET', '/chat/jobs/latest', {}, ({ query }) => ({
    job: jobSummary(latestJobForSession(query.sessionId ?? '')),
  })),
  route('GET', '/chat/jobs/:id', {}, (ctx) => ({
    job: jobSummary(jobOf(ctx), { snapshot: ctx.query.snapshot === '1' }),
  })),
  route('GET', '/chat/jobs/:id/events', { raw: true, stream: true }, (ctx) =>
    pipeJobEvents(jobOf(ctx), ctx.res, Number(ctx.query.from)),
  ),
  route('POST', '/chat/jobs/:id/cancel', {}, (ctx) => cancel(jobOf(ctx))),
  route('POST', '/chat/jobs/:id/ask', {}, (ctx) => questionOf(askQuestion(jobOf(ctx), asRecord(ctx.body)))),
  route('GET', '/chat/jobs/:id/ask/:qid', {}, awaitAnswer),
  route('POST', '/chat/jobs/:id/answer', {}, (ctx) =>
    questionOf(answerQuestion(jobOf(ctx), textOf(ctx.body?.qid), asRecord(ctx.body))),
  ),
  route('POST', '/chat/jobs/:id/skip', {}, (ctx) => questionOf(skipQuestion(jobOf(ctx), textOf(ctx.body?.qid)))),
]);

function jobOf({ params }: RouteContext): ChatJob {
  const job = getJob(params.id!);
  if (job) return job;
  throw new Refusal('job_not_found');
}

function cancel(job: ChatJob) {
  const wasRunning = cancelJob(job);
  const stopped = wasRunning && stopJob(job.id);
  return { job: jobSummary(job), wasRunning, stopped };
}

/** Holds the request until the question is settled, or for `wait` seconds; then the caller asks again. */
async function awaitAnswer(ctx: RouteContext): Promise<Answer> {
  const seconds = Math.min(Number(ctx.query.wait) || 25, 55);
  const result = await waitForQuestion(jobOf(ctx), ctx.params.qid!, seconds * 1000);
  if (result.status === 'not_found') throw new Refusal('question_not_found');
  return answer({ status: result.status === 'waiting' ? 202 : 200, data: { result } });
}

/** Who is refused gets the question that is in the way, under one code whatever the status. */
function questionOf(outcome: AskOutcome): { question: AskQuestion } {
  if (outcome.ok) return { question: outcome.question };
  throw new Refusal(outcome.code, outcome.code, { code: 4400, data: { question: outcome.question } });
}
