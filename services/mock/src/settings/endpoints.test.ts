/*
 * Takes one gateway through a table of endpoint imitations, each with its own paths, model list
 * and strictness. For each one it saves the address, runs the connection test, holds a
 * conversation with tool calls, cancels a turn, overflows the context and then talks on. The last
 * four steps share one session, so each of them also shows that the step before left the history
 * usable.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';
import { read } from '#tests/chat';
import { type ModelRules, modelScript, startModel } from '#tests/doubles/model';
import { startGateway } from '#tests/gateway';

/**
 * The keys are the full paths at which an imitation answers, and the values name the form of
 * question it takes there. The saved address may stop at a shorter level, or at none.
 */
const messages = { '/v1/messages': 'messages' } as const;
const both = { ...messages, '/v1/chat/completions': 'completions' } as const;
const completions = { '/v1/chat/completions': 'completions' } as const;
const anthropic = { '/anthropic/v1/messages': 'messages' } as const;
const lists = ['/v1/models'];
const llama: ModelRules = { doors: both, lists: ['/models', ...lists], oneAtATime: true };
const models = ['in-house'];

/** Each kind of endpoint with the address that its own guide names, and what it is strict about. */
const ENDPOINTS: [string, string, ModelRules][] = [
  ['DeepSeek', '/anthropic', { doors: anthropic, lists: ['/models'], thoughtsReturn: true }],
  ['vLLM with a key', '/v1', { doors: both, lists, models, bearerAlone: true }],
  ['vLLM before it had the messages interface', '', { doors: completions, lists, models }],
  ['SGLang', '', { doors: both, lists, models, bearerAlone: true, refusesInStream: 'typed', usageAtEnd: true }],
  ['Ollama', '', { doors: both, lists, models, silent: true }],
  ['llama.cpp with a Mistral model', '/v1', { ...llama, grammar: true, strictTemplate: true }],
  ['new-api', '', { doors: both, lists, models, pages: true, usageAtEnd: true }],
  ['one-api', '/v1', { doors: completions, lists, models, pages: true }],
  ['Bailian', '/apps/anthropic', { doors: { '/apps/anthropic/v1/messages': 'messages' } }],
  [
    'Bailian as OpenAI clients know it',
    '/compatible-mode/v1',
    { doors: { '/compatible-mode/v1/chat/completions': 'completions' }, lists: ['/compatible-mode/v1/models'], models },
  ],
  ['Kimi', '/anthropic', { doors: { ...anthropic, ...completions }, lists }],
];

test('every kind of endpoint works with the address that people know', async (t) => {
  const gateway = await startGateway(t, { DAVUDOV_DSH_BIN: path.join(codeRoot, 'apps/agent/main.mjs') });
  const send = async (target: string, body: object = {}) => (await gateway.send('POST', target, body)).body.data;
  for (const [name, level, rules] of ENDPOINTS) {
    const model = await startModel(t, rules);
    // Kept small so that the long message further down exceeds it.
    model.window = 20_000;
    await send('/config/runtime', { provider: 'custom', baseUrl: model.url + level, apiKey: 'any-word', model: '' });
    // The saved model is empty, so the trial asks for the default, which an imitation with its own
    // list of names doesn't know. The real name can then be chosen because the endpoint lists it.
    if (rules.models) {
      const refusal = await send('/config/test');
      assert.match(refusal.error, /HTTP 404 .*`deepseek-flash` does not exist/, name);
      assert.deepEqual(await send('/config/model', { model: 'in-house' }), { model: 'in-house' }, name);
    }
    const { ok, error } = await send('/config/test');
    assert.deepEqual([ok, error], [true, undefined], name);

    // starting every tool server costs more than all else; where a grammar is made of the tools, it needs them all
    const plugins = rules.grammar ? undefined : [];
    const say = (message: string, sessionId = '') => read(gateway, '/chat/stream', { message, sessionId, plugins });
    // Two calls in one step, so the history holds several tool results in a row, which the later
    // turns send back to the endpoint.
    const look = [{ tool: 'ls' }, { tool: 'grep', input: { pattern: '泵' } }];
    const first = await say(modelScript(['看看。', ...look], '看完了')).see('done');
    assert.deepEqual([first.ok, first.answer], [true, '看看。\n\n看完了'], `${name}: ${first.error}`);
    // The two questions are the one that brings the tool calls and the one after their results. A
    // refused attempt with fewer tools would raise the count above 3.
    if (rules.grammar) assert.equal(model.requests.length, 3, 'a trial and two questions: all tools are taken at once');
    const { sessionId } = first;

    // The second answer is held back, so the turn is certain to be still running when it is
    // cancelled. Waiting for a tool result first makes sure that the cancelled turn already has
    // calls in its history.
    const stopped = say(modelScript(look, [{ held: 'stopped' }, '好']), sessionId);
    await stopped.see('tool_result');
    const { jobId } = await stopped.see('start');
    await send(`/chat/jobs/${jobId}/cancel`);
    assert.equal((await stopped.see('done')).error, 'cancelled', name);
    // Lets the held answer go only after the turn has ended as cancelled.
    model.release('stopped');

    // 30,000 characters against a window of 20,000: the turn has to end with the one reason
    // `context_overflow`, however the endpoint words its refusal.
    const tooLong = await say('字'.repeat(30_000), sessionId).see('done');
    assert.deepEqual([tooLong.ok, tooLong.error], [false, 'context_overflow'], name);
    // Neither the cancelled turn nor the oversized message may block the session.
    const next = await say(modelScript('还在'), sessionId).see('done');
    assert.deepEqual([next.ok, next.answer], [true, '还在'], `${name}: ${next.error}`);
  }
});
