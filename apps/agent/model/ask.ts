import { once } from 'node:events';
import http from 'node:http';
import https from 'node:https';
import { text } from 'node:stream/consumers';
import timers from 'node:timers/promises';
import { transportCode } from '#common/fetch';
import { doorHeaders } from '#contracts/model-endpoints';
import { readRefusal } from '#contracts/model-refusals';
import { fromCompletions, toCompletions } from './completions.ts';
import type { Endpoint, Question } from './question.ts';
import { ModelError, refused } from './refusals.ts';
import { type Reply, type ReplyListener, ReplyReader } from './reply.ts';

/** Waits before each further attempt, where the endpoint names none. */
const RETRY_WAITS_MS = [500, 2000, 5000];
/** Amid a turn, giving up would lose what was done so far. */
const PATIENT_WAITS_MS = [...RETRY_WAITS_MS, 15_000, 30_000];
const LONGEST_WAIT_MS = 60_000;
/** So long a question may stand in an endpoint's queue, and a model may take to load. */
const BUSY_MS = 10 * 60_000;
const LOADING_WAIT_MS = 10_000;

/**
 * Asks once, and again after rate limits and broken connections, as long as nothing of the answer was passed on.
 * `goesOn` says that the answer is the rest of one that broke off.
 */
export async function askModel(
  endpoint: Endpoint,
  question: Question,
  listener: ReplyListener,
  goesOn = false,
): Promise<Reply> {
  const underway = goesOn || question.messages.at(-1)!.content.some(({ type }) => type === 'tool_result');
  const waitBeforeNext = patience(underway);
  for (;;) {
    const reading = new ReplyReader(listener, endpoint.key);
    try {
      await send(endpoint, question, reading, listener);
      const reply = reading.reply();
      if (reply.stopReason !== 'refusal') return reply;
      throw refused({ kind: 'content', status: 200, words: 'refusal' });
    } catch (error) {
      if (!(error instanceof ModelError) || error.kind === 'content') throw error;
      if (reading.begun) return { ...reading.reply(), fault: error };
      const waitMs = waitBeforeNext(error);
      if (waitMs === null) throw error;
      await showLife(listener, () => timers.setTimeout(waitMs));
    }
  }
}

/** Says after each fault how long to wait before the question is put again; null when that is hopeless. */
function patience(underway: boolean): (fault: ModelError) => number | null {
  const waits = [...(underway ? PATIENT_WAITS_MS : RETRY_WAITS_MS)];
  const loadedBy = Date.now() + BUSY_MS;
  return ({ kind, retryAfterMs }) => {
    if (kind === 'loading') return Date.now() < loadedBy ? LOADING_WAIT_MS : null;
    const pause = waits.shift();
    if (!pause || (kind !== 'passing' && !(kind === 'unreachable' && underway))) return null;
    const waitMs = retryAfterMs ?? pause;
    return waitMs > LONGEST_WAIT_MS ? null : waitMs;
  };
}

/** Tells the listener that a task goes on, though nothing arrives; of one without a known end, only for so long. */
export async function showLife<T>(
  listener: Pick<ReplyListener, 'alive'>,
  task: () => T | Promise<T>,
  longestMs = Number.POSITIVE_INFINITY,
): Promise<T> {
  const until = Date.now() + longestMs;
  const signs = setInterval(() => Date.now() < until && listener.alive(), 1000);
  try {
    return await task();
  } finally {
    clearInterval(signs);
  }
}

async function send(
  endpoint: Endpoint,
  question: Question,
  reading: ReplyReader,
  listener: ReplyListener,
): Promise<void> {
  const { door } = endpoint.doors;
  const { request } = door.url.startsWith('https:') ? https : http;
  const asking = request(door.url, { method: 'POST', headers: doorHeaders(door, endpoint.key) });
  asking.setSocketKeepAlive(true, 15_000); // a model may think for long; only a lost connection is given up
  asking.on('error', () => {}); // also reported where the reply is awaited or read
  const { model, maxTokens: max_tokens, unthinking } = endpoint;
  const body = { model, max_tokens, stream: true, ...(unthinking && { thinking: { type: 'disabled' } }), ...question };
  const translated = door.form === 'completions';
  asking.end(JSON.stringify(translated ? toCompletions(body) : body));
  try {
    const answered = once(asking, 'response') as Promise<[http.IncomingMessage]>;
    // while the connection stands, so does the question: a queue is silent, and whoever asks anew comes last in it
    const queued = { alive: () => asking.socket?.connecting === false && listener.alive() };
    const [reply] = await showLife(queued, () => answered, BUSY_MS);
    const { statusCode = 0, headers } = reply;
    const isPage = headers['content-type']?.startsWith('text/html'); // a console answers everything with one
    if (statusCode !== 200 || isPage) {
      throw refused(readRefusal(statusCode, await text(reply), endpoint.key), headers['retry-after']);
    }
    await reading.readAll(reply, translated ? fromCompletions() : undefined);
  } catch (error) {
    if (error instanceof ModelError) throw error;
    // The code alone: the address in the message could be taken for a status
    const code = transportCode(error);
    const passing = ['ECONNRESET', 'ETIMEDOUT', 'EPIPE'].includes(code);
    throw new ModelError(`model endpoint: ${code}`, passing ? 'passing' : 'unreachable');
  }
  if (!reading.ended) throw new ModelError('model endpoint: ECONNRESET: the answer broke off', 'passing');
}
