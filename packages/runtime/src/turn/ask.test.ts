/*
 * Runs whole turns through `askStream`, with a small script given to `agent` in place of the real
 * agent program. The script prints JSON lines with `say`, writes errors or hangs, and the tests
 * check the events, the result and sometimes a log file that the script writes. Most go through
 * `start`, which gathers events while the turn is still going. The script is a separate process,
 * so mocked timers move the waits and silence checks of the turn but not the script. Steps that
 * depend on the script therefore wait with `until` for a visible sign first.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { isAlive } from '#common';
import type { TurnEvent } from '#contracts/turns';
import { until } from '#tests/support';
import { runtimeBench } from '../bench.fixture.ts';
import { askStream, askStreamInner } from './ask.ts';
import type { TurnOptions } from './options.ts';
import { stopAnswer, stopJob } from './queue.ts';

/** Starts a turn and gathers its events; `ended` settles with its result. */
function start(options: Partial<TurnOptions> = {}) {
  const events: TurnEvent[] = [];
  const onEvent = (event: TurnEvent) => {
    // Recorded before the test's own listener runs, so an event isn't lost when that listener
    // throws.
    events.push(event);
    options.onEvent?.(event);
  };
  // `onEvent` comes last, or the one in `options` would replace the gathering one.
  return { events, ended: askStream({ message: 'hello', ...options, onEvent }) };
}

/**
 * Keeps the script alive without output; the turn has to end it.
 */
const HANG = 'setInterval(() => {}, 1e6);';
/**
 * Put at the head of a script, it gives `session` the id that the turn passed, or empty text for a
 * new session.
 */
const SESSION =
  "const at = process.argv.indexOf('--session-id');\nconst session = at > 0 ? process.argv[at + 1] : '';\n";

test('a run becomes events and an answer, whatever its exit code and its other lines', async (t) => {
  const { agent } = runtimeBench(t);
  // The text line arrives in two pieces: 26 bytes, which are 23 of ASCII and the three of the
  // first Chinese character, and the rest 20 ms later. Parsed piece by piece it would be lost. The
  // `c9` result has no call before it, and `final` comes after text that already makes up the
  // answer.
  agent(`
    say({ type: 'session', sessionId: 's-1' });
    console.log('plain text'); console.log('{ not json');
    say({ type: 'tool_call', tool: 'mcp__davudov-device-read__device_list', callId: 'c1', input: { type: 'pump' } });
    say({ type: 'tool_result', callId: 'c1', result: { rows: 2 }, status: 'done' });
    say({ type: 'tool_result', callId: 'c9', status: 'error' });
    const text = Buffer.from(JSON.stringify({ type: 'text', text: '水泵' }) + '\\n');
    process.stdout.write(text.subarray(0, 26));
    setTimeout(() => {
      process.stdout.write(text.subarray(26));
      say({ type: 'final', text: 'ignored' });
      say({ type: 'status', phase: 'turn_end' });
      process.exitCode = 1;
    }, 20);`);
  const { events, ended } = start({
    onEvent: () => {
      throw new Error('a listener with a fault');
    },
  });
  // The elapsed time differs from run to run, so it is taken out before the comparison.
  const { elapsedMs: _, ...result } = (await ended) as { elapsedMs?: number };
  assert.deepEqual(result, { ok: true, code: 1, answer: '水泵', sessionId: 's-1', attempts: 1 });
  const nothing = { status: 'error', result: '', resultTruncated: false };
  // The tool loses its server prefix, `done` becomes `completed`, and a result object becomes JSON
  // text. The unmatched result keeps an empty name.
  assert.deepEqual(events, [
    { kind: 'session', sessionId: 's-1' },
    { kind: 'tool', name: 'device_list', callId: 'c1', input: { type: 'pump' } },
    {
      kind: 'tool_result',
      name: 'device_list',
      callId: 'c1',
      status: 'completed',
      result: '{"rows":2}',
      resultTruncated: false,
    },
    { kind: 'tool_result', name: '', callId: 'c9', ...nothing },
    { kind: 'text', text: '水泵' },
    { kind: 'turn_end' },
  ]);
});

test('a turn that cannot start says why', async (t) => {
  // The key is a single blank, which must count as none.
  const { root, agent } = runtimeBench(t, { DEEPSEEK_API_KEY: ' ', DAVUDOV_NODE: undefined });
  const error = async (message = 'x') => {
    const result = await askStream({ message });
    return result.ok ? '' : result.error;
  };
  // Each step below removes the cause before it, so the checks are also pinned in their order:
  // key, program, start of the process.
  assert.equal(await error(), 'no_api_key');
  process.env.DEEPSEEK_API_KEY = 'key';
  process.env.DAVUDOV_DSH_BIN = path.join(root, 'none.js');
  assert.equal(await error(), `dsh_not_found: ${path.join(root, 'none.js')}`);
  agent('');
  if (process.platform !== 'win32') {
    // 100,000 characters of three bytes each make 300,000 bytes, more than Linux accepts for a
    // single argument.
    const tooLong = await askStream({ message: '长'.repeat(100_000) }); // Wine takes a message of any length
    assert.match(tooLong.ok ? '' : `${tooLong.error} ${tooLong.detail}`, /^spawn_error: .*E2BIG 这条消息太长/);
  }
  process.env.DAVUDOV_NODE = path.join(root, 'none');
  assert.match(await error(), /^spawn_error: .*ENOENT/);
});

test('a run has ended with its own process, and what it left running ends with it', async (t) => {
  const { agent } = runtimeBench(t);
  // The child inherits standard output and holds it open after its parent has exited. A turn that
  // waited for the stream to close would hang for the child's 1000 seconds.
  agent(`
    const { spawn } = await import('node:child_process');
    const left = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 1e6)'], { stdio: ['ignore', 'inherit', 'ignore'] });
    say({ type: 'text', text: String(left.pid) });
    process.exit();`);
  // The answer is the child's process id, which the next line watches.
  const { answer } = await askStream({ message: 'x' });
  await until('the end of what it left', () => !isAlive(Number(answer)));
});

/** Lets the waits before a retry pass at once. */
function skipWaits(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  return (event: TurnEvent) => {
    // `setImmediate` isn't mocked. It delays the tick until the code that reported the retry has
    // gone on to set its timer; an earlier tick would pass without effect.
    if (event.kind === 'retry') setImmediate(() => t.mock.timers.tick(event.waitMs));
  };
}

test('a failure that may pass is tried again, at growing distance', async (t) => {
  const { agent } = runtimeBench(t);
  agent("console.error('connect ECONNREFUSED'); process.exitCode = 1;");
  const { events, ended } = start({ onEvent: skipWaits(t) });
  const result = await ended;
  assert.equal(!result.ok && result.error, 'network');
  assert.equal(result.attempts, 3);
  // A retry carries the number of the attempt that just failed. Three attempts thus give three
  // errors with two waits between them, 3 and 8 seconds.
  assert.deepEqual(
    events.map((event) => (event.kind === 'retry' ? [event.attempt, event.reason, event.waitMs] : event.kind)),
    ['error', [1, 'network', 3000], 'error', [2, 'network', 8000], 'error'],
  );
});

test('an order on which tools have acted is no new one when it is tried again', async (t) => {
  const { agent, root } = runtimeBench(t);
  // The message is recorded with a NUL after it, since the altered message contains line breaks
  // itself. The tool call is reported before the failure, which is what makes the retry differ.
  agent(`
    fs.appendFileSync(${JSON.stringify(path.join(root, 'asked'))}, process.argv.find((arg) => arg.includes('stop the pump')) + '\\0');
    say({ type: 'session', sessionId: 's-1' });
    say({ type: 'tool_call', tool: 'device_set_property', callId: 'c1', input: {} });
    console.error('connect ECONNREFUSED'); process.exitCode = 1;`);
  await start({ message: 'stop the pump', onEvent: skipWaits(t) }).ended;
  const [first, second, third] = fs.readFileSync(path.join(root, 'asked'), 'utf8').split('\0');
  assert.equal(first, 'stop the pump');
  // The second attempt puts a notice not to do things again before the original order.
  assert.match(second!, /不要再做一遍.*\n\nstop the pump$/s);
  // The notice is added to the original message each time and doesn't pile up.
  assert.equal(third, second);
});

test('a session that no longer exists is replaced once', async (t) => {
  const { agent } = runtimeBench(t);
  agent(`${SESSION}
    if (session) { console.error('session "' + session + '" does not exist'); process.exit(1); }
    say({ type: 'session', sessionId: 'new-1' }); say({ type: 'text', text: 'hi' });`);
  // The id contains 401 and the error text quotes it, yet the reason has to be the missing
  // session.
  const { events, ended } = start({ sessionId: '7f401c22' });
  const result = await ended;
  assert.deepEqual([result.ok, result.sessionId, result.attempts], [true, 'new-1', 2]);
  // Replacing the session needs no wait, and no error event comes before it.
  assert.deepEqual(events[0], { kind: 'retry', attempt: 1, reason: 'session_missing', waitMs: 0 });

  // Now the fresh session fails too: one replacement, then the error is final.
  agent("console.error('unknown session'); process.exit(1);");
  const second = start({ sessionId: 'gone' });
  const failure = await second.ended;
  assert.equal(!failure.ok && failure.error, 'session_missing');
  assert.deepEqual(
    second.events.map((event) => event.kind),
    ['retry', 'error'],
  );
});

test('silence ends a run, though not while a person or a tool takes its time', async (t) => {
  const { agent, write, addPlugin } = runtimeBench(t);
  // With a single attempt the stall is the final result and no retry follows.
  write('config/runtime.json', { stallSeconds: 30, retries: 1 });
  // The tool may take 660 seconds, so a call that stays open ends after 660 + 30 = 690.
  addPlugin('ask-user', { provides: { tools: ['ask_user'] }, runtime: { mcp: 'mcp/server', timeoutMs: 660_000 } });
  const call = "say({ type: 'tool_call', tool: 'mcp__davudov-ask-user__ask_user', callId: 'c' });";
  let waiting = false;
  // In the third case a person is waited for during 300 seconds; the 30 seconds of silence count
  // from there, which makes 330.
  const cases = [
    { program: '', last: 'text', endsAfter: 30 },
    { program: call, last: 'tool', endsAfter: 690 },
    { program: '', last: 'text', waitsFor: 300, endsAfter: 330 },
  ];
  for (const { program, last, waitsFor = 0, endsAfter } of cases) {
    agent(`say({ type: 'text', text: 'half' }); ${program} ${HANG}`);
    t.mock.timers.enable({ apis: ['setInterval', 'Date'] });
    const { events, ended } = start({ isWaiting: () => waiting });
    // The clock must not move before the script has spoken, or its starting time would count as
    // silence.
    await until('the run has said what it will', () => events.some((event) => event.kind === last));
    let seconds = 0;
    while (!events.some((event) => event.kind === 'error')) {
      waiting = seconds < waitsFor;
      t.mock.timers.tick(5000);
      seconds += 5;
      // Gives the turn a chance to handle the tick and report its error before the loop looks
      // again.
      await new Promise(setImmediate);
      // One step of 5 seconds is allowed beyond the expected end; it also keeps a run that never
      // stalls from looping forever.
      assert.ok(seconds <= endsAfter + 5, `still running after ${seconds} s`);
    }
    t.mock.timers.reset();
    assert.ok(seconds >= endsAfter, `ended after ${seconds} s instead of ${endsAfter}`);
    const result = await ended;
    // The text received before the stall is kept as the answer. The message names the configured
    // 30 seconds, however long the tool or the person took.
    assert.deepEqual([!result.ok && result.error, result.answer], ['stalled: 连续 30 秒无输出', 'half']);
  }
});

test('neither a sleep of the machine nor a clock put right is silence', async (t) => {
  const { agent, write, addPlugin } = runtimeBench(t);
  write('config/runtime.json', { stallSeconds: 30, retries: 1 });
  addPlugin('apps', { provides: { tools: ['app_deploy'] }, runtime: { mcp: 'mcp/server', timeoutMs: 60_000 } });
  const call = "say({ type: 'tool_call', tool: 'mcp__davudov-apps__app_deploy', callId: 'c' });";
  const [hours, days] = [3_600_000, 86_400_000];
  let clock = Date.now();
  // The clock is replaced by hand and not by the mocked timers, because here it has to move apart
  // from the interval.
  t.mock.method(Date, 'now', () => clock);
  for (const [program, jumpMs, endsAfter] of [
    ['', 8 * hours, 30],
    ['', -2 * days, 30],
    [call, 8 * hours, 90],
    [call, -2 * days, 90],
  ] as const) {
    agent(`say({ type: 'text', text: 'half' }); ${program} ${HANG}`);
    t.mock.timers.enable({ apis: ['setInterval'] });
    const { events, ended } = start();
    await until('the run has said what it will', () => events.length === (program ? 2 : 1));
    // One look of the turn at its run: the interval always advances by 5 seconds, the clock by
    // whatever is passed in. A large difference between them is what a sleep or a corrected clock
    // looks like.
    const look = async (passedMs: number) => {
      clock += passedMs;
      t.mock.timers.tick(5000);
      await new Promise(setImmediate);
    };
    await look(5000);
    await look(jumpMs);
    let seconds = 0;
    // Counting begins after the jump, so 30 seconds, or 60 + 30 with a tool open, must still pass
    // in full. The limit of 200 stops the loop if no error comes.
    for (; !events.some((event) => event.kind === 'error') && seconds < 200; seconds += 5) await look(5000);
    t.mock.timers.reset();
    assert.equal(seconds, endsAfter, `${jumpMs / hours} h later ${program}`);
    await ended;
  }
});

test('turns of one session run one after another, also when the session is new', async (t) => {
  const { agent, root } = runtimeBench(t);
  const [log, released] = ['log', 'released'].map((name) => path.join(root, name)) as [string, string];
  // Each run notes its start, then holds until the `released` file exists, so the test decides how
  // long the first one lasts.
  agent(`${SESSION}
    const note = (word) => fs.appendFileSync(${JSON.stringify(log)}, word + ' ' + process.argv.at(-1) + '\\n');
    note('start');
    say({ type: 'session', sessionId: session || 'new-1' });
    const end = () => {
      if (!fs.existsSync(${JSON.stringify(released)})) return setTimeout(end, 5);
      note('end');
      say({ type: 'text', text: 'ok' });
    };
    end();`);
  const first = start({ message: '1' });
  // The first turn has no id to queue by until its script reports `new-1`. The others are sent
  // after that and must still line up behind it.
  await until('the session is named', () => first.events.length);
  const queued: string[] = [];
  const ask = (message: string, sessionId: string) => {
    return start({ message, sessionId, onQueued: () => queued.push(message) });
  };
  const others = ['2', '3'].map((message) => ask(message, 'new-1'));
  const elsewhere = ask('x', 'other');
  // Checked without waiting: `onQueued` has been called by the time `start` returns, and not for
  // the other session.
  assert.deepEqual(queued, ['2', '3']);
  // The release file isn't there yet, so `x` begins while the first turn still runs.
  await until('the other session’s turn beside it', () => fs.readFileSync(log, 'utf8').includes('start x'));
  fs.writeFileSync(released, '');
  await Promise.all([first, ...others, elsewhere].map(({ ended }) => ended));
  const lines = fs.readFileSync(log, 'utf8').split('\n');
  assert.deepEqual(
    lines.filter((line) => /\d$/.test(line)),
    ['start 1', 'end 1', 'start 2', 'end 2', 'start 3', 'end 3'],
  );
  assert.ok(lines.indexOf('start x') < lines.indexOf('end 3'));
});

test('a stop ends exactly the turn that it names, before and after its session has an id', async (t) => {
  const { agent, root } = runtimeBench(t);
  // Message `a` never reports a session, which leaves its job id as the way to name it.
  agent(`${SESSION}
    fs.appendFileSync(${JSON.stringify(path.join(root, 'log'))}, process.argv.at(-1));
    if (process.argv.at(-1) !== 'a') say({ type: 'session', sessionId: session || 'new-1' });
    ${HANG}`);
  const started = (message: string) =>
    until(
      `${message} runs`,
      () => fs.existsSync(path.join(root, 'log')) && fs.readFileSync(path.join(root, 'log'), 'utf8').includes(message),
    );
  const unnamed = start({ message: 'a', jobId: 'job-a' });
  const queued = start({ message: 'q', jobId: 'job-q' });
  const other = start({ message: 'b', jobId: 'job-b', sessionId: 's-b' });
  await started('a');
  await started('b');

  // False because no run was going: the turn was still queued. It is cancelled all the same, as
  // its result shows.
  assert.equal(stopJob('job-q'), false);
  assert.deepEqual(await queued.ended.then((result) => !result.ok && result.error), 'cancelled');
  assert.equal(stopJob('job-none'), false);
  assert.equal(stopJob('job-a'), true);
  // A stopped run isn't tried again.
  assert.deepEqual(await unnamed.ended.then((result) => [result.ok, result.attempts]), [false, 1]);

  const named = start({ message: 'c' });
  await until('the session is named', () => named.events.length);
  // The count is 1: the turn of `s-b` goes on, and the next call, which names no session, ends it.
  assert.equal(stopAnswer('new-1'), 1);
  await named.ended;
  assert.equal(stopAnswer(), 1);
  await other.ended;
  assert.equal(stopAnswer(), 0);
  // The cancelled turn's script never started.
  assert.equal(fs.readFileSync(path.join(root, 'log'), 'utf8').includes('q'), false);
});

test('a stop while a turn waits before its next attempt ends the turn', async (t) => {
  const { agent } = runtimeBench(t);
  agent("console.error('429'); process.exitCode = 1;");
  const { events, ended } = start({
    jobId: 'job',
    // Delayed so that the stop falls into the wait and not into the listener's own call.
    onEvent: (event) => event.kind === 'retry' && setImmediate(() => stopJob('job')),
  });
  const result = await ended;
  // The result keeps the error of the attempt that failed instead of reporting a cancellation.
  assert.deepEqual([!result.ok && result.error, result.attempts], ['rate_limited', 1]);
  // The error and the retry; the stop adds no event.
  assert.equal(events.length, 2);
});

test('a turn outside the queue runs beside others of its session, and a stop reaches it too', async (t) => {
  const { agent } = runtimeBench(t);
  agent(`say({ type: 'text', text: 'half' }); ${HANG}`);
  const queued = start({ sessionId: 's-1' });
  const events: TurnEvent[] = [];
  // Called directly, `askStreamInner` doesn't wait for the turn that already holds this session.
  const beside = askStreamInner({ message: 'x', sessionId: 's-1', onEvent: (event) => events.push(event) });
  await until('both have begun', () => events.length && queued.events.length);
  // Both runs share the session id, so one stop counts two.
  assert.equal(stopAnswer('s-1'), 2);
  assert.deepEqual([(await beside).answer, (await queued.ended).answer], ['half', 'half']);
  assert.equal(stopAnswer(), 0);
});
