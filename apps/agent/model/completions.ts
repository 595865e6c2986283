/*
 * Translates questions into chat completions and the streamed answers back into the events that
 * `ReplyReader` takes in. `send` uses both directions when the door's form is `completions`. A
 * question is translated in one go, whereas an answer needs a reader that remembers, from piece to
 * piece, which blocks and calls have begun. Each answer therefore needs its own call of
 * `fromCompletions`.
 */
import { asList, asRecord, recordsIn } from '#common/text';
import type { MessageBlock } from '#contracts/agent-runtime';
import type { Message, Question } from './question.ts';
import type { StreamEvent } from './reply.ts';

// Some endpoints speak chat completions alone. Everything about that is here: the agent knows one form only.

/** A question in the form of chat completions. */
export function toCompletions({ system, tools, messages, ...body }: Question): object {
  const described = tools?.map(({ name, description, input_schema: parameters }) => {
    return { type: 'function', function: { name, description, parameters } };
  });
  // Model, token limit and streaming pass through unchanged in `body`. Without `include_usage`, a
  // streamed answer need not say how many tokens it took.
  return {
    ...body,
    stream_options: { include_usage: true },
    messages: [{ role: 'system', content: system }, ...messages.flatMap(translated)],
    ...(described && { tools: described }),
  };
}

/**
 * One message may become several, or none: two tool results and a text make two `tool` messages
 * and one of the user. The results go first because they must directly follow the assistant
 * message with their calls.
 */
function translated({ role, content }: Message): object[] {
  const of = (type: string) => content.filter((block) => block.type === type);
  if (role === 'user') {
    const results = of('tool_result').map((block) => ({
      role: 'tool',
      tool_call_id: block.tool_use_id,
      content: block.content,
    }));
    const said = of('text').map(({ text }) => text);
    return said.length ? [...results, { role, content: said.join('\n\n') }] : results;
  }
  const thoughts = of('thinking').map(({ thinking }) => thinking);
  const calls = of('tool_use').map(({ id, name, input }) => {
    return { id, type: 'function', function: { name, arguments: JSON.stringify(input) } };
  });
  // An answer stays one message, even if it holds calls alone; its content is then an empty
  // string. A length of 0 spreads to nothing, so the optional fields are left out.
  return [
    {
      role,
      content: of('text')
        .map(({ text }) => text)
        .join(''),
      ...(thoughts.length && { reasoning_content: thoughts.join('') }),
      ...(calls.length && { tool_calls: calls }),
    },
  ];
}

/**
 * A reason not listed, such as `stop`, counts as `end_turn`. `askModel` turns `refusal` into an
 * error.
 */
const STOP_REASONS: Record<string, string> = {
  length: 'max_tokens',
  tool_calls: 'tool_use',
  content_filter: 'refusal',
  sensitive: 'refusal',
};

/** Puts the pieces of one answer, as they come in, into the form that the agent reads. */
export function fromCompletions(): (piece: Record<string, unknown>) => StreamEvent[] {
  // Counts text, thoughts and calls alike, so no two blocks of an answer share an index.
  let blocks = 0;
  /** The text or the thoughts that come in. */
  let open = { type: '', index: -1 };
  // The key is the place that the endpoint names, or undefined where it names none; the value
  // leads to the latest call begun there.
  const calls = new Map<unknown, { id: unknown; index: number }>();

  const begin = (block: MessageBlock): StreamEvent => {
    open = { type: block.type, index: blocks++ };
    return { type: 'content_block_start', index: open.index, content_block: block };
  };
  // Goes on with the open block if it is of the same type, otherwise begins one. Thoughts,
  // thoughts, text give the blocks 0, 0, 1. Empty words yield no event and leave the open block as
  // it is.
  const say = (type: 'text' | 'thinking', words: unknown): StreamEvent[] => {
    if (!words || typeof words !== 'string') return [];
    const begun = open.type === type ? [] : [begin({ type })];
    return [
      ...begun,
      { type: 'content_block_delta', index: open.index, delta: { type: `${type}_delta`, [type]: words } },
    ];
  };
  // the pieces of several calls may be woven into each other
  const call = ({ index: place, id, function: called }: Record<string, unknown>): StreamEvent[] => {
    const { name, arguments: json } = asRecord(called);
    const events: StreamEvent[] = [];
    let known = calls.get(place);
    // A new id alone does not begin a call, as some endpoints send one with every piece; it must
    // come with a name. After `b` with the name `read`, a nameless `c` at the same place still
    // adds to `read`.
    if (!known || (name && id && id !== known.id)) {
      events.push(begin({ type: 'tool_use', name }));
      known = { id, index: open.index };
      // Replaces an earlier call at this place, whose block then gets no further input.
      calls.set(place, known);
    }
    const delta = { type: 'input_json_delta', partial_json: typeof json === 'string' ? json : '' };
    return [...events, { type: 'content_block_delta', index: known.index, delta }];
  };

  // Only the first choice is read. A piece without choices is fine too, as the usage may come in
  // one of its own.
  return ({ choices, usage }) => {
    const { delta, finish_reason: reason } = asRecord(asList(choices)[0]);
    const { reasoning_content, reasoning, content, tool_calls } = asRecord(delta);
    const events = [
      ...say('thinking', reasoning_content ?? reasoning),
      ...say('text', content),
      ...recordsIn(tool_calls).flatMap(call),
    ];
    // some endpoints give an empty one with every piece
    const stop_reason = typeof reason === 'string' && reason ? (STOP_REASONS[reason] ?? 'end_turn') : null;
    const { prompt_tokens: input_tokens, completion_tokens: output_tokens } = asRecord(usage) as Record<string, number>;
    // Either is enough, since reason and usage may come apart. A piece with just 12 prompt and 3
    // completion tokens gives a `message_delta` whose `stop_reason` is null.
    if (stop_reason || input_tokens) {
      events.push({ type: 'message_delta', delta: { stop_reason }, usage: { input_tokens, output_tokens } });
    }
    return events;
  };
}
