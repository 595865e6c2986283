/*
 * Checks how tool events and stored steps turn into timeline steps, and how step texts are masked,
 * rounded and cut. Tables pair an input with its expected value, and times are small numbers on
 * one scale with `nowT` fixed at 1000, so the duration of a running step does not depend on the
 * clock. One test goes through the global object that is there after importing `globals.ts`; the
 * others call the imported functions directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  eventsFromSnapshot,
  sessionUrl,
  stepsFromSnapshot,
  type TimelineEvent,
  timelineFromEvents,
  traceJson,
} from './chat-runview.ts';
import { clip, displayOf, elapsedText, fmtMs } from './step-texts.ts';

const tool = (t: number, callId = '', name = 'read'): TimelineEvent => ({ kind: 'tool', t, name, callId });
const result = (t: number, text: string, callId = '', status = 'completed'): TimelineEvent => ({
  kind: 'tool_result',
  t,
  callId,
  status,
  result: text,
});

test('every result finds its step', () => {
  // Expected steps read as status, milliseconds, result. A running step counts up to `nowT`, so a
  // tool begun at 100 gives 900. A step without a result ends at the next event, here the text at
  // 40. A result at 80 for a tool begun at 100 gives 0, not a negative time.
  const cases: [what: string, events: TimelineEvent[], steps: string[]][] = [
    ['nothing', [], []],
    ['tools side by side', [tool(0, 'a'), tool(100, 'b'), result(300, 'A', 'a')], ['ok 300 A', 'running 900 ']],
    [
      'a result without a name, then its repetition',
      [tool(0, 'a'), result(50, 'first'), result(90, 'again', 'a')],
      ['ok 50 first'],
    ],
    ['a result before its tool', [result(80, 'early', 'a'), tool(100, 'a'), tool(200)], ['ok 0 early', 'running 800 ']],
    ['no result at all', [tool(0), { kind: 'text', t: 40 }], ['ok 40 ']],
    ['a failure', [tool(10, 'a'), result(30, 'no', 'a', 'error'), { kind: 'done', t: 99 }], ['error 20 no']],
  ];
  for (const [what, events, steps] of cases) {
    const timeline = timelineFromEvents(events, { nowT: 1000 });
    assert.deepEqual(
      timeline.map((step) => `${step.status} ${step.ms} ${step.result}`),
      steps,
      what,
    );
  }
});

test('a stored turn shows the steps that were watched', () => {
  const tools = [
    { seq: 1, name: 'ls', t: 100, status: 'completed' as const, result: 'x' },
    { seq: 2, name: 'read', t: 800, status: 'error' as const },
    { seq: 3, name: 'grep', t: 900, status: 'running' as const },
    { name: 'no number', t: 950 },
  ];
  // A stored step has a start but no end, so it lasts until the next one starts: `ls` from 100 to
  // 800 gives 700. The running `grep` lasts until `nowT`, and the entry without `seq` is left out.
  const steps = stepsFromSnapshot(tools, 0, { nowT: 1000 });
  assert.deepEqual(
    steps.map((step) => [step.name, step.status, step.ms]),
    [
      ['ls', 'ok', 700],
      ['read', 'error', 100],
      ['grep', 'running', 100],
    ],
  );
  // The second argument is the last `seq` already seen, so 2 leaves the events of step 3.
  assert.deepEqual(
    eventsFromSnapshot(tools, 2).map((event) => event.seq),
    [3],
  );
});

test('scripts beside the page may hand over anything', async () => {
  await import('../globals.ts');
  const view = (globalThis as never as { DavudovRunView: Record<string, (...values: unknown[]) => unknown> })
    .DavudovRunView;
  // The same odd value also goes in as the options, which must not throw either.
  for (const odd of [null, undefined, 'x', 7, {}, [null, 'x']]) {
    assert.deepEqual(view.timelineFromEvents!(odd, odd), []);
    assert.deepEqual(view.eventsFromSnapshot!(odd), []);
    assert.deepEqual(view.stepsFromSnapshot!(odd, undefined, odd), []);
    assert.deepEqual(JSON.parse(String(view.traceJson!(odd))), { steps: [] });
    for (const name of ['stepLabel', 'stepText', 'fmtMs', 'elapsedText', 'redact', 'displayOf', 'clip', 'stepsHtml'])
      assert.doesNotThrow(() => view[name]!(odd), name);
  }
  assert.equal(view.redact!(null), '');
  assert.equal(view.sessionUrl!(null, null), '');
});

test('secrets and the user folder never show', () => {
  // The lookbehind keeps `task-scheduling` whole, because its `sk-` follows a letter. In a record
  // the backslashes are doubled by JSON, so the folder rule has to match both forms. `{a:1}` looks
  // like JSON but does not parse, and is merely trimmed.
  const cases: [value: unknown, shown: string][] = [
    ['Authorization: bearer abc.def', 'Authorization: ***'],
    ['key qzkey_prod_app-1_0123456789abcdef0123456789abcdef!', 'key ***!'],
    ['sk-abcdefgh12345678 task-scheduling-notes', '*** task-scheduling-notes'],
    ['C:\\Users\\zhang\\a.md', '~\\a.md'],
    [{ path: 'c:\\Users\\zhang\\a.md' }, '{\n  "path": "~\\\\a.md"\n}'],
    ['[1,2]', '[\n  1,\n  2\n]'],
    ['  {a:1} ', '{a:1}'],
    [null, ''],
  ];
  for (const [value, shown] of cases) assert.equal(displayOf(value), shown);
  const trace = JSON.parse(traceJson(timelineFromEvents([tool(0, 'a'), result(5, 'Bearer x', 'a')])));
  assert.deepEqual(trace, { steps: [{ name: 'read', status: 'completed', ms: 5, input: '', result: '***' }] });
});

test('durations and long texts', () => {
  // Rounding comes before the choice of unit: 999.5 becomes 1000 and reads as seconds. 59,999 is
  // still below a minute, yet its tenths round up to `60.0s`.
  const steps: [ms: number, text: string][] = [
    [0, '0ms'],
    [999.5, '1.0s'],
    [1250, '1.3s'],
    [59_999, '60.0s'],
    [60_000, '1m00s'],
    [89_500, '1m30s'],
  ];
  for (const [ms, text] of steps) assert.equal(fmtMs(ms), text);
  assert.deepEqual([0, 59_400, 59_500, 65_000].map(elapsedText), ['0 秒', '59 秒', '1 分 00 秒', '1 分 05 秒']);
  assert.equal(clip('x'.repeat(600)).more, false);
  // `total` counts the original text, without the added ellipsis.
  assert.deepEqual(clip('x'.repeat(601)), { show: `${'x'.repeat(600)}…`, more: true, total: 601 });
});

test('a new chat keeps its place in the address', () => {
  // `new` gives way to `session`, while `embed` and the hash stay.
  const address = 'http://127.0.0.1/chat.html?new=1&embed=1#x';
  assert.equal(sessionUrl(address, 'session-1234abcd'), '/chat.html?embed=1&session=session-1234abcd#x');
  assert.equal(sessionUrl('chat.html', 'session-1234abcd'), '');
});
