/*
 * Runs the data plane end to end: a gateway is started against a double of the data service,
 * requests go in at the gateway, and the assertions compare both what the caller gets back and
 * what the double recorded in service.requests. Each test starts its own pair, so recorded
 * requests begin at none and can be counted. A refusal that the gateway makes by itself shows as a
 * status without a recorded request.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startUpstream } from '#tests/doubles/upstream';
import { startGateway } from '#tests/gateway';
import { freePort } from '#tests/support';

test('capability calls are put to the data service in its own form, under the client’s key', async (t) => {
  const service = await startUpstream(t, {
    'POST /data/v1/capabilities/fan%2Fa/invoke': { status: 202, body: { code: 0, data: { approvalId: 'ap_1' } } },
  });
  // The client has a key and the caller sends one too, so the last column of the cases tells which
  // of them wins: at /cap the client's, at /data/v1 the caller's own.
  const gateway = await startGateway(t, { DATA_BASE: service.url, DATA_APIKEY: 'client' });
  const own = { 'x-data-api-key': 'own' };
  const invoke = '/data/v1/capabilities/fan%2Fa/invoke';
  // The id ' fan/a ' is trimmed and then encoded, so it arrives as the single path segment
  // fan%2Fa; missing params become an empty object.
  const cases: [method: string, asked: string, body: unknown, path: string, sent: unknown, key: string][] = [
    ['POST', '/cap/invoke', { capId: ' fan/a ', params: { value: 1 } }, invoke, { value: 1 }, 'client'],
    ['POST', '/cap/invoke', { capId: 'fan/a' }, invoke, {}, 'client'],
    ['POST', '/cap/fan%2Fa/invoke', { value: 2 }, invoke, { value: 2 }, 'client'],
    ['GET', '/cap/list', undefined, '/data/v1/capabilities', undefined, 'client'],
    ['GET', '/data/v1/capabilities', undefined, '/data/v1/capabilities', undefined, 'own'],
  ];
  for (const [method, asked, given, path, sent, key] of cases) {
    const { status, body } = await gateway.send(method, asked, given, own);
    // The calls are awaited one by one, so the last recorded request belongs to this case.
    const request = service.requests.at(-1)!;
    assert.deepEqual([request.path, request.body, request.headers['x-data-api-key']], [path, sent, key], asked);
    // The double has an answer for the invoke path alone. The two GET cases therefore expect its
    // 404 to come through unchanged.
    assert.deepEqual([status, body.data?.approvalId], method === 'POST' ? [202, 'ap_1'] : [404, undefined], asked);
  }
});

test('long ids keep their digits on the way there and back', async (t) => {
  // This id is 2^53 + 1. Parsed as a JavaScript number it would become 9007199254740992, so both
  // directions are compared as text.
  const text = '{"code":0,"data":{"id":9007199254740993}}';
  const service = await startUpstream(t, { 'POST /data/v1/points': { body: text } });
  const gateway = await startGateway(t, { DATA_BASE: service.url, DATA_APIKEY: 'client' });
  const reply = await fetch(`${gateway.url}/data/v1/points`, { method: 'POST', body: text });
  assert.deepEqual([await reply.text(), service.requests[0]!.text], [text, text]);
  assert.equal(reply.headers.get('content-type'), 'application/json; charset=utf-8');
});

test('no capability id leads to another entry of the data service', async (t) => {
  const service = await startUpstream(t);
  const gateway = await startGateway(t, { DATA_BASE: service.url, DATA_APIKEY: 'client' });
  // Encoding leaves dots as they are, and a URL resolves them: /data/v1/capabilities/../invoke
  // would become /data/v1/invoke.
  for (const capId of ['.', ' .. ']) {
    const { status, body } = await gateway.send('POST', '/cap/invoke', { capId });
    assert.deepEqual([status, body.code], [404, 4404]);
  }
  assert.equal(service.requests.length, 0);
});

test('without a key only the catalogue is asked for, and a service that is away is said to be', async (t) => {
  const service = await startUpstream(t, { 'GET /catalog/systems': { body: { code: 0 } } });
  const gateway = await startGateway(t, { DATA_BASE: service.url });
  for (const path of ['/cap/list', '/real/points']) {
    const { status, body } = await gateway.get(path);
    assert.deepEqual([status, body.reason], [401, 'data_key_missing'], path);
  }
  assert.equal((await gateway.get('/catalog/systems')).body.code, 0);
  // The catalogue request is the one that arrived; both refused paths were stopped before the
  // service was asked.
  assert.equal(service.requests.length, 1);

  const away = await startGateway(t, { DATA_BASE: `http://127.0.0.1:${await freePort()}`, DATA_APIKEY: 'client' });
  const { status, body } = await away.get('/cap/list');
  assert.deepEqual([status, body.reason], [503, 'data_service_unreachable']);
});

test('what moved says where to, and what the data service leaves unsaid is not made up', async (t) => {
  const service = await startUpstream(t, {
    'GET /data/v1/health': { status: 500, body: '<h1>' },
    'PUT /data/v1/keys': { status: 403, body: { code: 403, reason: 'admin_required' } },
    'GET /data/v1/capabilities': { body: { code: 0, data: { capabilities: [{ id: 'fan/a', tool: 'fan_a' }] } } },
  });
  // Only the origin of the base is used for requests, so the extra path must not turn up in front
  // of the canned entries.
  const gateway = await startGateway(t, { DATA_BASE: `${service.url}/ignored/`, DATA_APIKEY: 'client' });
  // An entry is found by its id (fan/a) or its tool name (fan_a). The pattern for grants ends at a
  // slash or the end of the path, which is why grantsx is no moved entry. An id that can't be
  // unescaped, such as fan%, is looked up as it stands.
  const cases: [request: string, status: number, said: string][] = [
    ['GET /dataauth/keys', 410, 'moved_to_data_service'],
    ['POST /approvals', 410, 'moved_to_data_service'],
    ['DELETE /apps/pump/grants/1', 410, 'moved_to_data_service'],
    ['GET /apps/pump/grantsx', 404, 'no_route: GET /apps/pump/grantsx'],
    ['GET /cap', 410, 'legacy_path_removed'],
    ['GET /cap/', 410, 'legacy_path_removed'],
    ['GET /cap/a/b', 410, 'legacy_path_removed'],
    ['GET /audit/1', 410, 'legacy_path_removed'],
    ['GET /cap/fan%2Fa', 200, 'success'],
    ['GET /cap/fan_a', 200, 'success'],
    ['GET /cap/fan%', 404, 'capability_not_found: fan%'],
    ['GET /data/v1/health', 500, 'bad_upstream_response'],
    ['PUT /data/v1/keys', 403, 'admin_required'],
  ];
  for (const [request, status, said] of cases) {
    const [method, path] = request.split(' ') as [string, string];
    const reply = await gateway.send(method, path, method === 'PUT' ? { a: 1 } : undefined);
    assert.deepEqual([reply.status, reply.body.reason ?? reply.body.message], [status, said], request);
  }
  // This reads the last request, so the PUT case has to stay at the end of the list.
  assert.equal(service.requests.at(-1)!.text, '', 'only POST and DELETE bring a body along');
});
