/*
 * Runs whole turns of the agent against a test double of a model endpoint and checks what the
 * user, the conversation and the endpoint each get to see. Every test takes its own bench, sets
 * `model.rules` to say what the endpoint accepts or refuses, and passes `run` the replies that the
 * model is to give. Where a `sessionId` is handed on, the turns share one conversation, so their
 * order matters: a later turn shows whether an earlier refusal left something behind that would be
 * refused again.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { classifyError, isTransient } from '#contracts/agent-failures';
import { type MessageUsage, sessionDirName } from '#contracts/agent-runtime';
import { readSessionBuffer } from '#contracts/session-files';
import type { ModelRules, ModelStep } from '#tests/doubles/model';
import { agentBench, serverRow } from '../bench.fixture.ts';

const messages = { '/v1/messages': 'messages' } as const;
const completions = { '/v1/chat/completions': 'completions' } as const;
const ls = { tool: 'ls' };

test('an endpoint is found from whichever address people know, and the way in is kept until the address changes', async (t) => {
  const { run, model } = await agentBench(t);
  const cases: [ModelRules, string, string][] = [
    [{ doors: messages, bearerAlone: true }, '/v1/', '/v1/messages'],
    [{ doors: { '/anthropic/v1/messages': 'messages' }, pages: true }, '', '/anthropic/v1/messages'],
    [{ doors: completions, always200: true }, '/anthropic', '/v1/chat/completions'],
    [{ doors: { '/api/v3/chat/completions': 'completions' } }, '/api/v3', '/api/v3/chat/completions'],
  ];
  for (const [rules, address, way] of cases) {
    model.rules = rules;
    const env = { DEEPSEEK_BASE_URL: model.url + address };
    const first = await run('一', { env });
    assert.deepEqual([first.code, first.answer], [0, '一'], first.stderr);
    // Emptied after the first turn, which may try several paths. The second must visit exactly
    // one, the path that `keep` wrote down.
    model.visits = [];
    assert.equal((await run('二', { env, session: first.sessionId })).answer, '二');
    assert.deepEqual(model.visits, [way], address);
  }
  model.rules = { doors: messages };
  assert.equal((await run('三')).answer, '三');
});

test('chat completions serve as well: several calls at once, thoughts both ways, and what was used', async (t) => {
  const { run, model, home, workspace } = await agentBench(t);
  model.rules = { doors: completions, thoughtsReturn: true };
  const write = (name: string) => ({
    tool: 'write',
    input: { file_path: name, content: `${name} “水位”\n`.repeat(9) },
  });
  // Each entry is one reply. The calls end the first; the next is cut off by its length and the
  // third breaks down midway, yet their pieces join without a gap. Only the tool calls put a blank
  // line into the answer.
  const done = await run([
    [{ thinking: '先写' }, '写两个。', write('a.txt'), write('b.txt')],
    ['长长', { stop: 'max_tokens' }],
    ['的', { fail: 'overloaded_error' }],
    '回答',
  ]);
  assert.deepEqual([done.code, done.answer], [0, '写两个。\n\n长长的回答'], done.stderr);
  assert.deepEqual(done.results, ['completed: 已写入 a.txt', 'completed: 已写入 b.txt']);
  // Nine lines that each end in a line break split into ten parts, the last one empty.
  assert.equal(fs.readFileSync(path.join(workspace, 'b.txt'), 'utf8').split('\n').length, 10);
  const [, said, results] = model.requests[1]!.body.messages;
  assert.match(JSON.stringify(said), /"thinking":"先写"/);
  assert.match(JSON.stringify(results), /"content":"已写入 a.txt"/, 'a text, not the JSON of a list');

  const file = path.join(home, 'sessions', sessionDirName(workspace), done.sessionId, 'session.v1.jsonl.zstd');
  const { events } = readSessionBuffer(fs.readFileSync(file));
  const answer = events.find(({ type }) => type === 'assistant/message') as { data: { usage: MessageUsage } };
  assert.ok(answer.data.usage.inputTokens > 500, 'the instructions count as well');
});

test('a chat goes on after a refusal of whatever kind', async (t) => {
  const { run, model, told, workspace } = await agentBench(t);
  fs.writeFileSync(path.join(workspace, 'news.txt'), '禁语');
  const begin = async (...script: (ModelStep | ModelStep[])[]) => (await run(script)).sessionId;

  // a call without thoughts before it, and thoughts that another model had
  let session = await begin(ls, '好');
  model.rules = { thoughtsReturn: true };
  assert.equal((await run('一', { session })).answer, '一');
  model.rules = { doors: completions };
  session = await begin([{ thinking: '想' }, ls], '好');
  model.rules = {};
  assert.equal((await run('一', { session })).answer, '一');

  model.rules = { forbidden: '禁语' };
  // Nothing was said before the refusal, so the answer stays empty and the reason goes to stderr
  // alone. Further down, 看看。 has already been passed on, so the note about the failure is added to
  // the answer itself.
  const question = await run('说说禁语', { session });
  assert.deepEqual([question.code, question.answer], [1, '']);
  assert.match(question.stderr, /不接受这里的内容，已从对话中撤回.*Content Exists Risk/);
  assert.equal((await run('换个话题', { session })).answer, '换个话题');
  const result = await run([['看看。', { tool: 'read', input: { file_path: 'news.txt' } }], '好'], { session });
  assert.match(result.answer, /^看看。\n\n（没有完成。模型服务不接受/);
  assert.equal((await run('二', { session })).answer, '二');

  // The first refusal withdraws just the new question. After a second in a row `think` also tries
  // `shorterOf`, which drops the older half here, as no text is long enough to be cut.
  model.rules = { forbidden: '看看' }; // which the model itself said
  assert.equal((await run('二', { session })).code, 1);
  assert.equal((await run('二', { session })).answer, '二');

  model.rules = {};
  const ended = await run([['有些话', { stop: 'refusal' }]], { session });
  assert.deepEqual([ended.code, /没有完成/.test(ended.answer)], [1, true]);
  assert.equal((await run('三', { session })).answer, '三');
  assert.deepEqual(told().slice(-2), [
    ['assistant', '二'],
    ['user', '三'],
  ]);
});

test('what will not pass is told at once', async (t) => {
  const { run, model } = await agentBench(t);
  // Both messages repeat their status, which would look like something that passes. `reasonOf`
  // masks it for lasting refusals: (503) becomes (…).
  const cases: [number, string, string][] = [
    [429, 'Error from provider (429): 您的账户已欠费', 'quota_exceeded'],
    [503, '对于模型 deepseek-flash 无可用渠道 (503)', 'exit_1'],
  ];
  for (const [error, message, code] of cases) {
    const { stderr } = await run([{ error, message }]);
    const failure = classifyError(stderr, 1);
    assert.deepEqual([failure.code, isTransient(failure.code, stderr)], [code, false], stderr);
  }
  // One request for each case: neither was tried again within its turn.
  assert.equal(model.requests.length, cases.length);
});

test('tools suit servers that make a grammar of them, and models with a strict template', async (t) => {
  const { run, model } = await agentBench(t);
  model.rules = { grammar: true, strictTemplate: true };
  // One request brings the calls and one the answer; a third would mean that the tools were first
  // refused.
  const plain = await run([[ls, ls], '好']);
  assert.deepEqual([plain.answer, model.requests.length], ['好', 2], 'its own tools are taken at once');
  const odd = await run([{ tool: 'look', input: { what: 'x' } }, '好'], { patch: serverRow('eyes') });
  assert.deepEqual([odd.answer, odd.results], ['好', ['completed: x k:1']]);
  // Without the patch the server's tool is gone, while the conversation still holds a call to it.
  assert.equal((await run('继续', { session: odd.sessionId })).answer, '继续');

  // `changeTools` drops the tool that the refusal names. The model calls it nonetheless, gets an
  // error as the result and can still finish.
  model.rules = { refusedTool: 'mcp__davudov-eyes__look' };
  const without = await run([{ tool: 'look' }, '好'], { patch: serverRow('eyes') });
  assert.deepEqual([without.answer, without.results], ['好', ['error: 没有名为 look 的工具']]);
});

test('a conversation that has no room is told from a model that has none', async (t) => {
  const { run, model } = await agentBench(t);
  for (const refusesInStream of ['typed', 'bare'] as const) {
    model.rules = { refusesInStream };
    model.window = 20_000;
    const { sessionId: session } = await run('你好');
    // What the user wrote is never cut, so 30,000 characters don't fit even once the older
    // messages are gone. The question is withdrawn, and the next short one fits again.
    assert.match((await run('字'.repeat(30_000), { session })).stderr, /too long/);
    assert.equal((await run('一', { session })).answer, '一');
    // Now even a conversation of under 2000 characters is refused, which `think` blames on the
    // model's room instead of the conversation's length.
    model.window = 10;
    assert.match((await run('你好')).stderr, /一次能读的内容太少/);
  }
});
