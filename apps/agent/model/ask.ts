import { once } from 'node:events';
import http from 'node:http';
import https from 'node:https';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { transportCode } from '#common/fetch';
import type { Endpoint, Question } from './question.ts';
import { ModelError, refusalOf } from './refusals.ts';
import { type Reply, type ReplyListener, ReplyReader } from './reply.ts';

/** Waits before each further attempt, where the endpoint names none. */
const RETRY_WAITS_MS = [500, 2000, 5000];
/** Amid a turn, giving up would lose what was done so far. */
const PATIENT_WAITS_MS = [...RETRY_WAITS_MS, 15_000, 30_000];
const LONGEST_WAIT_MS = 60_000;

/** Asks once, and again after rate limits and broken connections, as long as nothing of the answer was passed on. */
export async function askModel(endpoint: Endpoint, question: Question, listener: ReplyListener): Promise<Reply> {
  const underway = question.messages.at(-1)!.content.some(({ type }) => type === 'tool_result');
  const waits = [...(underway ? PATIENT_WAITS_MS : RETRY_WAITS_MS)];
  for (;;) {
    const reading = new ReplyReader(listener);
    try {
      await send(endpoint, question, reading);
      return reading.reply();
    } catch (error) {
      if (!(error instanceof ModelError)) throw error;
      if (reading.begun) return { ...reading.reply(), fault: error };
      const pause = waits.shift();
      const passing = error.kind === 'passing' || (error.kind === 'unreachable' && underway);
      if (!passing || !pause) throw error;
      const waitMs = error.retryAfterMs ?? pause;
      if (waitMs > LONGEST_WAIT_MS) throw error;
      await showLife(listener, () => wait(waitMs));
    }
  }
}

/** Tells the listener that a task with a known end goes on, though nothing arrives. */
export async function showLife<T>(listener: Pick<ReplyListener, 'alive'>, task: () => T | Promise<T>): Promise<T> {
  const signs = setInterval(() => listener.alive(), 1000);
  try {
    return await task();
  } finally {
    clearInterval(signs);
  }
}

async function send(endpoint: Endpoint, question: Question, reading: ReplyReader): Promise<void> {
  const { request } = endpoint.url.startsWith('https:') ? https : http;
  const asking = request(`${endpoint.url}/v1/messages`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'anthropic-version': '2023-06-01', 'x-api-key': endpoint.key },
  });
  asking.setSocketKeepAlive(true, 15_000); // a model may think for long; only a lost connection is given up
  asking.on('error', () => {}); // also reported where the reply is awaited or read
  asking.end(JSON.stringify({ model: endpoint.model, max_tokens: endpoint.maxTokens, stream: true, ...question }));
  try {
    const [reply] = (await once(asking, 'response')) as [http.IncomingMessage];
    if (reply.statusCode !== 200) {
      throw refusalOf(reply.statusCode ?? 0, await text(reply), reply.headers['retry-after']);
    }
    await reading.readAll(reply);
  } catch (error) {
    if (error instanceof ModelError) throw error;
    // The code alone: the address in the message could be taken for a status
    const code = transportCode(error);
    throw new ModelError(code, ['ECONNRESET', 'ETIMEDOUT', 'EPIPE'].includes(code) ? 'passing' : 'unreachable');
  }
  if (!reading.ended) throw new ModelError('ECONNRESET: the answer broke off', 'passing');
}
