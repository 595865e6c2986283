/*
 * Runs the relay as a service in front of simulated robots and hooks, and checks what each of them
 * receives, what the sender is told and when a repeated notice goes out again. `startRelay` passes
 * token and targets through the environment; a test then posts notices to `HOOK` and reads the
 * requests that were recorded. The simulated hooks can refuse, redirect or keep a request waiting,
 * which is how retries and overlapping deliveries come about. The last test calls `loadConfig`
 * directly, without a service.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { startRobot } from '#tests/doubles/robot';
import { startUpstream, type UpstreamReply } from '#tests/doubles/upstream';
import { startService } from '#tests/service';
import { freePort, setEnv, tempDir, until } from '#tests/support';
import { loadConfig, type RelayTarget } from './config.ts';

/**
 * The slash, the space and the Chinese characters make sure that the relay decodes the token from
 * its path segment: unescaped, the slash would split it in two.
 */
const TOKEN = 'in/bound 令牌';
const HOOK = `/hook/${encodeURIComponent(TOKEN)}`;
const NOTICE = {
  kind: 'alert',
  alertId: 'al_12345678',
  rule: 'vm_unhealthy',
  severity: 'high',
  message: '环境健康检查失败',
  at: '2027-01-01T00:00:00.000Z',
  detail: { vmId: 'vm_1', port: 21001 },
  environmentId: 'dev',
};

/**
 * `env` is spread last, so a test can replace the token or the targets too.
 */
const startRelay = (t: TestContext, targets: RelayTarget[], env = {}) =>
  startService(t, 'webhook-relay', { RELAY_TOKEN: TOKEN, RELAY_TARGETS: JSON.stringify(targets), ...env });

test('each kind of robot gets the notice in its own form, once', async (t) => {
  const robot = await startRobot(t);
  const hooks = await startUpstream(t, {
    'POST /wecom': { body: { errcode: 0 } },
    'POST /feishu': { body: { code: 0 } },
    'POST /hook': { body: 'thanks' },
  });
  // The mixed case of `DingTalk` must still find its form. The last target has neither id nor type
  // and therefore gets the notice itself.
  const relay = await startRelay(t, [
    { id: 'ops', type: 'DingTalk', url: robot.url, secret: robot.secret },
    { type: 'wecom', url: `${hooks.url}/wecom` },
    { type: 'feishu', url: `${hooks.url}/feishu` },
    { url: `${hooks.url}/hook` },
  ]);
  const reply = await relay.send('POST', HOOK, NOTICE);
  const done = { ok: true, status: 200, error: null };
  // Where a target has no id, `deliver` reports its type in that place, as for `wecom`. The last
  // one has no type either, so its id is undefined and drops out of the JSON, while its type is
  // reported as `generic`.
  assert.deepEqual(reply.body, {
    ok: true,
    delivered: 4,
    total: 4,
    results: [
      { id: 'ops', type: 'DingTalk', ...done },
      { id: 'wecom', type: 'wecom', ...done },
      { id: 'feishu', type: 'feishu', ...done },
      { type: 'generic', ...done },
    ],
  });
  const text = [
    '### 🔴 环境管理告警：vm_unhealthy',
    '- 级别：high',
    '- 内容：环境健康检查失败',
    '- 环境：dev',
    '- 时间：2027-01-01T00:00:00.000Z',
    '- 详情：`{"vmId":"vm_1","port":21001}`',
  ].join('\n');
  // A single message also shows that a success isn't followed by the second try.
  assert.deepEqual(robot.messages, [text]);
  const bodies = Object.fromEntries(hooks.requests.map(({ path, body }) => [path, body]));
  assert.deepEqual(bodies, {
    '/wecom': { msgtype: 'markdown', markdown: { content: text } },
    '/feishu': { msg_type: 'text', content: { text } },
    '/hook': NOTICE,
  });

  // A notice with nearly everything missing: message and time stay empty, the environment becomes
  // a dash, and the line for details is left out.
  assert.equal((await relay.send('POST', HOOK, { kind: 'resolved', rule: 'x', severity: 'high' })).status, 200);
  assert.equal(robot.messages[1], '### ✅ 环境管理恢复：x\n- 级别：high\n- 内容：\n- 环境：—\n- 时间：');
  const { body } = await relay.get('/health');
  // The health page lists id and type as configured and nothing else, so neither address nor
  // secret shows; the last target is an empty object.
  assert.deepEqual(body.targets, [{ id: 'ops', type: 'DingTalk' }, { type: 'wecom' }, { type: 'feishu' }, {}]);
  await relay.line(/^\[relay\] alert vm_unhealthy → 4\/4 成功$/);
});

test('a robot that fails is tried twice and spoils nothing for the others', async (t) => {
  const robot = await startRobot(t);
  const hooks = await startUpstream(t, {
    'POST /moved': { status: 302, headers: { location: '/page' } },
    'GET /page': { body: 'a page' },
  });
  // In order: a wrong secret, a redirect, a port where nobody listens, and a target that works.
  // The last shares its robot with the first, so only the signature tells them apart.
  const relay = await startRelay(t, [
    { type: 'dingtalk', url: robot.url, secret: 'another' },
    { id: 'moved', url: `${hooks.url}/moved` },
    { id: 'nowhere', url: `http://127.0.0.1:${await freePort()}/` },
    { type: 'dingtalk', url: robot.url, secret: robot.secret },
  ]);
  const { status, body } = await relay.send('POST', HOOK, NOTICE);
  // One delivery out of four isn't enough: the sender gets a 502 as long as any target has failed.
  assert.deepEqual([status, body.ok, body.delivered, body.total], [502, false, 1, 4]);
  const [unsigned, moved, nowhere] = body.results;
  assert.equal(unsigned.error, 'errcode=310000 body={"errcode":310000,"errmsg":"sign not match"}');
  // The redirect itself is the answer: status 302, no code in a JSON body, hence the dash, and an
  // empty text.
  assert.deepEqual([moved.status, moved.error], [302, 'errcode=— body=']);
  assert.deepEqual([nowhere.status, /ECONNREFUSED/.test(nowhere.error)], [0, true]);
  // Both are tries at `/moved`. Had the redirect been followed, visits to `/page` would be counted
  // here too.
  assert.equal(hooks.requests.length, 2);
  assert.equal(robot.messages.length, 1);
  await relay.line(/^\[relay\] dingtalk 未送达：errcode=310000 .*sign not match/);
});

test('a notice that some robots refused reaches them later, and nobody hears it twice', async (t) => {
  const hooks = await startUpstream(t, {
    'POST /ops': { body: { errcode: 0 } },
    'POST /full': { body: { errcode: 45009, errmsg: 'too many messages' } },
  });
  // Both targets have the same type and no id, so the relay has to keep them apart by something
  // else to know which of them still lacks the notice.
  const relay = await startRelay(t, [
    { type: 'wecom', url: `${hooks.url}/ops` },
    { type: 'wecom', url: `${hooks.url}/full` },
  ]);
  const heard = () => hooks.requests.filter(({ path }) => path === '/ops').length;
  const send = async (notice: object) => (await relay.send('POST', HOOK, notice)).status;
  // The elements are evaluated from left to right, so `heard` counts after both sends. The second
  // send goes to `/full` alone, since `/ops` already has the notice.
  assert.deepEqual([await send(NOTICE), await send(NOTICE), heard()], [502, 502, 1]);
  // With another `kind` it is another notice, which `/ops` hasn't heard yet: its count goes from 1
  // to 2.
  assert.deepEqual([await send({ ...NOTICE, kind: 'resolved' }), heard()], [502, 2]);
  hooks.replies['POST /full'] = { body: { errcode: 0 } };
  // Only `/full` was still owed the alert. It accepts now, so the reply is 200 and the count for
  // `/ops` stays at 2.
  assert.deepEqual([await send(NOTICE), heard()], [200, 2]);
  assert.deepEqual(
    [await send(NOTICE), heard()],
    [200, 3],
    'all have it: an operator who sends it again means everybody',
  );
});

test('a text is no longer than the chat platforms take', async (t) => {
  // The robot measures in bytes and refuses anything above 4096, which the relay would report as a
  // failure instead of a 200.
  const robot = await startUpstream(t, {
    'POST /': ({ body }) => ({ body: { errcode: Buffer.byteLength(body.markdown.content) > 4096 ? 40058 : 0 } }),
  });
  const relay = await startRelay(t, [{ type: 'wecom', url: `${robot.url}/` }]);
  // The text has 70 bytes before the message, which leaves 4026: exactly 1342 characters of three
  // bytes. The `x` in the second message shifts them by one, so the cut falls two bytes into a
  // character, and that one must go entirely. The third does the same sum with four-byte
  // characters: after `xx` there is room for 1006.
  for (const message of ['泵'.repeat(3000), `x${'泵'.repeat(3000)}`, `xx${'🔴'.repeat(3000)}`]) {
    assert.equal((await relay.send('POST', HOOK, { ...NOTICE, message })).status, 200);
    // U+FFFD is what a decoder writes in place of a broken character.
    assert.doesNotMatch(robot.requests.at(-1)!.text, /\uFFFD/);
  }
});

test('a notice that is sent again while it is being delivered joins it; later ones and others do not', async (t) => {
  // Holds one resolver for each request that has arrived. The hook answers only when the test
  // calls it, so a delivery stays under way for as long as the test needs.
  const waiting: ((reply: UpstreamReply) => void)[] = [];
  const hook = await startUpstream(t, { 'POST /': () => new Promise((resolve) => waiting.push(resolve)) });
  const relay = await startRelay(t, [{ url: hook.url }]);
  const arrived = (count: number) => until(`${count} deliveries`, () => waiting.length === count);
  // Not awaited: the relay's reply depends on the hook, which hasn't been told to answer yet.
  const first = relay.send('POST', HOOK, NOTICE);
  await arrived(1);
  const again = relay.send('POST', HOOK, NOTICE);
  const others = [{ ...NOTICE, kind: 'resolved' }, { rule: 'a' }, { rule: 'b' }];
  const all = [first, again, ...others.map((notice) => relay.send('POST', HOOK, notice))];
  // Five notices were sent but four deliveries arrive, because `again` shares the one that `first`
  // began. Another kind or another rule makes a delivery of its own.
  await arrived(4);
  for (const answer of waiting) answer({});
  for (const { status } of await Promise.all(all)) assert.equal(status, 200);
  const later = relay.send('POST', HOOK, NOTICE);
  // The first delivery is over by now, so the same notice starts a new one, the fifth, whose
  // resolver has index 4.
  await arrived(5);
  waiting[4]!({});
  assert.equal((await later).status, 200);
});

test('only notices with the right token and a rule are taken', async (t) => {
  const hook = await startUpstream(t, { 'POST /': {} });
  const relay = await startRelay(t, [{ url: hook.url }]);
  // A damaged escape such as `%zz` counts as a wrong token, not as a bad request. The body `null`
  // is valid JSON and gets past the parser, but it has no rule.
  const cases: [method: string, path: string, body: unknown, status: number, reason: string, message: string][] = [
    ['POST', `${HOOK}x`, NOTICE, 401, 'invalid_token', '入站令牌不正确'],
    ['POST', '/hook/', NOTICE, 401, 'invalid_token', '入站令牌不正确'],
    ['POST', '/hook/%zz', NOTICE, 401, 'invalid_token', '入站令牌不正确'],
    ['POST', HOOK, '{"rule"', 400, 'bad_json', '请求体不是合法 JSON'],
    ['POST', HOOK, { rule: '' }, 400, 'bad_alert', '缺少 rule'],
    ['POST', HOOK, 'null', 400, 'bad_alert', '缺少 rule'],
    ['GET', '/hook/x', undefined, 404, 'not_found', '没有这个接口：GET /hook/x'],
  ];
  for (const [method, place, body, status, reason, message] of cases) {
    assert.deepEqual(await relay.send(method, place, body), { status, body: { ok: false, reason, message } }, place);
  }
  // An empty token closes the relay instead of opening it: even an address with nothing after
  // `/hook/` is turned away.
  const closed = await relay.restart({ RELAY_TOKEN: '' });
  assert.equal((await closed.get('/health')).body.tokenRequired, false);
  assert.equal((await closed.send('POST', '/hook/', NOTICE)).status, 401);
  // Covers the whole test: none of the refused requests, before or after the restart, was passed
  // on.
  assert.deepEqual(hook.requests, []);
});

test('settings come from the file unless the environment has them; what is damaged counts as empty', (t) => {
  const folder = tempDir(t);
  const file = path.join(folder, 'services/config/webhook-relay.json');
  fs.mkdirSync(path.dirname(file), { recursive: true });
  // Without `RELAY_CONFIG` the file is looked up below the install folder, so that is pointed at
  // the temporary one.
  setEnv(t, { DAVUDOV_INSTALL_DIR: folder });
  const warned = t.mock.method(console, 'warn', () => {}).mock;
  const stored = JSON.stringify({ token: 'stored', targets: [{ url: 'http://robot.example/' }] });
  // An empty list or token from the environment still wins over the file. A damaged
  // `RELAY_TARGETS` gives one warning and leaves the file's targets in force. A file that doesn't
  // exist is no fault and gives no warning, and neither do targets that aren't a list.
  const cases: [file: string, env: NodeJS.ProcessEnv, targets: number, token: string, warnings: number][] = [
    [stored, {}, 1, 'stored', 0],
    [stored, { RELAY_TARGETS: '[]', RELAY_TOKEN: '' }, 0, '', 0],
    [stored, { RELAY_TARGETS: '[' }, 1, 'stored', 1],
    [stored, { RELAY_CONFIG: path.join(folder, 'none.json') }, 0, '', 0],
    ['{"token"', {}, 0, '', 1],
    ['{"targets":{}}', {}, 0, '', 0],
  ];
  for (const [text, env, targets, token, warnings] of cases) {
    fs.writeFileSync(file, text);
    // The mock counts over all cases, so each one compares with the count before it.
    const before = warned.callCount();
    const config = loadConfig(env);
    assert.deepEqual(
      [config.targets.length, config.token, warned.callCount() - before],
      [targets, token, warnings],
      text,
    );
  }
});
