/*
 * Drives the invoker from configuration to result: the reading of replies, the mapping of
 * arguments, the move from one endpoint to the next, calls that fail before sending, and the
 * breaker. Some tests talk to a local platform that records what it heard; others call `interpret`
 * directly or pass in a client or a clock. Most expectations go by error codes and attempt
 * records, since those tell which path a call took.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { freePort } from '#tests/support';
import { ConnectorError } from './errors.ts';
import { createInvoker, type HttpClient } from './invoke.ts';
import { platform, routesFile, success, TOKEN } from './northbound.fixture.ts';
import { buildConfig } from './registry.ts';
import type { EnvelopeSpec, RoutesFile } from './types.ts';

/**
 * Without `fetchImpl` the property is undefined, so the invoker's default client sends real
 * requests.
 */
const invokerOf = (file: RoutesFile, fetchImpl?: HttpClient) => createInvoker(buildConfig(file), { fetchImpl });

test('what a reply means', () => {
  const file = routesFile(['http://h'], 'read', { failoverOnErrorCodes: ['engine_not_primary'] });
  const route = { method: 'GET', path: '/x' } as const;
  // The preview folds the white space into one blank, which makes `<html> ` 7 characters long. 113
  // more fill the limit of 120, and the ellipsis comes on top.
  const page = `<html>\n\n ${'错'.repeat(130)}`;
  const cases: [status: number, text: string, meaning: unknown, envelope?: Partial<EnvelopeSpec>][] = [
    [200, '{"code":0,"message":"success","data":{"a":1}}', { a: 1 }],
    [200, '{"code":0}', undefined],
    [200, '{"data":[1]}', [1]],
    [200, '[1,2]', [1, 2]],
    [204, '', ''],
    [200, 'plain words', 'plain words'],
    [200, '{"code":1}', 'upstream_error 上游返回非成功码 code=1：{"code":1}'],
    [200, '{"code":"0"}', 'upstream_error 上游返回非成功码 code=0：{"code":"0"}'],
    [200, '{"code":null}', 'upstream_error 上游返回非成功码 code=null：{"code":null}'],
    [200, '{"code":1,"data":2}', 2, { codeField: '' }],
    [200, '{"code":0,"data":2}', { code: 0, data: 2 }, { dataField: null }],
    [200, '{"errorCode":0,"data":2}', 2, { errorCodeField: '' }],
    [200, '{"code":0,"errorCode":0}', 'business_error 上游业务拒绝：unknown（errorCode=0）'],
    [200, '{"code":0,"errorCode":null,"data":3}', 3],
    [
      403,
      '{"code":0,"errorCode":4404,"errorMessage":"camera_not_found"}',
      'business_error 上游业务拒绝：camera_not_found（errorCode=4404）',
    ],
    [
      200,
      '{"errorCode":1006,"errorMessage":"engine_not_primary"}',
      'failover_signal 上游拒绝服务：engine_not_primary，应换候选端点',
    ],
    [500, '{"errorCode":7}', 'business_error 上游业务拒绝：unknown（errorCode=7）'],
    [401, '{"code":401}', 'unauthorized 端点鉴权/权限拒绝（HTTP 401）'],
    [501, '', 'route_not_covered 上游未覆盖该接口（HTTP 501）：GET /x，应给该能力配一个覆盖它的候选端点'],
    [503, page, `upstream_error 上游异常（HTTP 503）：<html> ${'错'.repeat(113)}…`],
    [422, ' no \n from ', 'business_error 上游拒绝请求参数（HTTP 422）：no from'],
    [302, '', 'upstream_error 上游返回非预期状态码 HTTP 302'],
    [429, 'slow', 'upstream_error 上游返回非预期状态码 HTTP 429：slow'],
  ];
  // A case with a fourth element changes a few envelope fields. An empty or null field name
  // switches that check off, so `{"code":1,"data":2}` counts as a success once `codeField` is
  // empty.
  for (const [status, text, meaning, envelope] of cases) {
    const invoker = invokerOf({ ...file, envelope });
    // Stays undefined when the text is no JSON, as with the empty 204 body; the text itself is
    // then the data.
    let payload: unknown;
    try {
      payload = JSON.parse(text);
    } catch {}
    const result = invoker.interpret({ route, response: { status }, payload, text });
    assert.deepEqual(result.ok ? result.data : `${result.error.code} ${result.error.message}`, meaning, text);
  }
});

test('arguments travel as the route maps them', async (t) => {
  const { base, heard } = await platform(t, () => success({ projects: ['L1'], secret: 1 }));
  const file: RoutesFile = {
    ...routesFile([`${base}/`], 'read'),
    routes: [
      {
        capabilityId: 'alerts',
        endpointCandidates: ['e1'],
        method: 'GET',
        path: '/event/query',
        requestMap: { from: 'startTime', severity: 'severityCode' },
      },
      {
        capabilityId: 'lines',
        endpointCandidates: ['e1'],
        method: 'POST',
        path: '/engine/catalog',
        responseMap: { projects: 'lines' },
      },
    ],
  };
  const invoker = invokerOf(file);
  // The mapping renames `from` and `severity`, while the null `to` must not show up in the query
  // at all. The endpoint's address ends with a slash and the path begins with one, yet the URL has
  // a single one.
  const alerts = await invoker.invokeOrThrow('alerts', { from: 123, severity: 'major', to: null });
  assert.equal(alerts.url, `${base}/event/query?startTime=123&severityCode=major`);
  // The caller's own headers travel along with a JSON body. The `é` lies within Latin-1, so the
  // check of the headers lets it pass.
  const headers = { Authorization: `AppToken ${TOKEN}`, 'Content-Type': 'text/plain', 'x-trace': 'é' };
  const lines = await invoker.invokeOrThrow('lines', { code: '灯' }, { headers });
  // `data` keeps the reply as it came, while `output` holds just what the response map names,
  // under the new name: `projects` becomes `lines` and `secret` is left out.
  assert.deepEqual(lines.data, { projects: ['L1'], secret: 1 });
  assert.deepEqual(lines.output, { lines: ['L1'] });
  // A POST without arguments still carries a body, the empty object `{}`.
  await invoker.invokeOrThrow('lines');
  assert.deepEqual(
    heard.map(({ method, path, body }) => [method, path, body]),
    [
      ['GET', '/event/query?startTime=123&severityCode=major', ''],
      ['POST', '/engine/catalog', '{"code":"灯"}'],
      ['POST', '/engine/catalog', '{}'],
    ],
  );
});

test('a read moves on until somebody answers, and says which way it took', async (t) => {
  // Nobody listens on this port, so the first candidate fails with ECONNREFUSED before anything is
  // sent.
  const closed = `http://127.0.0.1:${await freePort()}`;
  const good = await platform(t, () => success({ total: 1 }));
  const invoker = invokerOf(routesFile([closed, `${good.base}/wrong-token`, good.base], 'read'));
  const result = await invoker.invokeOrThrow('pump.start');
  assert.deepEqual([result.endpointId, result.output], ['e2', { total: 1 }]);
  const [first, second] = result.attempts;
  // The elapsed time comes from the real clock and differs from run to run, so it is set to 0
  // before comparing.
  assert.deepEqual(
    { ...first, elapsedMs: 0 },
    {
      endpointId: 'e1',
      outcome: 'fail',
      code: 'endpoint_unavailable',
      message: '端点不可达（ECONNREFUSED）',
      elapsedMs: 0,
      httpStatus: 0,
      url: `${closed}/pump/start`,
      retryable: true,
    },
  );
  assert.deepEqual([second?.outcome, second?.httpStatus, result.endpointHealth.state], ['ok', 200, 'closed']);
  // Naming an endpoint narrows the candidates to that one. The closed first endpoint isn't tried,
  // which leaves a single attempt.
  const forced = await invoker.invokeOrThrow('pump.start', {}, { endpointId: 'e3' });
  assert.deepEqual([forced.endpointId, forced.attempts.length], ['e3', 1]);
});

test('a call that cannot be made comes back as a record', async () => {
  const file = routesFile(['http://h'], 'read', { secrets: {} });
  // A throw in here would not end the test by itself: `ask` catches it and reports
  // `endpoint_unavailable`. The comparison of codes below is what would reveal a request.
  const invoker = invokerOf(file, () => assert.fail('nothing may be sent'));
  const [unknown, elsewhere, secretless] = await Promise.all([
    invoker.invoke('pump.stop'),
    invoker.invoke('pump.start', {}, { endpointId: 'e9' }),
    invoker.invoke('pump.start'),
  ]);
  const errors = [unknown, elsewhere, secretless].map((result) => (result.ok ? undefined : result.error));
  assert.deepEqual(
    errors.map((error) => error?.code),
    ['unknown_capability', 'no_endpoint', 'missing_secret'],
  );
  assert.match(errors[0]!.message, /routes\.json/);
  // A capability without a route fails before an endpoint is chosen and leaves no attempt. A
  // missing secret shows up only at the endpoint, so it leaves one attempt with its URL although
  // nothing was sent.
  assert.deepEqual([unknown.attempts, secretless.attempts[0]?.url], [[], 'http://h/pump/start']);
  await assert.rejects(invoker.invokeOrThrow('pump.start'), (error) => {
    assert.ok(error instanceof ConnectorError);
    // The exception carries the attempts and the whole error record, so a caller that catches it
    // loses nothing of the failure's history.
    assert.deepEqual([error.code, Object.keys(error.details)], ['missing_secret', ['attempts', 'error']]);
    return true;
  });
});

test('a secret that no header can carry is named, not shown, and not blamed on the endpoint', async () => {
  // The value has a line break in the middle and characters beyond Latin-1, which the platform's
  // Headers class refuses.
  const secrets = { NORTHBOUND_TOKEN: 'topsecret\n请填写' };
  const config = buildConfig(routesFile(['http://h'], 'read', { secrets }));
  const result = await createInvoker(config).invoke('pump.start');
  assert.equal(result.attempts[0]?.code, 'missing_secret');
  // The whole result is searched, because the text could leak through the error message as well as
  // through an attempt record.
  assert.doesNotMatch(JSON.stringify(result), /topsecret/);
  // `missing_secret` doesn't count toward the breaker: the configuration is wrong, and the
  // endpoint was never asked.
  assert.equal(config.endpoints.healthOf('e1').consecutiveFailures, 0);
});

test('a breaker keeps calls away from a broken endpoint and lets one try again after the cool-down', async (t) => {
  let broken = true;
  const { base, heard } = await platform(t, () => (broken ? [500, 'boom'] : success(1)));
  let now = 1_000_000;
  // The clock goes to `buildConfig`, as the breaker lives with the endpoints. The invoker keeps
  // the real clock, which only measures elapsed times here.
  const config = buildConfig(routesFile([base], 'read', { breaker: { failureThreshold: 2, cooldownMs: 60 } }), {
    now: () => now,
  });
  const invoker = createInvoker(config);
  const codeOf = async () => {
    const result = await invoker.invoke('pump.start');
    return result.ok ? 'ok' : result.error.code;
  };
  // The elements are awaited from left to right, so the calls run one after another. Two failures
  // reach the threshold of 2, and the third call is turned away without a request; hence `heard`
  // has 2 entries.
  assert.deepEqual(
    [await codeOf(), await codeOf(), await codeOf()],
    ['upstream_error', 'upstream_error', 'circuit_open'],
  );
  assert.equal(heard.length, 2);
  // Exactly the cool-down of 60 ms goes by, so the boundary itself already lets a call through.
  now += 60;
  broken = false;
  assert.equal(await codeOf(), 'ok');
  const { state, consecutiveFailures } = config.endpoints.healthOf('e1');
  assert.deepEqual([state, consecutiveFailures], ['closed', 0]);
});
