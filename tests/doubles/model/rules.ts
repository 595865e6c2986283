import { createHash } from 'node:crypto';
import { isRecord, recordsIn } from '#common/text';

export interface ModelRequest {
  key: string;
  body: {
    model: string;
    max_tokens: number;
    stream: boolean;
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

type Body = ModelRequest['body'];

const NAME = /^[\w-]{1,64}$/;
const KEY = /^[\w.-]{1,64}$/;

/** What real endpoints refuse, so that a caller that breaks their rules fails in a test too. Null when all is well. */
export function faultOf(body: Body): string | null {
  if (!body.model || !(body.max_tokens > 0)) return 'model and max_tokens are required';
  if (!body.stream) return 'this endpoint only streams';
  return toolFault(body.tools ?? []) ?? messagesFault(body);
}

function toolFault(tools: NonNullable<Body['tools']>): string | null {
  for (const [index, { name, input_schema: schema }] of tools.entries()) {
    const at = `tools.${index}.custom`;
    if (!NAME.test(name)) return `${at}.name: String should match pattern '${NAME.source}'`;
    if (!isRecord(schema) || schema.type !== 'object') return `${at}.input_schema.type: Input should be 'object'`;
    const keys = isRecord(schema.properties) ? Object.keys(schema.properties) : [];
    if (!keys.every((key) => KEY.test(key))) {
      return `${at}.input_schema.properties: Property keys should match pattern '${KEY.source}'`;
    }
  }
  return new Set(tools.map(({ name }) => name)).size < tools.length ? 'tools: Tool names must be unique.' : null;
}

function messagesFault({ messages, tools }: Body): string | null {
  if (messages?.[0]?.role !== 'user') return 'messages: first message must use the "user" role';
  const called = new Set<string>();
  let open: string[] = [];
  for (const [index, message] of messages.entries()) {
    const blocks = blocksOf(message.content);
    const fault = blocks.length ? blocks.map(blockFault).find(Boolean) : 'content is empty';
    if (fault) return `messages.${index}: ${fault}`;
    const results = blocks.filter(({ type }) => type === 'tool_result');
    const first = blocks.slice(0, results.length).map((block) => block.tool_use_id);
    if (open.join() !== first.join()) return `tool_use ids ${open} need tool_result blocks at once, found ${first}`;
    open = blocks.filter(({ type }) => type === 'tool_use').map(({ id }) => id!);
    if (open.some((id) => called.has(id)) || new Set(open).size < open.length) return '`tool_use` ids must be unique';
    for (const id of open) called.add(id);
    if (message.role === 'assistant' && blocks.at(-1)!.type === 'thinking') {
      return `messages.${index}: The final block in an assistant message cannot be \`thinking\`.`;
    }
  }
  if (open.length) return `tool_use ids ${open} were found without tool_result blocks`;
  return called.size && !tools?.length ? 'Requests which include `tool_use` blocks must define tools' : null;
}

function blockFault({ type, text, id, name, input, content, thinking, signature }: ModelBlock): string | null {
  if (type === 'text' && !text?.trim()) return 'text content blocks must contain non-whitespace text';
  if (type === 'tool_use' && !(NAME.test(id!) && NAME.test(name!) && isRecord(input))) return 'a bad tool_use block';
  if (type === 'thinking' && signature !== signatureOf(thinking!)) return 'Invalid `signature` in `thinking` block';
  if (type !== 'tool_result' || typeof content === 'string') return null;
  return recordsIn(content).map((block) => blockFault(block as unknown as ModelBlock))[0] ?? null;
}

/** Thoughts come back to the model only as it wrote them. */
export function signatureOf(thinking: string): string {
  return createHash('sha256').update(thinking).digest('base64');
}

export function blocksOf(content: string | ModelBlock[]): ModelBlock[] {
  return typeof content === 'string' ? [{ type: 'text', text: content }] : content;
}
