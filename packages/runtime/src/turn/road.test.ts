/*
 * Drives whole turns through askStream and the project's agent runtime, while a scripted model
 * decides what the agent does. Each test calls road for its own model, workspace and plugin, then
 * passes the model's steps to ask, which sends them as the message and collects the events of the
 * turn. Assertions compare three views of a turn: its result, its events, and the requests that
 * reached the model. Turns of one session are chained by handing the sessionId of one result to
 * the next ask.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { codeRoot } from '#common';
import type { TurnEvent } from '#contracts/turns';
import { type ModelStep, modelScript, startModel } from '#tests/doubles/model';
import { notOnWindows } from '#tests/support';
import { runtimeBench } from '../bench.fixture.ts';
import { askStream } from './ask.ts';
import type { TurnOptions } from './options.ts';
import { stopJob } from './queue.ts';

/** A tool server with one tool, which tells what it knows of its turn. */
const TOOL_SERVER = `
import readline from 'node:readline';
const { DAVUDOV_APP, DAVUDOV_JOB_ID } = process.env;
const results = {
  initialize: { protocolVersion: '2024-11-05', capabilities: { tools: {} }, serverInfo: { name: 's', version: '1' } },
  'tools/list': { tools: [{ name: 'device_list', inputSchema: { type: 'object' } }] },
  'tools/call': { content: [{ type: 'text', text: 'pump-1 for ' + DAVUDOV_APP + ' in ' + DAVUDOV_JOB_ID }] },
};
for await (const line of readline.createInterface({ input: process.stdin })) {
  const { id, method } = JSON.parse(line);
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: results[method] ?? {} }));
}`;

/** The project's own agent runtime, a model that answers by script, and one installed plugin. */
async function road(t: TestContext) {
  // The model starts first because the bench's environment needs its address.
  const model = await startModel(t);
  const bench = runtimeBench(t, {
    DAVUDOV_DSH_BIN: path.join(codeRoot, 'apps/agent/main.mjs'),
    DEEPSEEK_BASE_URL: model.url,
  });
  bench.addPlugin('device-read', { provides: { tools: ['device_list'] } });
  bench.write('plugins/device-read/mcp/server', TOOL_SERVER);
  const ask = async (script: (ModelStep | ModelStep[])[], options: Partial<TurnOptions> = {}) => {
    const events: TurnEvent[] = [];
    const onEvent = (event: TurnEvent) => {
      events.push(event);
      options.onEvent?.(event);
    };
    // onEvent comes after the spread, so a test's own listener can't replace the recorder; the
    // recorder calls it once the event is stored.
    const result = await askStream({ message: modelScript(...script), ...options, onEvent });
    return { result, events, agents: events.filter((event) => event.kind === 'agent') };
  };
  return { ...bench, model, ask };
}

test('a message becomes tool calls, a file and an answer, and the next turn goes on from there', async (t) => {
  const { ask, model, workspace } = await road(t);
  const write = { tool: 'write', input: { file_path: 'pumps.md', content: '# 水泵' } };
  const { result, events } = await ask([{ tool: 'device_list', input: { type: 'pump' } }, write, '写好了'], {
    appId: 'pumps',
    jobId: 'job-1',
  });
  assert.deepEqual([result.ok, result.answer], [true, '写好了']);
  assert.equal(fs.readFileSync(path.join(workspace, 'pumps.md'), 'utf8'), '# 水泵');
  const [session, called, answered] = events;
  assert.deepEqual(session, { kind: 'session', sessionId: result.sessionId });
  assert.deepEqual(called?.kind === 'tool' && [called.name, called.input], ['device_list', { type: 'pump' }]);
  // The tool server reads app and job from its environment, so this text proves that both options
  // got as far as that process.
  assert.equal(answered?.kind === 'tool_result' && answered.result, 'pump-1 for pumps in job-1');
  assert.deepEqual(
    events.slice(3).map((event) => event.kind),
    ['tool', 'tool_result', 'text', 'turn_end'],
  );
  assert.match(JSON.stringify(model.requests[0]!.body.system), /交付约定/);

  const second = await ask(['记得'], { sessionId: result.sessionId });
  assert.equal(second.result.sessionId, result.sessionId);
  // One pattern over all messages also checks their order: tool result, first answer, new
  // question.
  assert.match(JSON.stringify(model.requests.at(-1)!.body.messages), /pump-1 for pumps.*写好了.*记得/);
});

test('behind a link, files of the workspace go by the name that the user has for it', notOnWindows, async (t) => {
  const { ask, root, workspace } = await road(t);
  const disk = path.join(root, '..', 'disk');
  fs.mkdirSync(disk);
  fs.symlinkSync(disk, workspace);
  const file_path = path.join(workspace, 'levels.csv');
  fs.writeFileSync(file_path, '03-12,1.42');
  const code = `import fs from 'node:fs'; console.log(fs.readFileSync('${file_path}', 'utf8'))`;
  // The inner list puts both calls in one reply: read is given the path, script opens it from
  // code.
  const { events } = await ask([
    [
      { tool: 'read', input: { file_path } },
      { tool: 'script', input: { code } },
    ],
    '好',
  ]);
  const results = events.flatMap((event) => (event.kind === 'tool_result' ? [event.result.trim()] : []));
  assert.deepEqual(results, ['03-12,1.42', '03-12,1.42']);
});

test('an answer that is too long is shortened by the model that gave it', async (t) => {
  const { ask, model } = await road(t);
  // The second step answers the request to shorten, not a new message of the user.
  const { result, events } = await ask(['字'.repeat(400), '短']);
  assert.deepEqual([result.answer, result.ok && result.modeGuard], ['短', 'compressed']);
  assert.equal(events.at(-1)?.kind, 'text_replace');
  assert.match(JSON.stringify(model.requests[1]!.body.messages.at(-1)), /system-reminder: 长度压缩/);
  // Undefined means that the request had no tools field; an empty list would give false.
  const offered = model.requests.map(({ body }) => body.tools?.some(({ name }) => name.endsWith('device_list')));
  assert.deepEqual(offered, [true, undefined], 'it is told to talk alone');
});

test('sub-agents are reported when they start and when they end', async (t) => {
  const { ask } = await road(t);
  const write = { tool: 'write', input: { file_path: 'sub/b.txt', content: 'b' } };
  // The prompt is a script of its own, from which the sub-agent's model takes its steps.
  const dispatch = { tool: 'subagent', input: { description: '查水泵', prompt: modelScript(write, '水泵正常') } };
  const { agents, result } = await ask([dispatch, '已派发', '回来了']);
  const [started, ended] = agents;
  assert.equal(agents.length, 2);
  assert.deepEqual([started!.status, started!.name, started!.parentId], ['running', '查水泵', result.sessionId]);
  assert.deepEqual([ended!.status, ended!.resultSummary, ended!.files], ['done', '水泵正常', ['sub/b.txt']]);
  // Both events carry the same id and time, so the end can be matched to its start.
  assert.deepEqual([ended!.agentId, ended!.t], [started!.agentId, started!.t]);
});

test("a turn never gets into the client's own folders, and a plan changes nothing", async (t) => {
  const { ask, root, workspace, write } = await road(t);
  // The workspace becomes the folder above root, so the refusal below can't come from root lying
  // outside it.
  process.env.DAVUDOV_WORKSPACE = path.dirname(root);
  const ledger = write('var/approvals/ledger.jsonl', 'pending');
  const edit = { tool: 'edit', input: { file_path: ledger, old_string: 'pending', new_string: 'approved' } };
  const { events } = await ask([edit, '好']);
  // Relies on status standing right before result in the event, as readOutput builds it; the class
  // without quotes keeps the match inside that one string.
  assert.match(JSON.stringify(events), /"status":"error","result":"[^"]*客户端自己的文件/);
  assert.equal(fs.readFileSync(ledger, 'utf8'), 'pending');

  const file = path.join(workspace, 'plan.md');
  // The model's script asks for the write all the same, so the missing file shows that the plan
  // held it back.
  const plan = await ask([{ tool: 'write', input: { file_path: file, content: 'x' } }, '计划'], { plan: true });
  assert.deepEqual([plan.result.answer, fs.existsSync(file)], ['计划', false]);
});

test('the model knows what the user had read when he stopped it', async (t) => {
  const { ask, model } = await road(t);
  // Stops from inside the event, when the text has arrived but the hanging reply is still open.
  const onEvent = (event: TurnEvent) => event.kind === 'text' && stopJob('job-1');
  const stopped = await ask([['水位正常', { hang: true }]], { jobId: 'job-1', onEvent });
  const next = await ask(['好'], { sessionId: stopped.result.sessionId });
  assert.equal(next.result.ok, true);
  // The last request belongs to the second turn; place 1 must hold the reply that was cut off.
  const told = model.requests.at(-1)!.body.messages.map(({ role, content }) => [role, JSON.stringify(content)]);
  assert.deepEqual([told[1]![0], told[1]![1]!.includes('水位正常')], ['assistant', true]);
});

test('stopping a turn stops its sub-agents', async (t) => {
  const { ask } = await road(t);
  // Sub-agent and main agent both hang, so neither ends by itself.
  const dispatch = { tool: 'subagent', input: { prompt: modelScript([{ hang: true }]) } };
  const onEvent = (event: TurnEvent) => event.kind === 'agent' && event.status === 'running' && stopJob('job-1');
  const { agents, result } = await ask([dispatch, [{ hang: true }]], { jobId: 'job-1', onEvent });
  assert.equal(result.ok, false);
  // runAgent settles open agents as cancelled when the stop signal is set; a repeated event would
  // fail this too.
  assert.deepEqual(
    agents.map(({ status }) => status),
    ['running', 'cancelled'],
  );
});
