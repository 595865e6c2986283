/*
 * Checks how a question reaches the gateway, how the wait for its answer ends, and what the agent
 * is told in each case. The gateway is a plain function that replays a script of replies and
 * errors, so no server is needed. Where pauses or the deadline matter, a mocked clock is driven
 * forward until the tool returns, which makes minutes of waiting pass at once and lets the tests
 * check the exact length of the pauses.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { askUser, describeAskResult } from './ask.ts';
import { type Gateway, GatewayError } from './gateway.ts';

/**
 * Three shapes of option: a label alone, a value alone, and both, where the label wins.
 */
const OPTIONS = [{ label: 'A' }, { value: 'b' }, { label: 'C', value: 'c' }];

/** A gateway that takes the question and then answers each look with the next of `looks`, the last one for ever. */
function gatewayWith(...looks: (object | Error)[]) {
  const requests: { path: string; body?: unknown }[] = [];
  const gateway: Gateway = async (path, { body } = {}) => {
    requests.push({ path, body });
    // The request that registers the question ends in `/ask`; a look has the question's id and the
    // wait behind it, so it falls through to the script.
    if (path.endsWith('/ask')) return { question: { id: 'q_1' } };
    // The last entry is not shifted out, so a script of one reply answers any number of looks.
    const next = looks.length > 1 ? looks.shift()! : looks[0]!;
    if (next instanceof Error) throw next;
    return { result: next };
  };
  return { gateway, requests };
}

async function ask(gateway: Gateway, args: Record<string, unknown> = {}) {
  // The slash in the job id shows that it is encoded in the address, as `job%2F1`.
  const { content, isError } = await askUser(gateway, 'job/1', { question: '选哪个？', ...args });
  return { text: content[0].text, isError };
}

test('the answer is told in the words of the options', () => {
  const told = (result: object, options: unknown[] = OPTIONS) =>
    describeAskResult({ status: 'answered', ...result }, options);
  const closing = '。请按这个回答继续，不要重复追问同一个问题。';
  // Choices are numbered from 1, so 1 and 3 mean A and C.
  assert.equal(told({ selected: [1, 3], text: 'x' }), `用户已回答：用户选择了：1) A、3) C；用户补充：x${closing}`);
  // Option 2 has no label and is told by its value. Number 9 points past the list and gets a
  // made-up name in place of an error.
  assert.equal(told({ selected: [2, 9] }), `用户已回答：用户选择了：2) b、9) 选项9${closing}`);
  assert.equal(told({ text: '字'.repeat(800) }), `用户已回答：用户补充：${'字'.repeat(500)}${closing}`);
  assert.equal(told({}), `用户已回答：（空）${closing}`);
  assert.match(told({ status: 'skipped' }), /^用户跳过了这个问题/);
  assert.match(told({ status: 'expired', reason: 'cancelled' }), /^问题已失效（cancelled）。/);
  assert.match(told({ status: 'expired' }), /^问题已失效（超时或任务已结束）。/);
});

test('the question is sent with what it leaves out filled in, and waits between 10 s and 10 minutes', async () => {
  // 5 and -3 are raised to 10 s and 9999 is lowered to 600 s. A missing or unreadable number means
  // the full 600 s.
  for (const [seconds, timeoutMs] of [
    [5, 10_000],
    [9999, 600_000],
    [undefined, 600_000],
    ['x', 600_000],
    [-3, 10_000],
  ]) {
    // `skipped` settles the question at the first look, so exactly two requests are expected.
    const { gateway, requests } = gatewayWith({ status: 'skipped' });
    assert.equal((await ask(gateway, { timeoutSeconds: seconds, options: 'none' })).isError, undefined);
    assert.deepEqual(requests, [
      {
        path: '/chat/jobs/job%2F1/ask',
        body: { header: '', question: '选哪个？', options: [], allowFreeText: true, multiSelect: false, timeoutMs },
      },
      { path: '/chat/jobs/job%2F1/ask/q_1?wait=25', body: undefined },
    ]);
  }
});

test('an answer counts among the options that the gateway kept', async () => {
  const { gateway } = gatewayWith({ status: 'answered', selected: [1] });
  const keeping: Gateway = async (path, options) => {
    const reply = await gateway(path, options);
    // The first option sent has no name and the gateway keeps just B. Number 1 must therefore mean
    // B, which would fail if it were counted in the list that was sent.
    return path.endsWith('/ask') ? { question: { id: 'q_1', options: [{ label: 'B' }] } } : reply;
  };
  assert.match((await ask(keeping, { options: [{ description: '没有名字' }, { label: 'B' }] })).text, /1\) B/);
});

test('a question that cannot be asked is a failure, and nothing is sent without a turn', async () => {
  // Returns a function, so the rejected promise comes into being when the gateway is called and
  // not while the cases are listed.
  const refusing = (error: Error) => () => Promise.reject(error);
  const cases: [Promise<{ text: string; isError?: true }>, RegExp][] = [
    [ask(refusing(new GatewayError('busy', 409))), /^同一个任务上已经有一个问题/],
    [ask(refusing(new GatewayError('没了', 0))), /^无法登记问题：没了。请直接用文字提问。$/],
    [ask(async () => ({})), /^网关没有返回问题 id/],
    [ask(gatewayWith({}).gateway, { question: ' ' }), /^ask_user 缺少 question/],
  ];
  for (const [asked, expected] of cases) {
    const { text, isError } = await asked;
    assert.match(text, expected);
    assert.equal(isError, true);
  }
  const { gateway, requests } = gatewayWith({});
  assert.match((await askUser(gateway, '', { question: '?' })).content[0].text, /缺少 job/);
  assert.deepEqual(requests, []);
});

test('a gateway that falls silent is asked again for a while', async (t) => {
  const fault = new GatewayError('unreachable', 0);
  const waiting = { status: 'waiting' };
  // Each case gives the looks, the expected text and the total pause. Pauses grow by 2 s up to 8
  // s, so six failures cost 2+4+6+8+8 = 28 s, with none after the sixth. In the second case
  // `waiting` resets the count: 2+4, then 2 again, makes 8 s.
  const cases: [(object | Error)[], RegExp, number][] = [
    [[fault], /^连接客户端网关反复失败/, 28_000],
    [[fault, fault, waiting, fault, { status: 'answered', text: '好' }], /用户补充：好/, 8000],
    [[fault, new GatewayError('job_not_found', 404)], /^这个问题已失效（任务可能已经结束或客户端重启）/, 2000],
    [[{ status: 'not_found' }], /^这个问题已失效（任务可能/, 0],
  ];
  for (const [looks, expected, paused] of cases) {
    const clock = mockClock(t);
    assert.match((await clock.run(ask(gatewayWith(...looks).gateway))).text, expected);
    assert.equal(clock.passed(), paused);
  }
});

test('after the wait the agent goes on without an answer', async (t) => {
  const clock = mockClock(t);
  const { gateway } = gatewayWith({ status: 'waiting' });
  const slow: Gateway = async (...args) => {
    // Each look uses up 25 s of the mocked clock, so 24 of them fill the 600 s.
    t.mock.timers.tick(25_000);
    return gateway(...args);
  };
  assert.match((await clock.run(ask(slow))).text, /^用户还没有回答（已等待约 10 分钟）/);
});

/** Lets pauses pass at once and counts them. */
function mockClock(t: TestContext) {
  // One test calls this several times, and timers that are still mocked cannot be enabled again.
  // The fresh clock starts at 0, so `Date.now()` is the time passed.
  t.mock.timers.reset();
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  return {
    passed: () => Date.now(),
    async run<T>(work: Promise<T>): Promise<T> {
      let done = false;
      work.finally(() => {
        done = true;
      });
      while (!done) {
        // `setImmediate` is not mocked. A real turn of the event loop lets finished promises move
        // the work on before the clock is touched.
        await new Promise(setImmediate);
        // Asked again after that turn, because one more tick once the work is done would spoil the
        // count of pauses.
        if (!done) t.mock.timers.tick(1000);
      }
      return work;
    },
  };
}
