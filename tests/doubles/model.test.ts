/*
 * Runs the official client against the scripted model to check that both sides agree on the
 * format. It covers a streamed answer, a plain one, a refusal before the stream and an error
 * within it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import Client from '@anthropic-ai/sdk';
import { setEnv } from '../support.ts';
import { modelScript, startModel } from './model.ts';

test('the official client of the messages interface reads what the double writes', async (t) => {
  // the machine's own settings for this client hold keys and addresses
  const own = Object.keys(process.env).filter((name) => name.startsWith('ANTHROPIC_'));
  setEnv(t, Object.fromEntries(own.map((name) => [name, undefined])));
  const model = await startModel(t);
  // Without retries the scripted 429 reaches the test at once; by default the client would try
  // again.
  const client = new Client({ apiKey: 'key', baseURL: model.url, maxRetries: 0 });
  const look = { tool: 'look', input: { what: '水泵' } };
  const ask = (script: string, stream = true) => {
    const tools = [{ name: 'look', input_schema: { type: 'object' as const } }];
    const question = { model: 'm', max_tokens: 100, tools, messages: [{ role: 'user' as const, content: script }] };
    return stream ? client.messages.stream(question).finalMessage() : client.messages.create(question);
  };
  // All four steps make one answer, and the two equal pieces of text arrive joined in a single
  // block.
  const { content, stop_reason, usage } = await ask(modelScript([{ thinking: '想' }, '看', '看', look]));
  assert.deepEqual(
    content.map((block) => ('text' in block ? block.text : 'thinking' in block ? block.thinking : block.type)),
    ['想', '看看', 'tool_use'],
  );
  // Yields `false` if the last block is no tool call, which fails the comparison.
  assert.deepEqual(content.at(-1)?.type === 'tool_use' && content.at(-1), {
    type: 'tool_use',
    id: 'toolu_1_2',
    name: 'look',
    input: { what: '水泵' },
  });
  assert.deepEqual([stop_reason, usage.input_tokens > 0, usage.output_tokens > 0], ['tool_use', true, true]);
  assert.equal((await ask('好', false)).type, 'message');
  await assert.rejects(ask(modelScript({ error: 429, message: 'slow' })), Client.RateLimitError);
  // The text has already begun the stream, so the error comes as an event and is recognised by its
  // type in the message.
  await assert.rejects(ask(modelScript(['看', { fail: 'overloaded_error' }])), /overloaded_error/);
});
