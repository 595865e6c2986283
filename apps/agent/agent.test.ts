/*
 * Runs the agent as a child process against a scripted model and judges it from outside: by its
 * JSON lines, exit code and error text, by the requests the model received, and by the files left
 * in the workspace and home. A script travels inside the user's message, so what `run` is given
 * decides how the model replies. Runs on one bench share its model, workspace and home;
 * `model.requests` therefore goes on growing from run to run, and a session id from one run can be
 * handed to the next.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { runChild } from '#common';
import { sessionDirName } from '#contracts/agent-runtime';
import { readSessionBuffer } from '#runtime';
import { type ModelStep, modelScript } from '#tests/doubles/model';
import { serve, tempDir } from '#tests/support';
import { agentBench, ENTRY, type Run } from './bench.fixture.ts';

test('an answer arrives in pieces, and the next turn knows of it', async (t) => {
  const { run, model } = await agentBench(t);
  // The outer list holds replies and an inner list the steps of one reply, so this is a single
  // reply that thinks and then speaks in two pieces.
  const first = await run([[{ thinking: '想' }, '一', '二']]);
  // Thinking shows up as a bare line without its text, and `final` repeats the joined pieces.
  assert.deepEqual(first.lines, [
    { type: 'session', sessionId: first.sessionId },
    { type: 'thinking' },
    { type: 'text', text: '一' },
    { type: 'text', text: '二' },
    { type: 'final', text: '一二' },
    { type: 'status', phase: 'turn_end' },
  ]);
  assert.match(first.sessionId, /^session-[0-9a-f-]{36}$/);
  const second = await run('再见', { session: first.sessionId });
  assert.equal(second.sessionId, first.sessionId);
  // `requests[1]` belongs to the second run, which is a new process: it can know the first turn
  // from the stored session alone. Comparing the last block of each message leaves room for other
  // blocks before it.
  assert.deepEqual(
    model.requests[1]!.body.messages.map(({ role, content }) => [role, content.at(-1)]),
    [
      ['user', { type: 'text', text: modelScript([{ thinking: '想' }, '一', '二']) }],
      ['assistant', { type: 'text', text: '一二' }],
      ['user', { type: 'text', text: '再见' }],
    ],
  );
});

test('the model uses tools over several rounds; text in between stays apart', async (t) => {
  const { run, workspace } = await agentBench(t);
  const present = "- insert:\n    - id: tool-present\n      name: '@vererivi-ru/der-tool-present'";
  // Three replies: one call beside some text, then eight calls in a single reply, then the closing
  // words. The calls of one reply run one after another, so `grep` and `read` can count on the
  // `edit` before them.
  const script: ModelStep[][] = [
    ['先写。', { tool: 'write', input: { file_path: 'out/a.txt', content: '水泵一\n水泵二\n' } }],
    [
      { tool: 'edit', input: { file_path: 'out/a.txt', old_string: '水泵二', new_string: '风机' } },
      { tool: 'grep', input: { pattern: '风', path: 'out' } },
      { tool: 'grep', input: { pattern: '风', path: 'out/a.txt', glob: '*.txt' } },
      { tool: 'ls', input: {} },
      { tool: 'read', input: { file_path: 'out/a.txt', offset: 2 } },
      { tool: 'present', input: { files: [{ path: 'out/a.txt', description: '清单' }] } },
      { tool: 'present', input: { files: ['out/b.txt'] } },
      { tool: 'dance', input: {} },
    ],
    ['写好了。'],
  ];
  const done = await run(script, { patch: present });
  // The middle reply has no text, and its calls keep it from being taken for an unfinished one. It
  // adds no second gap: one blank line stands between the texts, though two rounds of tools lie
  // between them.
  assert.equal(done.answer, '先写。\n\n写好了。');
  // One line for each call, in the order of the calls. The last two fail without ending the run:
  // the model gets the error as a result and goes on. `offset: 2` starts reading at the second
  // line, hence the single word.
  assert.deepEqual(done.results, [
    'completed: 已写入 out/a.txt',
    'completed: 已修改 out/a.txt',
    'completed: out/a.txt:2:风机',
    'completed: out/a.txt:2:风机',
    'completed: out/',
    'completed: 风机\n',
    'completed: 已交付 1 个文件',
    'error: 没有这些文件：out/b.txt',
    'error: 没有名为 dance 的工具',
  ]);
  assert.equal(fs.readFileSync(path.join(workspace, 'out/a.txt'), 'utf8'), '水泵一\n风机\n');
});

test('the model is told what day it is where the user lives', async (t) => {
  const { run, model } = await agentBench(t);
  // These zones are 25 hours apart (UTC+14 and UTC-11), so their dates differ at any moment, and a
  // date taken from one fixed zone fails in at least one of them.
  for (const zone of ['Pacific/Kiritimati', 'Pacific/Pago_Pago']) {
    const day = () => new Date().toLocaleDateString('sv', { timeZone: zone });
    // The day is taken before and after the run, since midnight may pass in between; either one is
    // a right answer.
    const before = day();
    await run('好', { env: { TZ: zone } });
    const told = /今天：(.*)/.exec(String(model.requests.at(-1)!.body.system))?.[1];
    assert.ok([before, day()].includes(told!), `${zone}: ${told}`);
  }
});

test('sub-agents work side by side, keep sessions of their own and report back', async (t) => {
  const { run, home, workspace } = await agentBench(t);
  const write = { tool: 'write', input: { file_path: 'b.txt', content: 'b' } };
  // Each prompt is a script of its own, so the children get their own replies from the same model.
  // The first child waits, writes a file and answers; the second meets an error 400.
  const done = await run([
    [
      { tool: 'subagent', input: { description: '查水泵', prompt: modelScript([{ wait: 50 }, write], '水泵正常') } },
      { tool: 'subagent_fork', input: { description: '查风机', prompt: modelScript({ error: 400, message: 'bad' }) } },
    ],
    '已派发',
    '都回来了',
  ]);
  assert.equal(done.answer, '已派发\n\n都回来了');
  const sessions = path.join(home, 'sessions', sessionDirName(workspace));
  // The call returns as soon as the child has started, and its result carries the child's session
  // id, which is also the name of the folder that holds its file.
  const children = done.results.map((result) => {
    const id = result.match(/^completed: started subagent (\S+)$/)![1]!;
    return readSessionBuffer(fs.readFileSync(path.join(sessions, id, 'session.v1.jsonl.zstd')));
  });
  for (const { header } of children) {
    assert.deepEqual(
      [header!.parentSession, header!.origin, header!.delegationDepth, header!.cwd],
      [done.sessionId, 'subagent', 1, workspace],
    );
  }
  const [first, second] = children.map(({ events }) => events.map(({ type, data }) => ({ type, data })));
  assert.deepEqual(first![0], { type: 'subagent/descriptor', data: { label: '查水泵', provider: 'subagent' } });
  assert.deepEqual(
    first!.map(({ type }) => type),
    [
      'subagent/descriptor',
      'user/message',
      'assistant/message',
      'tool/call',
      'tool/result',
      'assistant/message',
      'turn/end',
    ],
  );
  assert.deepEqual(second![0], { type: 'subagent/descriptor', data: { label: '查风机', provider: 'fork' } });
  // The child's refusal closes its own session with an error, while the parent goes on to its last
  // reply.
  assert.match(JSON.stringify(second!.at(-1)), /"kind":"error".*400/);
  // `find` takes the first `context/message`, so both reports must stand in that one event, the
  // finished child before the failed one. Turning it into JSON escapes line breaks, which lets the
  // dots in the pattern reach across them.
  const own = readSessionBuffer(fs.readFileSync(path.join(sessions, done.sessionId, 'session.v1.jsonl.zstd')));
  assert.match(JSON.stringify(own.events.find(({ type }) => type === 'context/message')), /水泵正常.*查风机」失败/);
});

test('limits come from the patches', async (t) => {
  const { run, model } = await agentBench(t);
  const open = { tool: 'create_goal', input: { objective: '巡检' } };
  // Four texts are scripted but the goal allows three rounds, so the fourth must not appear. A
  // `maxDepth` of 0 takes the `subagent` tool out of the list offered to the model.
  const goal = await run([open, '一', '二', '三', '四'], {
    patch: '- id: goal\n  config:\n    defaultMaxGoalRounds: 3\n- id: subagent\n  config:\n    maxDepth: 0',
  });
  assert.equal(goal.answer, '一\n\n二\n\n三');
  // A function rather than a value, because it has to look at the latest request again after the
  // second run.
  const names = () => model.requests.at(-1)!.body.tools!.map(({ name }) => name);
  assert.ok(!names().includes('subagent') && names().includes('update_goal'));
  const persona =
    '- id: tool-goal\n  disabled: true\n- id: system-prompt\n  config:\n    personaPrefix: |-\n      站务助手';
  await run('你好', { patch: `${persona}\n- id: agent-default-model\n  config: { provider: p, model: "m:1" }` });
  assert.ok(!names().includes('create_goal'));
  const { system, model: name } = model.requests.at(-1)!.body;
  assert.match(String(system), /^站务助手\n/);
  assert.equal(name, 'm:1');
});

test('the composed profile can be looked at without a key', async (t) => {
  const file = path.join(tempDir(t), 'goal.patch.yml');
  fs.writeFileSync(file, '- id: goal\n  config:\n    defaultMaxGoalRounds: 8\n');
  // No message is given here; the command line accepts that with `--dump-config` alone.
  const args = [ENTRY, '--profile', 'headless', '--patch', file, '--dump-config'];
  // The empty key replaces one that the developer's environment may hold, which would otherwise
  // hide a need for it.
  const { code, stdout } = await runChild(process.execPath, args, { env: { ...process.env, DEEPSEEK_API_KEY: '' } });
  assert.equal(code, 0);
  assert.match(stdout, /^- id: goal\n {2}config:\n {4}defaultMaxGoalRounds: 8$/m);
});

test('failures end the run with a text that says which', async (t) => {
  const { run, home, model } = await agentBench(t);
  // All these runs start at once while the list is built, and are then awaited in turn. None has a
  // patch, because every patch of a bench is written to the same file and parallel runs would
  // overwrite each other's. The refused connection relies on nothing listening on local port 9.
  const cases: [string, Promise<Run>, RegExp][] = [
    ['no key', run('x', { env: { DEEPSEEK_API_KEY: '' } }), /no API key/],
    ['wrong key', run('x', { env: { DEEPSEEK_API_KEY: 'bad-key' } }), /401/],
    ['a wrong address', run('x', { env: { DEEPSEEK_BASE_URL: `${model.url}/chat` } }), /HTTP_404 not_found_error/],
    ['no session', run('x', { session: 'session-1234' }), /^session "session-1234" does not exist\n$/],
    ['a session elsewhere', run('x', { session: '../etc' }), /does not exist/],
    ['limits that last', run([{ error: 429, message: 'slow down' }]), /429 rate_limit_error: slow down/],
    ['nobody there', run('x', { env: { DEEPSEEK_BASE_URL: 'http://127.0.0.1:9' } }), /endpoint: ECONNREFUSED\n$/],
    ['a long wait', run([{ error: 429, retryAfter: 61 }]), /429/],
    ['odd key', run('x', { env: { DEEPSEEK_API_KEY: '密钥' } }), /invalid API key/],
  ];
  for (const [what, running, expected] of cases) {
    const done = await running;
    assert.equal(done.code, 1, what);
    assert.match(done.stderr, expected, what);
  }
  const unknownRow = await run('x', { patch: '- id: telepathy\n  disabled: true' });
  assert.match(unknownRow.stderr, /no row "telepathy"/);
  assert.equal(unknownRow.code, 1);
  assert.ok(fs.existsSync(home));
});

test('rate limits and lost connections are waited out', async (t) => {
  const { run, model } = await agentBench(t);
  // Two refusals and one answer make three requests; an answer without calls then ends the run.
  const done = await run([{ error: 429, times: 2 }, ['well', ' then'], [{ break: true }]]);
  assert.equal(done.answer, 'well then');
  assert.equal(model.requests.length, 3);
});

test('an endpoint may be slow, send comments and keep the connection open', async (t) => {
  const { run } = await agentBench(t);
  const url = await serve(t, (req, res) => {
    // The request's body is not looked at, only drained.
    req.resume();
    // The one text block has index 1, with no block 0 before it, so a reader can't take the first
    // index for granted.
    const events = [
      { type: 'message_start', message: {} },
      { type: 'content_block_start', index: 1, content_block: { type: 'text', text: '' } },
      { type: 'content_block_delta', index: 1, delta: { type: 'text_delta', text: '水泵' } },
      { type: 'message_delta', delta: { stop_reason: 'end_turn' } },
      { type: 'message_stop' },
    ];
    // There is no space after `data:` and lines end in CRLF; the event stream format allows both.
    const lines = events.map((event) => `data:${JSON.stringify(event)}\r\n\r\n`);
    const bytes = Buffer.from([': keep-alive\r\n\r\n', ...lines, 'data: [DONE]\n\n'].join(''));
    // 泵 takes three bytes in UTF-8. The first part ends after one of them and the rest follows 20
    // ms later, so decoding each chunk by itself would garble the character.
    res.write(bytes.subarray(0, bytes.indexOf('泵') + 1));
    // The response is never ended, so the run has to finish by what the events say and not by the
    // close of the connection.
    setTimeout(() => res.write(bytes.subarray(bytes.indexOf('泵') + 1)), 20);
  });
  const done = await run('x', { env: { DEEPSEEK_BASE_URL: url } });
  assert.deepEqual([done.code, done.answer], [0, '水泵'], done.stderr);
});

test('an answer cut off by its length or a fault goes on where it stopped', async (t) => {
  const { run } = await agentBench(t);
  // A reply cut off by `max_tokens` without calls is taken up again, and its text stays in the
  // answer. The parts join without a blank line, as no new paragraph is announced.
  assert.equal((await run([['长长的', { stop: 'max_tokens' }], '回答'])).answer, '长长的回答');
  const broken: ModelStep[][] = [
    ['长', { wait: 50 }, { break: true }],
    ['长', { tool: 'ls' }, { fail: 'overloaded_error' }],
  ];
  // Two breaks in a row, each after one 长, and then the rest: 长 + 长 + 的回答.
  assert.equal((await run([...broken, '的回答'])).answer, '长长的回答');
  // Six pairs make twelve replies. Each cut-off raises the count of breaks to 1 and the `ls` after
  // it sets it back to 0, so six cut-offs never add up.
  const rounds = Array.from({ length: 6 }, () => [['再看', { stop: 'max_tokens' }], { tool: 'ls' }] as ModelStep[][]);
  assert.equal((await run([...rounds.flat(), '看完了'])).code, 0, 'only breaks in a row are hopeless');
  const outage = { error: 503, times: 5 }; // a new question is given up sooner
  // The answer had already begun when the connection broke, and five refusals in a row are borne
  // before it goes on.
  assert.equal((await run([['长长的', { wait: 50 }, { break: true }], outage, '回答'])).answer, '长长的回答');
});

test('a turn that fails after it said something says so in its answer', async (t) => {
  const { run } = await agentBench(t);
  // The first round succeeds and its text is already out when the 402 comes, so the reason is
  // added to the answer as a paragraph of its own.
  const done = await run([['先看看。', { tool: 'ls' }], { error: 402, message: 'Insufficient Balance' }]);
  assert.equal(done.code, 1);
  assert.equal(done.answer, '先看看。\n\n（没有完成。账户余额/配额不足：充值或换用其他 Key/模型）');
});

test('a conversation that outgrew the model goes on with the beginnings of its long texts', async (t) => {
  const { run, model, workspace } = await agentBench(t);
  model.window = 20_000;
  // 4500 lines of two characters make 9000; five reads ask for 45,000 in all, against a window of
  // 20,000.
  fs.writeFileSync(path.join(workspace, 'log.txt'), '泵\n'.repeat(4500));
  const read = { tool: 'read', input: { file_path: 'log.txt' } };
  const first = await run([read, read, read, read, read, '看完了']);
  assert.deepEqual([first.code, first.answer], [0, '看完了'], first.stderr);
  assert.ok(first.results.every((result) => result.length > 3000));

  const chat = [first];
  // Three more turns of 6000 characters each push the same session over the window again.
  for (const text of ['一', '二', '三']) chat.push(await run(text.repeat(6000), { session: first.sessionId }));
  assert.deepEqual(
    chat.map(({ code }) => code),
    [0, 0, 0, 0],
  );
  assert.match(JSON.stringify(model.requests.at(-1)!.body.messages[0]), /更早的对话太长，已省略/);
  const asked = model.requests.length;
  // Exactly one more request shows that the shortening was stored with the session. Had it been
  // lost, the long conversation would be refused first and a second request needed.
  await run('四', { session: first.sessionId });
  assert.equal(model.requests.length, asked + 1, 'the shortened conversation was kept');
  // This message alone is larger than the window, so the run fails.
  const tooLong = await run('字'.repeat(30_000), { session: first.sessionId });
  assert.match(tooLong.stderr, /too long/);
});

test('a session stopped amid a tool call can be continued', async (t) => {
  const { run, model, home } = await agentBench(t);
  const first = await run([[{ tool: 'ls' }, { tool: 'ls' }], 'done']);
  const [folder] = fs.readdirSync(path.join(home, 'sessions'));
  const file = path.join(home, 'sessions', folder!, first.sessionId, 'session.v1.jsonl.zstd');
  const { frames } = readSessionBuffer(fs.readFileSync(file));
  // Nine frames: the header, the question, the reply with both calls, a call and a result for each
  // `ls`, the last reply and the end of the turn.
  assert.equal(frames, 9);
  // header, question, calls, first call and result remain; the next frame is torn
  const starts = [
    ...fs
      .readFileSync(file)
      .toString('latin1')
      .matchAll(/\x28\xb5\x2f\xfd/g),
  ].map((match) => match.index);
  // Each frame opens with the four magic bytes of zstd, and latin1 makes one character of each
  // byte, so the matches are byte offsets. `starts[5]` is the sixth frame, the second call;
  // cutting nine bytes into it leaves five whole frames.
  fs.truncateSync(file, starts[5]! + 9);
  const second = await run('继续', { session: first.sessionId });
  assert.equal(second.code, 0, second.stderr);
  // Message 0 is the question, 1 the reply with the two calls, 2 their results. The second call
  // lost its result with the cut, so one marked as an error is put in its place, because the model
  // accepts no call without a result.
  const results = model.requests.at(-1)!.body.messages[2]!.content as { type: string; is_error?: boolean }[];
  assert.deepEqual(
    results.map(({ type, is_error }) => [type, is_error]),
    [
      ['tool_result', false],
      ['tool_result', true],
    ],
  );
});

test('a turn that may only talk has no tools, whatever the model wants and did before', async (t) => {
  const { run, model, workspace } = await agentBench(t);
  const present = "- insert:\n    - id: tool-present\n      name: '@vererivi-ru/der-tool-present'";
  const { sessionId: session } = await run([{ tool: 'ls' }, '看过了']);
  const write = { tool: 'write', input: { file_path: 'a.txt', content: 'a' } };
  const options = { session, patch: present, env: { DAVUDOV_AGENT_TOOLS: 'none' } };
  // The model calls tools it was not offered. Both calls come back as errors, no file appears in
  // the workspace, and the turn still reaches its answer.
  const plan = await run([[write, { tool: 'subagent', input: { prompt: 'x' } }], '计划'], options);
  assert.deepEqual([plan.code, plan.answer], [0, '计划'], plan.stderr);
  assert.ok(plan.results.every((result) => result.startsWith('error: ')));
  assert.deepEqual(fs.readdirSync(workspace), []);
  // Two requests for each run: the first had tools and the second had none, even though it
  // continues a session with a tool call in it.
  assert.deepEqual(
    model.requests.map(({ body }) => body.tools !== undefined),
    [true, true, false, false],
  );
});

test('a turn that goes in circles ends and says so', async (t) => {
  const { run, model } = await agentBench(t);
  const calls = (count: number, tool: ModelStep) => Array.from({ length: count }, () => tool);
  const look = { tool: 'ls', input: {} };
  // 19 equal calls are one short of the limit of 20, and the `grep` between them starts the count
  // anew.
  const other = await run([...calls(19, look), { tool: 'grep', input: { pattern: 'x' } }, ...calls(19, look), '好']);
  assert.deepEqual([other.code, other.answer], [0, '好']);
  for (const tool of [look, { tool: 'subagent', input: { prompt: 'x' } }]) {
    const before = model.requests.length;
    const done = await run([...calls(30, tool), '好']);
    // 30 calls are scripted, but the run gives up at the 20th result.
    assert.deepEqual([done.code, done.results.length], [1, 20]);
    assert.match(done.answer, /没有完成。模型连续 20 次做了同样的操作/);
    // The agent itself asks 20 times; the rest of the 40 leaves room for one request from each
    // sub-agent.
    assert.ok(model.requests.length - before <= 40);
  }
});
