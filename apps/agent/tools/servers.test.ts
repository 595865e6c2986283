/*
 * Runs whole turns of the agent against a scripted model and real tool server processes, and
 * checks what each side got to see. Every test lists the model's answers in order, where an inner
 * array means several calls in one answer, and adds servers through `patch`. Results are read from
 * the run, and the tools on offer from the requests that reached the model.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot, isAlive } from '#common';
import { until } from '#tests/support';
import { agentBench, serverRow } from '../bench.fixture.ts';

test('tool servers offer their tools; a broken one costs its own alone', async (t) => {
  const { run, model } = await agentBench(t);
  const done = await run([[...['pump', 'fail', 'wait'].map((what) => ({ tool: 'look', input: { what } }))], '完成'], {
    patch: serverRow('eyes', {}, { callLimitMs: 15_000 }) + serverRow('gone', {}, { file: 'missing.ts' }),
  });
  assert.deepEqual(done.results.slice(0, 2), ['completed: pump k:1', 'error: fail k:1']);
  // The fixture never answers "wait", so this call ends only by the limit of 15 seconds set above.
  assert.match(done.results[2]!, /^error: .*timed out/);
  assert.equal(done.answer, '完成');
  // The first request already names the server that didn't start, so the model knows before it
  // calls anything.
  const { tools, system } = model.requests[0]!.body;
  assert.ok(tools!.some(({ name }) => name === 'mcp__davudov-eyes__look'));
  assert.match(String(system), /不可用的工具服务：mcp-gone: .*Cannot find module .*missing\.ts/);
});

// The call for "open" makes the fixture add two tools and send a notice that its list has changed.
// The tool "strange" has null where a description and a list of required members belong, and must
// still be offered and callable.
test('the tools of a server come whole, however it describes them, and with those that a call opens', async (t) => {
  const { run, model } = await agentBench(t);
  const call = (tool: string, what: string) => ({ tool, input: { what } });
  const done = await run([call('strange', 'open'), call('valves', 'all'), '好'], {
    patch: serverRow('eyes', { FIXTURE_TOOLS: 'look,strange', FIXTURE_OPENED: 'valves,fans' }),
  });
  assert.deepEqual(done.results, ['completed: open k:1', 'completed: all k:1']);
  const offered = model.requests.map(({ body }) =>
    body.tools!.flatMap(({ name }) => (name.startsWith('mcp__') ? name.replace('mcp__davudov-eyes__', '') : [])),
  );
  const all = ['look', 'strange', 'valves', 'fans'];
  // One entry for each request: two tools at first, then all four from the request after "open".
  // The second listing repeats the first two, which must not show up twice.
  assert.deepEqual(offered, [all.slice(0, 2), all, all]);
});

const programs = path.join(codeRoot, 'node_modules/@modelcontextprotocol');
const forDevelopers = { skip: !fs.existsSync(path.join(programs, 'server-everything')) && 'only developers have them' };

test('what the protocol’s own servers answer arrives, pictures as files', forDevelopers, async (t) => {
  const { run, workspace } = await agentBench(t);
  // Random bytes can't be mistaken for another file, and 4 MiB make the answer long enough to
  // arrive in many pieces.
  const photo = randomBytes(4 << 20);
  fs.writeFileSync(path.join(workspace, 'photo.png'), photo);
  const files = path.join(workspace, 'files.mjs');
  // The filesystem server takes the folders it may use from its arguments, so this wrapper adds
  // the workspace to them before the import starts it.
  fs.writeFileSync(
    files,
    `process.argv.push(${JSON.stringify(workspace)});
    await import(${JSON.stringify(`${programs}/server-filesystem/dist/index.js`)});`,
  );
  const cases: [tool: string, input: object, expected: RegExp][] = [
    ['get-tiny-image', {}, /\n\[文件已存到工作区：tool-files\/[0-9a-f]{12}\.png\]\n/],
    ['get-resource-reference', {}, /\[demo:\/\/resource\/\S+\]\nResource 1: /],
    ['get-resource-reference', { resourceType: 'Blob' }, /工作区：tool-files\/[0-9a-f]{12}\.txt\]/],
    ['get-resource-links', { count: 1 }, /\n链接： Blob Resource 1 demo:\/\/\S+ Resource 1: /],
    ['get-structured-content', { location: 'Chicago' }, /"conditions":"Light rain/],
    ['get-env', {}, /^completed: (?!.*DEEPSEEK_API_KEY)/s],
    ['read_media_file', { path: 'photo.png' }, /^completed: \[文件已存到工作区：tool-files\/[0-9a-f]{12}\.png\]$/],
    ['list_directory', { path: '.' }, /\[FILE\] photo\.png/],
  ];
  const done = await run([cases.map(([tool, input]) => ({ tool, input })), '好'], {
    patch:
      serverRow('everything', {}, { file: `${programs}/server-everything/dist/index.js` }) +
      serverRow('files', {}, { file: files }),
  });
  // Results stand in the order of the calls, so the index pairs each with its case.
  for (const [at, [tool, , expected]] of cases.entries()) assert.match(done.results[at]!, expected, tool);
  const kept = fs
    .readdirSync(path.join(workspace, 'tool-files'))
    .map((name) => path.join(workspace, 'tool-files', name));
  // The files are stored under new names, so the photo is looked for by its content; equal bytes
  // show that nothing was lost on the way.
  assert.ok(kept.some((file) => fs.readFileSync(file).equals(photo)));
});

test('a tool may have any name, and one that the model refuses costs itself alone', async (t) => {
  const { run, model } = await agentBench(t);
  // 9 + 12 × 6 + 4 = 85 characters, more than the 64 that a name for the model may have.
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
  // The run reports the names as the server gave them, not the forms that the model was shown.
  assert.deepEqual(
    done.lines.flatMap((line) => (line.type === 'tool_call' ? [line.tool] : [])),
    ['pump.state', long, '水泵'].map((tool) => `mcp__davudov-pumps__${tool}`),
  );
  const offered = model.requests.map(({ body }) => body.tools!.filter(({ name }) => name.startsWith('mcp__')).length);
  // The server "pumps" lists five tools, two of them named alike, so four remain, and "odd" adds
  // the fifth. Two answers take three requests, since the first is refused for the member name of
  // "odd" and repeated without that tool.
  assert.deepEqual(offered, [5, 4, 4]);
});

test('a tool server that stays after its input has ended is ended with the turn, also with one that failed', async (t) => {
  const { run } = await agentBench(t);
  const patch = serverRow('eyes', { FIXTURE_STAYS: '1' });
  const look = { tool: 'look', input: { what: 'pid' } };
  // The second run gets an error from the model after the tool call, so the cleanup is also tried
  // on a turn that exits with 1.
  for (const last of ['好', { error: 402 }]) {
    const done = await run([look, last], { patch });
    assert.equal(done.code, last === '好' ? 0 : 1);
    const pid = Number(done.results[0]!.replace('completed: ', ''));
    // With `FIXTURE_STAYS` the server ignores SIGTERM and outlives its input, so it may take a
    // moment to disappear after the run.
    await until('the end of the server', () => !isAlive(pid));
  }
});
