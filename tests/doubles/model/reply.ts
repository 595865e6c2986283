import type { ServerResponse } from 'node:http';
import { type ModelRequest, signatureOf } from './rules.ts';

/** Writes the events of a reply, with the pieces of one kind that follow each other in one block. */
export function writeReply(res: ServerResponse, body: ModelRequest['body']) {
  let index = -1;
  let open = '';
  let written = 0;
  let thoughts = '';
  const send = (type: string, data: object = {}) => {
    written += JSON.stringify(data).length;
    res.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...data })}\n\n`);
  };
  const close = (stop = '') => {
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
  const usage = { input_tokens: Math.ceil(JSON.stringify(body).length / 4), output_tokens: 1 };
  send('message_start', { message: { id: 'msg_1', role: 'assistant', model: body.model, content: [], usage } });
  return {
    text(text: string) {
      if (open !== 'text') start('text', { text: '' });
      delta('text_delta', { text });
    },
    thinking(thinking: string) {
      if (open !== 'thinking') start('thinking', { thinking: '' });
      thoughts += thinking;
      delta('thinking_delta', { thinking });
    },
    tool(name: string, input: unknown) {
      start('tool_use', { id: `toolu_${body.messages.length}_${index + 1}`, name, input: {} });
      for (const piece of JSON.stringify(input).match(/.{1,40}/gs)!) delta('input_json_delta', { partial_json: piece });
    },
    fail(type: string) {
      send('error', { error: { type, message: `scripted ${type}` } });
      res.end();
    },
    end(stop: string) {
      close(stop);
      send('message_delta', { delta: { stop_reason: stop }, usage: { output_tokens: Math.ceil(written / 4) } });
      send('message_stop');
      res.end();
    },
  };
}
