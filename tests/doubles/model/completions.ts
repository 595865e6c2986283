/*
 * Lets a client that speaks chat completions talk to a double that thinks in messages. A question
 * is rebuilt as the `body` of a `ModelRequest`, so that the checks in `rules.ts` can read it, and
 * a reply goes out as chunks of server-sent events. Text and thoughts are written the moment they
 * come, while tool calls wait in a list until `end`. The writer therefore has to be finished with
 * `end` or `fail`; without either, the calls and the closing `[DONE]` are never sent.
 */
import type { ServerResponse } from 'node:http';
import { isRecord, parseJson, recordsIn } from '#common/text';
import { piecesOf, type ReplyWriter, tokensOf } from './reply.ts';
import { type ModelBlock, type ModelRequest, signatureOf } from './rules.ts';

type Body = ModelRequest['body'];

interface Call {
  id: string;
  type: string;
  function: { name: string; arguments: string };
}

interface Said {
  role: string;
  content: string;
  reasoning_content?: string;
  tool_calls?: Call[];
  tool_call_id?: string;
}

/** What a question in the form of chat completions says; a text when an endpoint would refuse it for its form. */
export function readCompletions(asked: Record<string, unknown>): Body | string {
  const { messages, tools, system, stream, stream_options, ...rest } = asked;
  if (system !== undefined) return "Unrecognized request argument supplied: 'system'";
  if (stream_options && !stream) return "'stream_options' is only allowed when 'stream' is enabled";
  if (!Array.isArray(messages) || !messages.length) return "'messages' is a required property";
  const told: Body['messages'] = [];
  for (const said of messages as Said[]) {
    const content = textIn(said.content);
    if (content === null) return `messages: the content of ${said.role} must be a string or a list of texts`;
    // System messages are dropped only after their content was checked, so a malformed one is
    // still refused. Their text does not reach the result.
    if (said.role === 'system') continue;
    const role = said.role === 'assistant' ? 'assistant' : 'user';
    const blocks = blocksIn({ ...said, content });
    if (typeof blocks === 'string') return blocks;
    const last = told.at(-1);
    // Tool results come as messages of their own here, but `messagesFault` wants all results of
    // one answer together at the start of the next message. Two `tool` messages and a `user`
    // message thus become one user message with the blocks `tool_result`, `tool_result`, `text`.
    // Assistant messages that follow each other stay apart.
    if (last?.role === role && role === 'user') (last.content as ModelBlock[]).push(...blocks);
    else told.push({ role, content: blocks });
  }
  const offered = tools as { type: string; function: Record<string, unknown> }[] | undefined;
  if (offered?.some((tool) => tool.type !== 'function' || !isRecord(tool.function))) return 'tools: unknown type';
  const described = offered?.map(({ function: { name, description, parameters } }) => {
    return { name, description, input_schema: parameters };
  });
  return { ...rest, stream, messages: told, ...(described && { tools: described }) } as Body;
}

/**
 * Null content counts as empty text, since an answer that only calls tools may have none. Null as
 * a result means refusal: a part that is no text, or a list without parts.
 */
function textIn(content: unknown): string | null {
  if (typeof content === 'string' || content === null) return content ?? '';
  const parts = recordsIn(content);
  return parts.length && parts.every(({ type }) => type === 'text') ? parts.map(({ text }) => text).join('') : null;
}

function blocksIn({ role, content, reasoning_content: thinking, tool_calls = [], tool_call_id }: Said) {
  if (role === 'tool') return [{ type: 'tool_result', tool_use_id: tool_call_id, content }];
  // This form carries no signature for thoughts, so one is computed here; `blockFault` would
  // otherwise refuse them.
  const blocks: ModelBlock[] = thinking ? [{ type: 'thinking', thinking, signature: signatureOf(thinking) }] : [];
  // Empty text is left out beside tool calls but kept when it is all there is, which lets
  // `blockFault` refuse the blank message.
  if (content || !tool_calls.length) blocks.push({ type: 'text', text: content });
  for (const { id, type, function: called } of tool_calls) {
    const input = parseJson(called.arguments);
    if (type !== 'function' || !isRecord(input)) return 'tool_calls: arguments must be the JSON text of an object';
    blocks.push({ type: 'tool_use', id, name: called.name, input });
  }
  return blocks;
}

/** Writes the chunks of a completion. The pieces of several calls come woven into each other, as they may. */
export function writeCompletions(res: ServerResponse, body: Body, withUsage: boolean): ReplyWriter {
  const calls: { name: string; pieces: string[] }[] = [];
  let written = 0;
  // Counts only what differs between chunks; the fields they all share stay out of the token
  // estimate.
  const send = (data: object) => {
    written += JSON.stringify(data).length;
    const chunk = { id: 'chatcmpl-1', object: 'chat.completion.chunk', created: 1, model: body.model };
    res.write(`data: ${JSON.stringify({ ...chunk, ...data })}\n\n`);
  };
  const delta = (piece: object, finish_reason: string | null = null) =>
    send({ choices: [{ index: 0, delta: piece, finish_reason }] });
  const done = () => res.end('data: [DONE]\n\n');

  res.writeHead(200, { 'content-type': 'text/event-stream' });
  delta({ role: 'assistant', content: '' });
  return {
    text: (content) => delta({ content }),
    thinking: (reasoning_content) => delta({ reasoning_content }),
    tool: (name, input) => void calls.push({ name, pieces: piecesOf(input) }),
    fail(type, message) {
      res.write(`data: ${JSON.stringify({ error: { message, type, param: null, code: null } })}\n\n`);
      done();
    },
    end(stop) {
      for (const [index, { name }] of calls.entries()) {
        // The number of messages keeps ids of later turns apart: the second call after three
        // messages is `call_3_1`.
        const id = `call_${body.messages.length}_${index}`;
        delta({ tool_calls: [{ index, id, type: 'function', function: { name, arguments: '' } }] });
      }
      // Takes the nth piece of every call in turn. With three pieces for call 0 and one for call
      // 1, the order is 0, 1, 0, 0, so a client must sort them by `index`.
      for (let n = 0; calls.some(({ pieces }) => n < pieces.length); n++) {
        for (const [index, { pieces }] of calls.entries()) {
          if (pieces[n]) delta({ tool_calls: [{ index, function: { arguments: pieces[n] } }] });
        }
      }
      delta({}, { max_tokens: 'length', tool_use: 'tool_calls', refusal: 'content_filter' }[stop] ?? 'stop');
      // Computed before the usage chunk is sent, which therefore does not count itself.
      const [prompt_tokens, completion_tokens] = [tokensOf(body), Math.ceil(written / 4)];
      const usage = { prompt_tokens, completion_tokens, total_tokens: prompt_tokens + completion_tokens };
      if (withUsage) send({ choices: [], usage });
      done();
    },
  };
}
