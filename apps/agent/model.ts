import { once } from 'node:events';
import http from 'node:http';
import https from 'node:https';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { transportCode } from '#common/fetch';
import { splitLines } from '#common/processes';
import { asRecord, cutPoints, isRecord, parseJson } from '#common/text';
import type { MessageBlock, MessageUsage } from '#contracts/agent-runtime';

export interface Endpoint {
  /** Without a slash at its end; `/v1/messages` comes after it. */
  url: string;
  key: string;
  model: string;
  maxTokens: number;
}

export interface Message {
  role: 'user' | 'assistant';
  content: MessageBlock[];
}

export interface ToolDescription {
  name: string;
  description: string;
  input_schema: object;
}

export interface Question {
  system: string;
  tools: ToolDescription[];
  messages: Message[];
}

export interface Reply {
  content: MessageBlock[];
  calls: ToolCall[];
  /** `max_tokens` when the answer was cut off. */
  stopReason: string;
  usage: MessageUsage;
  /** Why the answer broke off. Only its text is left then. */
  fault?: Error;
}

export interface ToolCall {
  id: string;
  name: string;
  /** Null when the model's input was cut off or is no JSON object. */
  input: Record<string, unknown> | null;
}

/** Told while a reply comes in. */
export interface ReplyListener {
  text(piece: string): void;
  thinking(): void;
  /** Something arrived, whatever it was. */
  alive(): void;
}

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
      if (error.passing === 'no' || (error.passing === 'maybe' && !underway) || !pause) throw error;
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

class ModelError extends Error {
  /** Whether the same question may succeed a little later. */
  readonly passing: 'yes' | 'maybe' | 'no';
  readonly retryAfterMs?: number;

  constructor(reason: string, passing: ModelError['passing'], retryAfterMs?: number) {
    super(`model endpoint: ${reason}`);
    this.passing = passing;
    this.retryAfterMs = retryAfterMs;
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
    if (reply.statusCode !== 200) throw await refusal(reply);
    await reading.readAll(reply);
  } catch (error) {
    if (error instanceof ModelError) throw error;
    // The code alone: the address in the message could be taken for a status
    const code = transportCode(error);
    throw new ModelError(code, ['ECONNRESET', 'ETIMEDOUT', 'EPIPE'].includes(code) ? 'yes' : 'maybe');
  }
  if (!reading.ended) throw new ModelError('ECONNRESET: the answer broke off', 'yes');
}

async function refusal(reply: http.IncomingMessage): Promise<ModelError> {
  const status = reply.statusCode ?? 0;
  const fault = faultText(await text(reply));
  const retryAfter = Number(reply.headers['retry-after'] ?? Number.NaN);
  return new ModelError(
    describeRefusal(status, fault),
    status === 408 || status === 429 || status >= 500 ? 'yes' : 'no',
    retryAfter >= 0 ? retryAfter * 1000 : undefined,
  );
}

/** Whoever started the turn knows a wrong address by `HTTP_404`; many endpoints answer 404 to a wrong model as well. */
function describeRefusal(status: number, fault: string): string {
  if (status === 413) return `the conversation is too long: ${fault}`;
  return `${status === 404 && /model/i.test(fault) ? '' : 'HTTP_'}${status} ${fault}`;
}

/** On one line, because the last line of an error is what the user gets to see. */
function faultText(body: string): string {
  const { type, message } = asRecord(asRecord(parseJson(body)).error);
  // a proxy on the way answers with a page
  const fault = message ? [type, message].filter(Boolean).join(': ') : body.replace(/<[^>]*>/g, ' ');
  return cutPoints(fault.replace(/\s+/g, ' ').trim(), 300);
}

/** Puts a reply together from the events of its stream. */
class ReplyReader {
  /** Some of the answer's text was passed on and cannot be taken back. */
  begun = false;
  ended = false;
  readonly #listener: ReplyListener;
  readonly #parts = new Map<number, { block: MessageBlock; input: string }>();
  #inputTokens = 0;
  #outputTokens = 0;
  #stopReason = '';

  constructor(listener: ReplyListener) {
    this.#listener = listener;
  }

  /** Reads up to the end of the answer. Some endpoints keep the connection open after it. */
  async readAll(reply: http.IncomingMessage): Promise<void> {
    const lines = splitLines((line) => this.#line(line));
    for await (const chunk of reply.on('error', () => {}).iterator({ destroyOnReturn: false })) {
      lines.write(chunk);
      if (this.ended) return void reply.resume();
    }
    lines.end();
  }

  #line(line: string): void {
    this.#listener.alive(); // a busy endpoint keeps the line open with comments
    if (!line.startsWith('data:') || this.ended) return;
    const event = JSON.parse(line.slice('data:'.length));
    if (event.type === 'message_start') this.#inputTokens = countInput(event.message.usage);
    if (event.type === 'content_block_start') this.#start(event.index, event.content_block);
    if (event.type === 'content_block_delta') this.#add(event.index, event.delta);
    if (event.type === 'message_delta') {
      this.#stopReason = event.delta.stop_reason;
      this.#outputTokens = event.usage?.output_tokens ?? 0;
    }
    if (event.type === 'message_stop') this.ended = true;
    if (event.type === 'error') throw new ModelError(`${event.error.type}: ${event.error.message}`, 'yes');
  }

  #start(index: number, block: MessageBlock): void {
    this.#parts.set(index, { block, input: '' });
    if (block.type === 'thinking') this.#listener.thinking();
  }

  #add(index: number, delta: Record<string, string>): void {
    const part = this.#parts.get(index)!;
    const { block } = part;
    if (delta.type === 'input_json_delta') part.input += delta.partial_json;
    if (delta.type === 'thinking_delta') block.thinking = `${block.thinking ?? ''}${delta.thinking}`;
    if (delta.type === 'signature_delta') block.signature = delta.signature;
    if (delta.type === 'text_delta' && delta.text) {
      block.text += delta.text;
      this.begun = true;
      this.#listener.text(delta.text);
    }
  }

  reply(): Reply {
    const content: MessageBlock[] = [];
    const calls: ToolCall[] = [];
    for (const { block, input: json } of this.#parts.values()) {
      if (block.type === 'text' ? !block.text : !this.ended) continue;
      content.push(block);
      if (block.type !== 'tool_use') continue;
      const input = parseJson(json || '{}');
      block.input = asRecord(input);
      calls.push({ id: String(block.id), name: String(block.name), input: isRecord(input) ? input : null });
    }
    const usage = {
      inputTokens: this.#inputTokens,
      outputTokens: this.#outputTokens,
      totalTokens: this.#inputTokens + this.#outputTokens,
    };
    return { content, calls, stopReason: this.#stopReason, usage };
  }
}

/** What the endpoint took from its cache was read as well. */
function countInput(usage: Record<string, number> = {}): number {
  const { input_tokens = 0, cache_read_input_tokens = 0, cache_creation_input_tokens = 0 } = usage;
  return input_tokens + cache_read_input_tokens + cache_creation_input_tokens;
}
