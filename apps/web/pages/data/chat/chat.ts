import type { AskAnswer, ChatHealth, ChatStreamEvent, JobSummary, TurnRequest } from '#contracts/chat';
import type { ReplyModeChoice } from '#contracts/settings';
import { type Reply, readEvents, type StreamEnd } from '#kit';
import { askGateway, gateway, path } from '../gateway.ts';

type TakeEvent = (event: ChatStreamEvent) => void;

const SUMMARY_MS = 30_000;
const CANCEL_MS = 5000;

/** Whether the agent can work, and with what. */
export function chatHealth(signal?: AbortSignal): Promise<Reply<ChatHealth>> {
  return askGateway('/chat/health', { signal });
}

/** The ways to answer, as the gateway describes them. */
export function replyModes(): Promise<Reply<{ modes: ReplyModeChoice[] }>> {
  return askGateway('/chat/modes');
}

/** Starts a turn and hands over its events until it or the connection ends: it goes on as a job without its caller. */
export function streamTurn(body: TurnRequest, take: TakeEvent, signal: AbortSignal): Promise<StreamEnd> {
  return readEvents(`${gateway()}/chat/stream`, take, { body, signal });
}

/** The events of a job after the one with the number `from`, and then whatever comes. */
export function streamJobEvents(id: string, from: number, signal: AbortSignal, take: TakeEvent): Promise<StreamEnd> {
  return readEvents(gateway() + path`/chat/jobs/${id}/events?from=${from}`, take, { signal, cache: 'no-store' });
}

/** With `snapshot` also what the job has produced so far. */
export function fetchJobSummary(id: string, { snapshot = false } = {}): Promise<Reply<{ job: JobSummary }>> {
  return askGateway(path`/chat/jobs/${id}` + (snapshot ? '?snapshot=1' : ''), { timeoutMs: SUMMARY_MS });
}

/** The newest job of a session, running or not. */
export function latestJob(sessionId: string): Promise<Reply<{ job: JobSummary | null }>> {
  return askGateway(path`/chat/jobs/latest?sessionId=${sessionId}`, { timeoutMs: SUMMARY_MS });
}

/** Also tells how a job ended that was over before. */
export function cancelJob(id: string): Promise<Reply<{ job: JobSummary }>> {
  return askGateway(path`/chat/jobs/${id}/cancel`, { method: 'POST', timeoutMs: CANCEL_MS });
}

/** Cancels whatever runs in a session. */
export function stopSession(sessionId: string): Promise<Reply<object>> {
  return askGateway('/chat/stop', { body: { sessionId }, timeoutMs: CANCEL_MS });
}

/** Answers a question that a job waits for. The user sees that it is on its way, however long it takes. */
export function answerQuestion(jobId: string, answer: AskAnswer): Promise<Reply<unknown>> {
  return askGateway(path`/chat/jobs/${jobId}/answer`, { body: answer, timeoutMs: 0 });
}

export function skipQuestion(jobId: string, qid: string): Promise<Reply<unknown>> {
  return askGateway(path`/chat/jobs/${jobId}/skip`, { body: { qid }, timeoutMs: 0 });
}
