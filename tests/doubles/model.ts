import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { TestContext } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { serve } from '../support.ts';
import { writeReply } from './model/reply.ts';
import { blocksOf, faultOf, type ModelBlock, type ModelRequest } from './model/rules.ts';

/**
 * A model endpoint that answers what the user's message tells it to. A message without a script is echoed.
 *
 * A script is the word MODEL: followed by a JSON list, anywhere in the message:
 *
 *   看看水泵 MODEL:[{"tool":"device_list","input":{"type":"pump"}},["两台水泵","都在运行"]]
 *
 * The list has one entry for each time the model is asked; an entry is a step or a list of steps:
 *
 *   "text"                                    one piece of the answer
 *   {"text":"again ","times":500}             the same piece many times
 *   {"tool":"write","input":{…}}              a tool call; tools of tool servers go by their own name
 *   {"thinking":"text"}                       a piece of reasoning
 *   {"held":"a"}                              silence until the test calls `release('a')`
 *   {"wait":500}                              a pause in milliseconds, for what needs no more than some time
 *   {"hang":true}                             silence until the caller goes away
 *   {"break":true}                            the connection is cut
 *   {"fail":"overloaded_error"}               an error inside the running stream
 *   {"stop":"max_tokens"}                     another reason for the end of this answer
 *   {"error":429,"times":2,"message":"slow"}  refuses with this status before it answers: `times` times, or always;
 *                                             "retryAfter" names the seconds to wait, 0 without it
 *
 * Entries that were not used up go on through later messages without a script. `modelScript` writes such a message.
 * A sub-agent's prompt may hold a script of its own.
 */
export interface ScriptedModel {
  /** For `DEEPSEEK_BASE_URL`. */
  url: string;
  /** Every request so far, oldest first, the refused ones too. */
  requests: ModelRequest[];
  /** The longest conversation that it takes, in characters. */
  window: number;
  /** The most that it lets a caller ask for as `max_tokens`. */
  longestAnswer: number;
  /** Lets every answer go on that is held by this name, or will be. */
  release(name: string): void;
}

export type ModelStep =
  | string
  | { text: string; times: number }
  | { tool: string; input?: unknown }
  | { thinking: string }
  | { held: string }
  | { wait: number }
  | { hang: true }
  | { break: true }
  | { fail: string }
  | { stop: string }
  | { error: number; times?: number; message?: string; retryAfter?: number };

export function modelScript(...answers: (ModelStep | ModelStep[])[]): string {
  return `MODEL:${JSON.stringify(answers)}`;
}

export async function startModel(t: TestContext): Promise<ScriptedModel> {
  const gates = new Map<string, PromiseWithResolvers<void>>();
  const gate = (name: string) => gates.getOrInsertComputed(name, () => Promise.withResolvers<void>());
  const model: ScriptedModel = {
    url: '',
    requests: [],
    window: Infinity,
    longestAnswer: Infinity,
    release: (name) => gate(name).resolve(),
  };
  const asked = new Map<string, number>();
  const server = createServer((req, res) => {
    answer(req, res, model, asked, (name) => gate(name).promise).catch((error) => refuse(res, 500, String(error)));
  });
  model.url = await serve(t, server);
  return model;
}

async function answer(
  req: IncomingMessage,
  res: ServerResponse,
  { requests, window, longestAnswer }: ScriptedModel,
  asked: Map<string, number>,
  held: (name: string) => Promise<void>,
): Promise<void> {
  if (req.method !== 'POST' || req.url !== '/v1/messages') return refuse(res, 404, `no such path: ${req.url}`);
  const chunks: Buffer[] = [];
  for await (const chunk of req) chunks.push(chunk);
  const request = { key: String(req.headers['x-api-key'] ?? ''), body: JSON.parse(Buffer.concat(chunks).toString()) };
  requests.push(request);
  if (!request.key || request.key === 'bad-key') return refuse(res, 401, 'invalid x-api-key');
  const fault = req.headers['anthropic-version'] ? faultOf(request.body) : 'anthropic-version: header is required';
  if (fault) return refuse(res, 400, fault);
  const { max_tokens: most } = request.body;
  if (most > longestAnswer) return refuse(res, 400, `max_tokens: ${most} > ${longestAnswer}, the most for this model`);
  const length = JSON.stringify(request.body.messages).length;
  if (length > window) return refuse(res, 400, `prompt is too long: ${length} > ${window}`);

  const steps = nextSteps(request.body.messages);
  const refusal = nextRefusal(steps, request.body, asked);
  if (refusal) {
    return refuse(res, refusal.error, refusal.message ?? `scripted ${refusal.error}`, refusal.retryAfter ?? 0);
  }
  await stream(res, request.body, steps, held);
}

/** The refusal whose turn it is when the same question comes again and again. */
function nextRefusal(steps: ModelStep[], body: ModelRequest['body'], asked: Map<string, number>): Refusal | undefined {
  const question = JSON.stringify(body.messages);
  let before = asked.get(question) ?? 0;
  asked.set(question, before + 1);
  return steps.filter(isRefusal).find(({ times = Number.POSITIVE_INFINITY }) => {
    before -= times;
    return before < 0;
  });
}

type Refusal = Extract<ModelStep, { error: number }>;

function isRefusal(step: ModelStep): step is Refusal {
  return typeof step === 'object' && 'error' in step;
}

function textOf(block: ModelBlock): string {
  return block.text ?? '';
}

function isScript(text: string): boolean {
  return text.includes(MARK);
}

function nextSteps(messages: ModelRequest['body']['messages']): ModelStep[] {
  const said = messages.map(({ role, content }) => (role === 'user' ? blocksOf(content).map(textOf) : []));
  const asked = said.findLastIndex((texts) => texts.some(isScript));
  const script = said[asked]?.findLastIndex(isScript) ?? 0;
  const answers = asked < 0 ? [] : answersOf(scriptIn(said[asked]![script]!));
  // an answer of which nothing stays was given too, when the user's side went on speaking after it
  const lost = (said[asked]?.length ?? 1) - 1 - script;
  const given = messages.slice(asked + 1).filter(({ role }) => role === 'assistant').length + lost;
  return (
    answers[given] ??
    said
      .at(-1)!
      .join('')
      .match(/.{1,8}/gsu) ?? ['OK']
  );
}

/** An entry that only refuses belongs to the answer after it. */
function answersOf(script: (ModelStep | ModelStep[])[]): ModelStep[][] {
  const answers: ModelStep[][] = [];
  let steps: ModelStep[] = [];
  for (const entry of script) {
    steps.push(...[entry].flat());
    if (steps.every(isRefusal)) continue;
    answers.push(steps);
    steps = [];
  }
  return steps.length ? [...answers, steps] : answers;
}

const MARK = 'MODEL:[';

/** The last script of a message: earlier ones belong to quoted messages. */
function scriptIn(text: string): (ModelStep | ModelStep[])[] {
  let found = [];
  for (let at = text.indexOf(MARK); at >= 0; at = text.indexOf(MARK, at)) {
    const start = at + MARK.length - 1;
    at = endOfList(text, start);
    found = JSON.parse(text.slice(start, at));
  }
  return found;
}

function endOfList(text: string, start: number): number {
  let depth = 0;
  for (const token of text.slice(start).matchAll(/"(?:[^"\\]|\\.)*"|[[\]]/g)) {
    if (token[0] === '[') depth++;
    if (token[0] === ']' && --depth === 0) return start + token.index + 1;
  }
  throw new Error(`the script has no end: ${text.slice(start, start + 80)}`);
}

async function stream(
  res: ServerResponse,
  body: ModelRequest['body'],
  steps: ModelStep[],
  held: (name: string) => Promise<void>,
): Promise<void> {
  const reply = writeReply(res, body);
  let stop = 'end_turn';
  for (const step of steps) {
    if (typeof step === 'string') reply.text(step);
    else if ('text' in step) for (let n = 0; n < step.times; n++) reply.text(step.text);
    else if ('thinking' in step) reply.thinking(step.thinking);
    else if ('held' in step) await held(step.held);
    else if ('wait' in step) await wait(step.wait);
    else if ('stop' in step) stop = step.stop;
    else if ('hang' in step) return;
    else if ('break' in step) return void res.socket?.end();
    else if ('fail' in step) return reply.fail(step.fail);
    else if ('tool' in step) {
      // a tool server's tools are offered under longer names
      const names = (body.tools ?? []).map(({ name }) => name);
      const own = (name: string) => name.replace(/^mcp__[^_]+__/, '');
      const offered =
        names.find((name) => own(name) === step.tool) ??
        // one that had to be made acceptable: cut, and with a mark at its end
        names.find((name) => {
          const [cut, mark] = own(name).split(/_(?=[0-9a-f]{8}$)/);
          return mark && step.tool.replace(/[^\w-]/g, '_').startsWith(cut!);
        });
      reply.tool(offered ?? step.tool, step.input ?? {});
      stop = 'tool_use';
    }
  }
  reply.end(stop);
}

function refuse(res: ServerResponse, status: number, message: string, retryAfter?: number): void {
  if (res.headersSent) return void res.destroy();
  const headers = retryAfter === undefined ? {} : { 'retry-after': String(retryAfter) };
  res.writeHead(status, { 'content-type': 'application/json', ...headers });
  res.end(JSON.stringify({ type: 'error', error: { type: ERROR_TYPES[status] ?? 'api_error', message } }));
}

const ERROR_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  404: 'not_found_error',
  429: 'rate_limit_error',
  529: 'overloaded_error',
};
