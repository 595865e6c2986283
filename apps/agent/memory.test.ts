/*
 * Plays whole turns of the agent against a scripted model and checks what the model is told of the
 * earlier conversation. A run gives back its session id, and a later run with that id goes on with
 * the session. `told()` shows the conversation as one entry for each message, the role first and
 * then its texts or the types of its blocks. Between two turns the tests refuse a request, add to
 * the stored session or kill the process.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { zstdCompressSync } from 'node:zlib';
import { sessionDirName } from '#contracts/agent-runtime';
import { modelScript } from '#tests/doubles/model';
import { notOnWindows, serve, until } from '#tests/support';
import { agentBench, serverRow } from './bench.fixture.ts';

const read = { tool: 'read', input: { file_path: 'log.txt' } };

test('a refused request costs nothing of what the model knows', async (t) => {
  const { run, told, model, workspace } = await agentBench(t);
  fs.writeFileSync(path.join(workspace, 'log.txt'), '泵'.repeat(5000));
  const { sessionId: session } = await run([read, '看完了']);
  let message = '';
  // The body is read to its end before the refusal matters. `message` is looked up with each
  // request, so the loop below changes what this one server answers.
  const refusing = await serve(t, (req, res) => {
    req.resume();
    res.writeHead(400).end(JSON.stringify({ error: { type: 'invalid_request_error', message } }));
  });
  // Both refusals speak of something too long, but neither may cost the session its history: the
  // tool result must still be there afterwards.
  for (message of ['prompt is too long', 'metadata.context: String too long']) {
    const refused = await run('看一看', { session, env: { DEEPSEEK_BASE_URL: refusing } });
    assert.match(refused.stderr, /too long/);
  }
  assert.equal((await run('继续', { session })).code, 0);
  // The first entry is left out, as it holds the script. 看一看 was asked twice and stands here once,
  // in one entry with 继续.
  assert.deepEqual(told().slice(1), [
    ['assistant', 'tool_use'],
    ['user', 'tool_result'],
    ['assistant', '看完了'],
    ['user', '看一看', '继续'],
  ]);
  // `told()` names only the type of a tool result, so the request itself must show that all 5000
  // characters are still sent.
  assert.ok(JSON.stringify(model.requests.at(-1)).includes('泵'.repeat(5000)));
});

test(
  'a message that is too long for the model is taken back, and an unanswered one makes room',
  notOnWindows,
  async (t) => {
    const { run, told, model } = await agentBench(t);
    model.window = 20_000;
    const { sessionId: session } = await run('水泵三号');
    // 30,000 characters do not fit the window of 20,000. Had the message stayed in the session,
    // the next question would share its entry with it, and each later turn would fail in the same
    // way.
    const tooLong = await run('字'.repeat(30_000), { session });
    assert.deepEqual([tooLong.code, /too long/.test(tooLong.stderr)], [1, true]);
    assert.equal((await run('你好', { session })).code, 0);
    assert.deepEqual(told().at(-1), ['user', '你好']);
    assert.deepEqual(told()[0], ['user', '水泵三号']);

    // Either message alone is below 20,000, but 15,000 and 10,000 together are above it. The older
    // one has to give way to a short note, and the new one is answered.
    const first = await run('字'.repeat(15_000), { env: { DEEPSEEK_API_KEY: 'bad-key' } });
    const second = await run('字'.repeat(10_000), { session: first.sessionId });
    assert.deepEqual([second.code, told()[0]![1]], [0, '（更早的对话太长，已省略）']);
  },
);

test('what endpoints refuse in an answer does not come back to them, also from an old session', async (t) => {
  const { run, told, home, workspace } = await agentBench(t);
  // The second answer holds thoughts and a line break but no words, so `takeUp` asks for a direct
  // answer, and 好 is the third.
  const { sessionId: session, code } = await run([['\n\n', { tool: 'ls' }], [{ thinking: '想' }, '\n'], '好']);
  assert.equal(code, 0);
  const file = path.join(home, 'sessions', sessionDirName(workspace), session, 'session.v1.jsonl.zstd');
  const blank = { type: 'text', text: ' \n' };
  const events = [
    { type: 'assistant/message', data: { message: { role: 'assistant', content: [blank, { type: 'thinking' }] } } },
    { type: 'context/message', data: { content: [blank] } },
  ];
  // Each event becomes a zstd frame of its own. Frames may follow one another in a file, so
  // appending leaves the earlier ones readable.
  for (const event of events) fs.appendFileSync(file, zstdCompressSync(`${JSON.stringify({ time: 1, ...event })}\n`));
  const next = await run('继续', { session });
  assert.equal(next.code, 0, next.stderr);
  // The blank text beside the call is gone, and a note stands for the answer without words, which
  // keeps user and assistant in turns. The two appended events leave no trace.
  assert.deepEqual(told().slice(1), [
    ['assistant', 'tool_use'],
    ['user', 'tool_result'],
    ['assistant', '（到这里停止了）'],
    ['user', '到这里还没有写出回答，也没有调用工具。请少想一些，直接回答。'],
    ['assistant', '好'],
    ['user', '继续'],
  ]);
});

test('after a stop, however sudden, the model knows what the user has read', async (t) => {
  const { start, run, told, home } = await agentBench(t);
  // Windows has no SIGTERM that a process could hear, so a second round there would test the same
  // sudden end.
  for (const signal of process.platform === 'win32' ? (['SIGKILL'] as const) : (['SIGTERM', 'SIGKILL'] as const)) {
    const report = modelScript([{ text: '报告 ', times: 50 }, { hang: true }]);
    const { child, sofar } = start(report);
    // 报告 and its space are three characters, and fifty times that makes 150: all the text has
    // arrived, and the model hangs.
    await until('the half report', () => sofar().answer.length === 150);
    const { sessionId: session } = sofar();
    const [folder] = fs.readdirSync(path.join(home, 'sessions'));
    const file = path.join(home, 'sessions', folder!, session, 'session.v1.jsonl.zstd');
    // Taken while the process still runs. After SIGKILL it can write nothing more, so that case
    // waits for the file to grow first.
    const before = fs.statSync(file).size;
    // without a signal that it can hear, it must have stored the text by itself
    if (signal === 'SIGKILL') await until('the text is stored', () => fs.statSync(file).size > before);
    child.kill(signal);
    // `signalCode` stays null for a process that exits by itself, so after SIGTERM too the agent
    // has to end by the signal. The next run starts only when this one can no longer write.
    await until('its end', () => child.signalCode);
    await run('继续', { session });
    assert.deepEqual(told(), [
      ['user', report],
      ['assistant', '报告 '.repeat(50)],
      ['user', '继续'],
    ]);
  }
});

test('a question is known from the moment in which the session has its name', async (t) => {
  const { start, run, told } = await agentBench(t);
  const { child, sofar } = start('水泵三号', { patch: serverRow('eyes') });
  await until('the name of the session', () => sofar().sessionId);
  // No answer is awaited. The question must therefore be stored by the time the name is given out,
  // or the next turn would know nothing of it.
  child.kill('SIGKILL');
  await run('继续', { session: sofar().sessionId });
  assert.deepEqual(told(), [['user', '水泵三号', '继续']]);
});

test('an answer may be long, as long as the model lets it', async (t) => {
  const { run, told, model } = await agentBench(t);
  model.longestAnswer = 8192;
  assert.equal((await run([read, '好'])).answer, '好');
  // Three requests for two answers: the first asks for more than the model allows and is put again
  // with 8192, and the one after the tool call keeps to that limit at once.
  const asked = model.requests.map(({ body }) => body.max_tokens);
  assert.ok(asked[0]! > 8192);
  assert.deepEqual(asked.slice(1), [8192, 8192]);

  // The answer is cut off amid its thoughts, before any text. Once, the model is told to think
  // less and goes on; a second time in a row ends the turn with exit code 1.
  const thinking = [{ thinking: '想' }, { stop: 'max_tokens' }];
  const second = await run([thinking, '好吧']);
  assert.deepEqual([second.code, second.answer], [0, '好吧']);
  assert.match(told()[0]!.at(-1)!, /少想一些/);
  const never = await run([thinking, thinking]);
  assert.deepEqual([never.code, never.answer], [1, '']);
  assert.match(never.stderr, /模型一直没有写出回答/);
});
