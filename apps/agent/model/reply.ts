import type http from 'node:http';
import { splitLines } from '#common/processes';
import { newId } from '#common/secrets';
import { asRecord, isRecord, parseJson } from '#common/text';
import type { MessageBlock, MessageUsage } from '#contracts/agent-runtime';
import { readRefusal, refusalIn } from '#contracts/model-refusals';
import { nameForModel } from '../tools/names.ts';
import { refused } from './refusals.ts';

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

/** What the stream of an answer consists of. */
export type StreamEvent =
  | { type: 'message_start'; message?: { usage?: TokenCounts | null } }
  | { type: 'content_block_start'; index: number; content_block: MessageBlock }
  | { type: 'content_block_delta'; index: number; delta: Record<string, string> }
  | { type: 'message_delta'; delta?: { stop_reason?: string | null }; usage?: TokenCounts | null }
  | { type: 'message_stop' };

type TokenCounts = Partial<Record<string, number>>;

/** Told while a reply comes in. */
export interface ReplyListener {
  text(piece: string): void;
  thinking(): void;
  /** Something arrived, whatever it was. */
  alive(): void;
}

/** Puts a reply together from the events of its stream. */
export class ReplyReader {
  /** Some of the answer's text was passed on and cannot be taken back. */
  begun = false;
  ended = false;
  readonly #listener: ReplyListener;
  readonly #key: string;
  readonly #parts = new Map<number, { block: MessageBlock; input: string }>();
  #inputTokens = 0;
  #outputTokens = 0;
  #stopReason = '';

  /** `key` is the endpoint's, which an error may repeat. */
  constructor(listener: ReplyListener, key: string) {
    this.#listener = listener;
    this.#key = key;
  }

  /**
   * Reads up to the end of the answer. Some endpoints keep the connection open after it, others close it without saying
   * that this was all.
   */
  async readAll(
    reply: http.IncomingMessage,
    eventsOf = (data: Record<string, unknown>) => [data as StreamEvent],
  ): Promise<void> {
    const lines = splitLines((line) => {
      this.#listener.alive(); // a busy endpoint keeps the line open with comments
      if (line.startsWith('{')) throw refused(readRefusal(200, line, this.#key)); // no stream at all
      if (!line.startsWith('data:') || this.ended) return;
      const data = line.slice('data:'.length).trim();
      const event = asRecord(parseJson(data));
      const refusal = refusalIn(event, this.#key);
      if (refusal) throw refused(refusal);
      for (const part of eventsOf(event)) this.#take(part);
      this.ended ||= data === '[DONE]';
    });
    try {
      for await (const chunk of reply.on('error', () => {}).iterator({ destroyOnReturn: false })) {
        lines.write(chunk);
        if (this.ended) return;
      }
    } finally {
      reply.resume();
    }
    lines.end();
    this.ended ||= this.#stopReason !== '';
  }

  #take(event: StreamEvent): void {
    if (event.type === 'message_start') this.#count(event.message?.usage);
    if (event.type === 'content_block_start') this.#start(event.index, event.content_block);
    if (event.type === 'content_block_delta') this.#add(event.index, event.delta);
    if (event.type === 'message_delta') {
      this.#stopReason = event.delta?.stop_reason ?? this.#stopReason;
      this.#count(event.usage);
    }
    if (event.type === 'message_stop') this.ended = true;
  }

  /** Many endpoints know only at the end how much they have read. What came from their cache was read as well. */
  #count(usage: TokenCounts | null | undefined): void {
    const { input_tokens = 0, cache_read_input_tokens = 0, cache_creation_input_tokens = 0 } = usage ?? {};
    const read = input_tokens + cache_read_input_tokens + cache_creation_input_tokens;
    this.#inputTokens = Math.max(read, this.#inputTokens);
    this.#outputTokens = usage?.output_tokens ?? this.#outputTokens;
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
      block.text = `${block.text ?? ''}${delta.text}`;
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
      block.name = nameForModel(String(block.name)); // models make names up, and endpoints refuse what they said
      // some endpoints count their calls anew in every answer, and some models take nine letters and digits alone
      block.id = newId('', 5).slice(1);
      block.input = asRecord(input);
      calls.push({ id: block.id as string, name: block.name as string, input: isRecord(input) ? input : null });
    }
    const usage = {
      inputTokens: this.#inputTokens,
      outputTokens: this.#outputTokens,
      totalTokens: this.#inputTokens + this.#outputTokens,
    };
    return { content, calls, stopReason: this.#stopReason, usage };
  }
}
