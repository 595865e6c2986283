import * as calls from '#contracts/chat';
import * as plugins from '#contracts/plugins';
import { stopTurns } from '#contracts/sessions';
import { readEvents, type StreamEnd } from '#kit';
import { askGateway, gateway, path } from '../gateway.ts';

type TakeEvent = (event: calls.ChatStreamEvent) => void;

const SUMMARY_MS = 30_000;
const CANCEL_MS = 5000;

export const chatHealth = (signal?: AbortSignal) => askGateway(calls.chatHealth, {}, null, { signal });
export const replyModes = () => askGateway(plugins.replyModes);

/** Starts a turn and hands over its events until it or the connection ends: it goes on as a job without its caller. */
export function streamTurn(body: calls.TurnRequest, take: TakeEvent, signal: AbortSignal): Promise<StreamEnd> {
  return readEvents(`${gateway()}/chat/stream`, take, { body, signal });
}

/** The events of a job after the one with the number `from`, and then whatever comes. */
export function streamJobEvents(id: string, from: number, signal: AbortSignal, take: TakeEvent): Promise<StreamEnd> {
  return readEvents(gateway() + path`/chat/jobs/${id}/events?from=${from}`, take, { signal, cache: 'no-store' });
}

/** With `snapshot` also what the job has produced so far. */
export const fetchJobSummary = (id: string, { snapshot = false } = {}) =>
  askGateway(calls.jobState, { id }, { snapshot: snapshot ? 1 : undefined }, { timeoutMs: SUMMARY_MS });
export const latestJob = (sessionId: string) =>
  askGateway(calls.latestJob, {}, { sessionId }, { timeoutMs: SUMMARY_MS });

export const cancelJob = (id: string) => askGateway(calls.cancelJob, { id }, null, { timeoutMs: CANCEL_MS });
export const stopSession = (sessionId: string) => askGateway(stopTurns, {}, { sessionId }, { timeoutMs: CANCEL_MS });

/** Answers a question that a job waits for. The user sees that it is on its way, however long it takes. */
export const answerQuestion = (jobId: string, answer: calls.AskAnswer) =>
  askGateway(calls.answerQuestion, { id: jobId }, answer, { timeoutMs: 0 });
export const skipQuestion = (jobId: string, qid: string) =>
  askGateway(calls.skipQuestion, { id: jobId }, { qid }, { timeoutMs: 0 });
