/*
 * Lets a client follow a chat job, cancel it and settle the questions it asks. A job id in the
 * path goes through `jobOf` first, so an unknown job is refused before anything is done. Calls
 * that ask, answer or skip a question return an outcome, which `questionOf` turns into a reply or
 * a refusal.
 */
import { Refusal, textOf } from '#common';
import * as calls from '#contracts/chat';
import { stopJob } from '#runtime';
import { type Answer, answer, route, routeGroup, serve } from '#server';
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

/**
 * The latest job of a session is looked up without `jobOf`, so a session that has none is not
 * refused with `job_not_found`.
 */
export const routes = routeGroup({ envelope: featureForm }, [
  serve(calls.latestJob, {}, ({ query }) => ({ job: jobSummary(latestJobForSession(query.sessionId ?? '')) })),
  serve(calls.jobState, {}, ({ params, query }) => ({
    job: jobSummary(jobOf(params.id), { snapshot: query.snapshot === '1' }),
  })),
  route('GET', '/chat/jobs/:id/events', { raw: true, stream: true }, ({ res, params, query }) =>
    pipeJobEvents(jobOf(params.id!), res, Number(query.from)),
  ),
  serve(calls.cancelJob, {}, ({ params }) => cancel(jobOf(params.id))),
  serve(calls.askQuestion, {}, ({ params, body }) => questionOf(askQuestion(jobOf(params.id), body ?? {}))),
  serve(calls.awaitAnswer, {}, ({ params, query }) => awaitAnswer(jobOf(params.id), params.qid, Number(query.wait))),
  serve(calls.answerQuestion, {}, ({ params, body }) =>
    questionOf(answerQuestion(jobOf(params.id), textOf(body?.qid), body ?? {})),
  ),
  serve(calls.skipQuestion, {}, ({ params, body }) => questionOf(skipQuestion(jobOf(params.id), textOf(body?.qid)))),
]);

function jobOf(id: string): ChatJob {
  const job = getJob(id);
  if (job) return job;
  throw new Refusal('job_not_found');
}

function cancel(job: ChatJob) {
  const wasRunning = cancelJob(job);
  // `stopJob` is called only if the job was still running when it was cancelled; for a finished
  // one `stopped` is simply false. The summary is made after both steps and so shows the job as
  // they left it.
  const stopped = wasRunning && stopJob(job.id);
  return { job: jobSummary(job), wasRunning, stopped };
}

/** Holds the request until the question is settled, or for `wait` seconds; then the caller asks again. */
async function awaitAnswer(job: ChatJob, qid: string, wait: number): Promise<Answer<{ result: calls.AskResult }>> {
  // A missing, zero or unreadable `wait` falls back to 25 seconds, because `NaN` and 0 are falsy;
  // 120 is cut to 55.
  const seconds = Math.min(wait || 25, 55);
  const result = await waitForQuestion(job, qid, seconds * 1000);
  if (result.status === 'not_found') throw new Refusal('question_not_found');
  // 202 marks a question that is still open, so a caller can tell from the status alone whether to
  // come back.
  return answer({ status: result.status === 'waiting' ? 202 : 200, data: { result } });
}

/** Who is refused gets the question that is in the way, under one code whatever the status. */
function questionOf(outcome: AskOutcome): { question: calls.AskQuestion } {
  if (outcome.ok) return { question: outcome.question };
  throw new Refusal(outcome.code, outcome.code, { code: 4400, data: { question: outcome.question } });
}
