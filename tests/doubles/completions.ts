import type { TestContext } from 'node:test';
import { isRecord, parseJson } from '#common';
import { serve } from '../support.ts';

export interface CompletionsReply {
  status?: number;
  /** A record is sent as JSON. */
  body?: unknown;
  /** It is sent no earlier than this. */
  after?: Promise<unknown>;
}

export interface Completions {
  /** For `WEB_LLM_BASE`. */
  url: string;
  // biome-ignore lint/suspicious/noExplicitAny: a test states what it expects of a request
  requests: any[];
  /** What the next requests get, in their order. Others get the last question back. */
  next: CompletionsReply[];
}

export const MODEL_KEY = 'model-key-123456';

/** A chat-completions endpoint, which refuses what a real one refuses. */
export async function startCompletions(t: TestContext): Promise<Completions> {
  const requests: Completions['requests'] = [];
  const next: CompletionsReply[] = [];
  const url = await serve(t, async (req, res) => {
    const text = Buffer.concat(await Array.fromAsync(req as AsyncIterable<Buffer>)).toString();
    const asked = parseJson(text);
    const fault = faultOf(`${req.method} ${req.url}`, req.headers.authorization, asked);
    requests.push(asked);
    const reply = fault ?? next.shift() ?? { body: echo(asked as Asked) };
    await reply.after;
    const body = typeof reply.body === 'string' ? reply.body : JSON.stringify(reply.body ?? echo(asked as Asked));
    res.writeHead(reply.status ?? 200, { 'content-type': 'application/json' }).end(body);
  });
  return { url: `${url}/v1`, requests, next };
}

interface Asked {
  model?: string;
  messages: { role: string; content: string }[];
}

function faultOf(address: string, authorization: string | undefined, asked: unknown): CompletionsReply | null {
  const refuse = (status: number, message: string) => ({ status, body: { error: { message } } });
  if (address !== 'POST /v1/chat/completions') return refuse(404, `no such path: ${address}`);
  if (authorization !== `Bearer ${MODEL_KEY}`) return refuse(401, `Incorrect API key provided: ${authorization}`);
  const { messages, stream } = isRecord(asked) ? asked : {};
  if (!Array.isArray(messages) || !messages.length) return refuse(400, "'messages' is a required property");
  if (stream) return refuse(400, 'this one does not stream');
  return null;
}

export function echo({ model = 'usual-model', messages }: Asked) {
  const content = `你说：${messages.findLast(({ role }) => role === 'user')?.content ?? ''}`;
  const usage = { prompt_tokens: 3, completion_tokens: 5, total_tokens: 8 };
  return { object: 'chat.completion', model, choices: [{ index: 0, message: { role: 'assistant', content } }], usage };
}
