import { createHash } from 'node:crypto';
import { isRecord, recordsIn } from '#common/text';

export interface ModelRequest {
  /** The path that it was sent to. */
  path: string;
  key: string;
  /** As the messages interface has it, in whichever form it came. */
  body: {
    model: string;
    max_tokens: number;
    stream?: boolean;
    thinking?: { type: string };
    system?: string | { text: string }[];
    messages: { role: 'user' | 'assistant'; content: string | ModelBlock[] }[];
    tools?: { name: string; description: string; input_schema: unknown }[];
  };
}

export interface ModelBlock {
  type: string;
  text?: string;
  id?: string;
  name?: string;
  input?: unknown;
  tool_use_id?: string;
  content?: unknown;
  is_error?: boolean;
  thinking?: string;
  signature?: string;
}

/** What real endpoints differ in. Without any of it, the double speaks the messages interface at `/v1/messages`. */
export interface ModelRules {
  /** Where it takes questions. `completions` are chat completions. */
  doors?: Record<string, 'messages' | 'completions'>;
  /** Where it lists its models. */
  lists?: string[];
  /** The models that it knows; any when absent. */
  models?: string[];
  /** It answers with a page where it has nothing. */
  pages?: boolean;
  /** It says with a status of 200 that it has nothing there. */
  always200?: boolean;
  /** It takes the key as `Authorization: Bearer` alone. */
  bearerAlone?: boolean;
  /** Thoughts must come back with every answer that called tools. */
  thoughtsReturn?: boolean;
  /** It refuses inside the stream, after a status of 200; `bare` without saying that it is an error. */
  refusesInStream?: 'typed' | 'bare';
  /** It knows only at the end of an answer how much it has read. */
  usageAtEnd?: boolean;
  /** Calls have ids of nine letters and digits, and after a result the assistant speaks first. */
  strictTemplate?: boolean;
  /** It makes a grammar of the tools, which knows neither patterns nor values without a type. */
  grammar?: boolean;
  /** It refuses whoever offers this tool. */
  refusedTool?: string;
  /** It sends nothing, not even headers, before it has something to say. */
  silent?: boolean;
  /** It answers one question at a time; the others hear nothing meanwhile. */
  oneAtATime?: boolean;
  /** It refuses every conversation with this word. */
  forbidden?: string;
}

type Body = ModelRequest['body'];

const NAME = /^[\w-]{1,64}$/;
const KEY = /^[\w.-]{1,64}$/;

/** What real endpoints refuse, so that a caller that breaks their rules fails in a test too. Null when all is well. */
export function faultOf(body: Body, rules: ModelRules): string | null {
  if (!body.model || !(body.max_tokens > 0)) return 'model and max_tokens are required';
  if (rules.forbidden && JSON.stringify(body.messages).includes(rules.forbidden)) return 'Content Exists Risk';
  return toolFault(body.tools ?? [], rules) ?? messagesFault(body, rules);
}

function toolFault(tools: NonNullable<Body['tools']>, { grammar, refusedTool }: ModelRules): string | null {
  for (const [index, { name, input_schema: schema }] of tools.entries()) {
    const at = `tools.${index}.custom`;
    if (name === refusedTool) return `Invalid schema for function '${name}': object schema missing properties`;
    if (!NAME.test(name)) return `${at}.name: String should match pattern '${NAME.source}'`;
    if (!isRecord(schema) || schema.type !== 'object') return `${at}.input_schema.type: Input should be 'object'`;
    const members = isRecord(schema.properties) ? schema.properties : {};
    if (!Object.keys(members).every((key) => KEY.test(key))) {
      return `${at}.input_schema.properties: Property keys should match pattern '${KEY.source}'`;
    }
    const isOdd = (member: unknown) => !isRecord(member) || !member.type || 'pattern' in member;
    if (grammar && Object.values(members).some(isOdd)) return 'Failed to initialize samplers: failed to parse grammar';
  }
  return new Set(tools.map(({ name }) => name)).size < tools.length ? 'tools: Tool names must be unique.' : null;
}

function messagesFault({ messages, tools, thinking }: Body, rules: ModelRules): string | null {
  if (messages?.[0]?.role !== 'user') return 'messages: first message must use the "user" role';
  const thinks = thinking?.type !== 'disabled';
  const called = new Set<string>();
  let open: string[] = [];
  for (const [index, message] of messages.entries()) {
    const blocks = blocksOf(message.content);
    const fault = blocks.length ? blocks.map((block) => blockFault(block, thinks)).find(Boolean) : 'content is empty';
    if (fault) return `messages.${index}: ${fault}`;
    const results = blocks.filter(({ type }) => type === 'tool_result');
    const first = blocks.slice(0, results.length).map((block) => block.tool_use_id);
    if (open.join() !== first.join()) return `tool_use ids ${open} need tool_result blocks at once, found ${first}`;
    if (rules.strictTemplate && results.length && results.length < blocks.length) {
      return 'After the optional system message, conversation roles must alternate user and assistant roles';
    }
    open = blocks.filter(({ type }) => type === 'tool_use').map(({ id }) => id!);
    if (open.some((id) => called.has(id)) || new Set(open).size < open.length) return '`tool_use` ids must be unique';
    if (rules.strictTemplate && !open.every((id) => /^[a-zA-Z0-9]{9}$/.test(id))) {
      return 'Tool call IDs should be alphanumeric strings with length 9!';
    }
    if (rules.thoughtsReturn && thinks && open.length && !blocks.some(({ type }) => type === 'thinking')) {
      return 'The `content[].thinking` in the thinking mode must be passed back to the API.';
    }
    for (const id of open) called.add(id);
    if (message.role === 'assistant' && blocks.at(-1)!.type === 'thinking') {
      return `messages.${index}: The final block in an assistant message cannot be \`thinking\`.`;
    }
  }
  if (open.length) return `tool_use ids ${open} were found without tool_result blocks`;
  return called.size && !tools?.length ? 'Requests which include `tool_use` blocks must define tools' : null;
}

function blockFault(block: ModelBlock, thinks: boolean): string | null {
  const { type, text, id, name, input, content, thinking, signature } = block;
  if (type === 'text' && !text?.trim()) return 'text content blocks must contain non-whitespace text';
  if (type === 'tool_use' && !(NAME.test(id!) && NAME.test(name!) && isRecord(input))) return 'a bad tool_use block';
  if (type === 'thinking' && thinks && signature !== signatureOf(thinking!)) {
    return 'Invalid `signature` in `thinking` block';
  }
  if (type !== 'tool_result' || typeof content === 'string') return null;
  return recordsIn(content).map((part) => blockFault(part as unknown as ModelBlock, thinks))[0] ?? null;
}

/** Thoughts come back to the model only as it wrote them. */
export function signatureOf(thinking: string): string {
  return createHash('sha256').update(thinking).digest('base64');
}

export function blocksOf(content: string | ModelBlock[]): ModelBlock[] {
  return typeof content === 'string' ? [{ type: 'text', text: content }] : content;
}
