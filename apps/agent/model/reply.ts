import type http from 'node:http';
import { splitLines } from '#common/processes';
import { newId } from '#common/secrets';
import { asRecord, isRecord, parseJson } from '#common/text';
import type { MessageBlock, MessageUsage } from '#contracts/agent-runtime';
import { nameForModel } from '../tools/names.ts';
import { ModelError } from './refusals.ts';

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

/** Puts a reply together from the events of its stream. */
export class ReplyReader {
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
    if (event.type === 'error') throw new ModelError(`${event.error.type}: ${event.error.message}`, 'passing');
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
      block.id = newId('call_'); // some endpoints count their calls anew in every answer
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

/** What the endpoint took from its cache was read as well. */
function countInput(usage: Record<string, number> = {}): number {
  const { input_tokens = 0, cache_read_input_tokens = 0, cache_creation_input_tokens = 0 } = usage;
  return input_tokens + cache_read_input_tokens + cache_creation_input_tokens;
}
