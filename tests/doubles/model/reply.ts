/*
 * Streams a reply as the typed events of the messages interface, and holds the size estimates that
 * both reply forms share. One block is open at a time: `open` has its type and `index` its number,
 * and starting another block closes it first. The head and `message_start` go out as soon as the
 * writer is made, so a later failure can only be told inside the stream. `end` or `fail` must come
 * last, as both end the response.
 */
import type { ServerResponse } from 'node:http';
import { type ModelRequest, type ModelRules, signatureOf } from './rules.ts';

/** Writes a reply as its interface has it. */
export interface ReplyWriter {
  text(text: string): void;
  thinking(thinking: string): void;
  tool(name: string, input: unknown): void;
  fail(type: string, message: string): void;
  end(stop: string): void;
}

/** Writes the events of a reply, with the pieces of one kind that follow each other in one block. */
export function writeMessages(res: ServerResponse, body: ModelRequest['body'], rules: ModelRules): ReplyWriter {
  let index = -1;
  let open = '';
  let written = 0;
  let thoughts = '';
  const send = (type: string, data: object = {}) => {
    written += JSON.stringify(data).length;
    res.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...data })}\n\n`);
  };
  const read = { input_tokens: tokensOf(body) };
  const close = (stop = '') => {
    // Thoughts cut off by `max_tokens` get no signature. Otherwise it covers all the deltas of the
    // block joined, which is what `signatureOf` must find again when they come back.
    const whole = open === 'thinking' && stop !== 'max_tokens';
    if (whole)
      send('content_block_delta', { index, delta: { type: 'signature_delta', signature: signatureOf(thoughts) } });
    thoughts = '';
    if (open) send('content_block_stop', { index });
    open = '';
  };
  const start = (type: string, block: object) => {
    close();
    open = type;
    send('content_block_start', { index: ++index, content_block: { type, ...block } });
  };
  const delta = (type: string, piece: object) => send('content_block_delta', { index, delta: { type, ...piece } });

  res.writeHead(200, { 'content-type': 'text/event-stream' });
  const usage = { input_tokens: 0, ...(!rules.usageAtEnd && read), output_tokens: 1 };
  const { model } = body;
  const message = { id: 'msg_1', type: 'message', role: 'assistant', model, content: [], stop_reason: null, usage };
  send('message_start', { message });
  return {
    text(text) {
      if (open !== 'text') start('text', { text: '' });
      delta('text_delta', { text });
    },
    thinking(thinking) {
      if (open !== 'thinking') start('thinking', { thinking: '', signature: '' });
      thoughts += thinking;
      delta('thinking_delta', { thinking });
    },
    tool(name, input) {
      // Every call gets a block of its own, even right after another. `index + 1` is read before
      // `start` raises it, so the id ends in the number of the block it names.
      start('tool_use', { id: `toolu_${body.messages.length}_${index + 1}`, name, input: {} });
      for (const piece of piecesOf(input)) delta('input_json_delta', { partial_json: piece });
    },
    fail(type, message) {
      if (rules.refusesInStream === 'bare') {
        res.write(`event: error\ndata: ${JSON.stringify({ code: 400, message, type })}\n\n`);
      } else send('error', { error: { type, message } });
      res.end();
    },
    end(stop) {
      close(stop);
      const usage = { ...(rules.usageAtEnd && read), output_tokens: Math.ceil(written / 4) };
      send('message_delta', { delta: { stop_reason: stop, stop_sequence: null }, usage });
      send('message_stop');
      res.end();
    },
  };
}

export function piecesOf(input: unknown): string[] {
  // Cuts the JSON text into pieces of at most 40 characters: 95 give 40, 40 and 15. The `s` flag
  // keeps U+2028 and U+2029, which JSON may hold unescaped, from being lost. `undefined` has no
  // JSON text and throws.
  return JSON.stringify(input).match(/.{1,40}/gs)!;
}

/**
 * Estimates a token for every four characters of JSON, rounded up: 10 characters make 3.
 */
export function tokensOf(body: ModelRequest['body']): number {
  return Math.ceil(JSON.stringify(body).length / 4);
}
