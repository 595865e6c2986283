import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isAlive } from '#common';
import { until } from '#tests/support';
import { agentBench, serverRow } from '../bench.fixture.ts';

test('tool servers offer their tools; a broken one costs its own alone', async (t) => {
  const { run, model } = await agentBench(t);
  const done = await run([[...['pump', 'fail', 'wait'].map((what) => ({ tool: 'look', input: { what } }))], '完成'], {
    patch: serverRow('eyes') + serverRow('gone', {}, 'missing.ts'),
  });
  assert.deepEqual(done.results.slice(0, 2), ['completed: pump k:1', 'error: fail k:1']);
  assert.match(done.results[2]!, /^error: .*timed out/);
  assert.equal(done.answer, '完成');
  const { tools, system } = model.requests[0]!.body;
  assert.ok(tools!.some(({ name }) => name === 'mcp__davudov-eyes__look'));
  assert.match(String(system), /不可用的工具服务：mcp-gone: /);
});

test('a tool may have any name, and one that the model refuses costs itself alone', async (t) => {
  const { run, model } = await agentBench(t);
  const long = `state_of_${'every_'.repeat(12)}pump`;
  const patch =
    serverRow('pumps', { FIXTURE_TOOLS: `pump.state,${long},水泵,pump_state,pump_state` }) +
    serverRow('odd', { FIXTURE_TOOLS: 'odd', FIXTURE_MEMBER: '水泵' });
  const done = await run([['pump.state', long, '水泵'].map((tool) => ({ tool, input: { what: tool } })), '好'], {
    patch,
  });
  assert.deepEqual([done.code, done.answer], [0, '好'], done.stderr);
  assert.deepEqual(
    done.results,
    ['pump.state', long, '水泵'].map((tool) => `completed: ${tool} k:1`),
  );
  assert.deepEqual(
    done.lines.flatMap((line) => (line.type === 'tool_call' ? [line.tool] : [])),
    ['pump.state', long, '水泵'].map((tool) => `mcp__davudov-pumps__${tool}`),
  );
  const offered = model.requests.map(({ body }) => body.tools!.filter(({ name }) => name.startsWith('mcp__')).length);
  assert.deepEqual(offered, [5, 4, 4]);
});

test('a tool server that stays after its input has ended is ended with the turn, also with one that failed', async (t) => {
  const { run } = await agentBench(t);
  const patch = serverRow('eyes', { FIXTURE_STAYS: '1' });
  const look = { tool: 'look', input: { what: 'pid' } };
  for (const last of ['好', { error: 402 }]) {
    const done = await run([look, last], { patch });
    assert.equal(done.code, last === '好' ? 0 : 1);
    const pid = Number(done.results[0]!.replace('completed: ', ''));
    await until('the end of the server', () => !isAlive(pid));
  }
});
