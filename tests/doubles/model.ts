import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { TestContext } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { serve } from '../support.ts';
import { readCompletions, writeCompletions } from './model/completions.ts';
import { type ReplyWriter, writeMessages } from './model/reply.ts';
import { faultOf, type ModelRequest, type ModelRules } from './model/rules.ts';
import { type ModelStep, nextRefusal, nextSteps } from './model/script.ts';

export type { ModelRules } from './model/rules.ts';
export { type ModelStep, modelScript } from './model/script.ts';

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
 *
 * `rules` makes it as strict, or as odd, as one of the real endpoints.
 */
export interface ScriptedModel {
  /** For `DEEPSEEK_BASE_URL`. */
  url: string;
  /** Every question so far, oldest first, the refused ones too. */
  requests: ModelRequest[];
  /** The path of every question that was tried to put, also where it takes none. */
  visits: string[];
  rules: ModelRules;
  /** The longest conversation that it takes, in characters. */
  window: number;
  /** The most that it lets a caller ask for as `max_tokens`. */
  longestAnswer: number;
  /** Lets every answer go on that is held by this name, or will be. */
  release(name: string): void;
}

export async function startModel(t: TestContext, rules: ModelRules = {}): Promise<ScriptedModel> {
  const gates = new Map<string, PromiseWithResolvers<void>>();
  const gate = (name: string) => gates.getOrInsertComputed(name, () => Promise.withResolvers<void>());
  const model: ScriptedModel = {
    url: '',
    requests: [],
    visits: [],
    rules,
    window: Infinity,
    longestAnswer: Infinity,
    release: (name) => gate(name).resolve(),
  };
  const asked = new Map<string, number>();
  let free = Promise.resolve();
  const turn = (res: ServerResponse) => {
    const before = free;
    if (model.rules.oneAtATime) free = new Promise((resolve) => res.once('close', resolve));
    return before;
  };
  const server = createServer((req, res) => {
    answer(req, res, model, { asked, turn, held: (name) => gate(name).promise }).catch((error) => {
      refuse(res, 500, String(error));
    });
  });
  model.url = await serve(t, server);
  return model;
}

interface Memory {
  /** How often each conversation came. */
  asked: Map<string, number>;
  turn(res: ServerResponse): Promise<void>;
  held(name: string): Promise<void>;
}

async function answer(req: IncomingMessage, res: ServerResponse, model: ScriptedModel, memory: Memory): Promise<void> {
  const { rules } = model;
  const { doors = { '/v1/messages': 'messages' }, lists = [], models } = rules;
  const path = req.url ?? '';
  const form = req.method === 'POST' ? doors[path] : undefined;
  if (req.method === 'POST') model.visits.push(path);
  const chunks: Buffer[] = [];
  for await (const chunk of req) chunks.push(chunk);
  const bearer = /^Bearer (.+)$/.exec(req.headers.authorization ?? '')?.[1];
  const key = bearer ?? (rules.bearerAlone || form === 'completions' ? '' : String(req.headers['x-api-key'] ?? ''));
  if (form || lists.includes(path)) {
    if (!key || key === 'bad-key') return refuse(res, 401, 'invalid api key');
  }
  if (!form) {
    if (lists.includes(path)) return sendJson(res, 200, { data: (models ?? ['any']).map((id) => ({ id })) });
    if (rules.pages) return void res.writeHead(200, { 'content-type': 'text/html' }).end('<title>Console</title>');
    if (rules.always200) return sendJson(res, 200, { error: `Unexpected endpoint or method. (${req.method} ${path})` });
    return refuse(res, 404, `no such path: ${path}`);
  }

  const asked = JSON.parse(Buffer.concat(chunks).toString());
  const body = form === 'completions' ? readCompletions(asked) : asked;
  if (typeof body === 'string') return refuse(res, 400, body);
  model.requests.push({ path, key, body });
  if (models && !models.includes(body.model)) return refuse(res, 404, `The model \`${body.model}\` does not exist.`);
  const fault =
    form === 'messages' && !req.headers['anthropic-version']
      ? 'anthropic-version: header is required'
      : (faultOf(body, rules) ?? sizeFault(model, body));
  const write = () =>
    form === 'messages'
      ? writeMessages(res, body, rules)
      : writeCompletions(res, body, asked.stream_options?.include_usage === true);
  if (fault) return rules.refusesInStream ? write().fail('invalid_request_error', fault) : refuse(res, 400, fault);
  if (!body.stream) return sendJson(res, 200, shortAnswer(form));

  const steps = nextSteps(body.messages);
  const refusal = nextRefusal(steps, body, memory.asked);
  if (refusal) {
    return refuse(res, refusal.error, refusal.message ?? `scripted ${refusal.error}`, refusal.retryAfter ?? 0);
  }
  await memory.turn(res);
  await stream(res, body, steps, { write, held: memory.held, silent: rules.silent });
}

function sizeFault({ window, longestAnswer }: ScriptedModel, body: ModelRequest['body']): string | null {
  const { max_tokens: most } = body;
  if (most > longestAnswer) return `max_tokens: ${most} > ${longestAnswer}, the most for this model`;
  const length = JSON.stringify(body.messages).length;
  return length > window ? `prompt is too long: ${length} > ${window}` : null;
}

/** For a question that only tries whether there would be an answer. */
function shortAnswer(form: 'messages' | 'completions'): object {
  return form === 'messages'
    ? { type: 'message', role: 'assistant', content: [{ type: 'text', text: 'O' }], stop_reason: 'max_tokens' }
    : { choices: [{ index: 0, message: { role: 'assistant', content: 'O' }, finish_reason: 'length' }] };
}

async function stream(
  res: ServerResponse,
  body: ModelRequest['body'],
  steps: ModelStep[],
  { write, held, silent }: Pick<Memory, 'held'> & { write(): ReplyWriter; silent?: boolean },
): Promise<void> {
  let writer = silent ? undefined : write();
  const reply = () => (writer ??= write());
  let stop = 'end_turn';
  for (const step of steps) {
    if (typeof step === 'string') reply().text(step);
    else if ('text' in step) for (let n = 0; n < step.times; n++) reply().text(step.text);
    else if ('thinking' in step) reply().thinking(step.thinking);
    else if ('held' in step) await held(step.held);
    else if ('wait' in step) await wait(step.wait);
    else if ('stop' in step) stop = step.stop;
    else if ('hang' in step) return;
    else if ('break' in step) return void res.socket?.end();
    else if ('fail' in step) return reply().fail(step.fail, `scripted ${step.fail}`);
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
      reply().tool(offered ?? step.tool, step.input ?? {});
      stop = 'tool_use';
    }
  }
  reply().end(stop);
}

function refuse(res: ServerResponse, status: number, message: string, retryAfter?: number): void {
  if (res.headersSent) return void res.destroy();
  const headers: Record<string, string> = retryAfter === undefined ? {} : { 'retry-after': String(retryAfter) };
  sendJson(res, status, { type: 'error', error: { type: ERROR_TYPES[status] ?? 'api_error', message } }, headers);
}

function sendJson(res: ServerResponse, status: number, body: object, headers: Record<string, string> = {}): void {
  res.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body));
}

const ERROR_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  404: 'not_found_error',
  429: 'rate_limit_error',
  529: 'overloaded_error',
};
