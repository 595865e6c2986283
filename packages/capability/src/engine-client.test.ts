/*
 * Drives the engine client over real HTTP, against the engine's double and against small servers
 * with fixed replies. The cases cover what is sent and how often the catalogue is fetched, how
 * nested replies are flattened, and which error kind each failure is given.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createEngineClient } from '#capability';
import { startEngine } from '#tests/doubles/engine';
import { freePort, serve } from '#tests/support';

test('devices are found by their code, and the catalogue is asked for only now and then', async (t) => {
  const engine = await startEngine(t, { device: 'PUMP-1' });
  // The trailing slash must be dropped by the client; otherwise the paths recorded below would
  // begin with two slashes.
  const client = createEngineClient({ base: `${engine.url}/`, token: 'secret' });
  const { device, properties } = await client.properties('PUMP-1');
  assert.deepEqual([device.systemName, device.subSystemCode, device.online], ['环控', 'GPS', true]);
  const level = properties.find(({ code }) => code === 'WaterLevel')!;
  assert.deepEqual([level.value, level.unit, level.quality, level.readWrite], [1.42, 'm', '', 'read']);
  // The write finds its device in the catalogue kept since the first call, so no second catalogue
  // request precedes it; only the forced one that follows asks again.
  await client.setProperty('PUMP-1', 'APumpStartStopControl', 1);
  await client.catalog({ force: true });
  const { requests } = engine;
  assert.deepEqual(
    requests.map(({ path }) => path),
    ['/engine/catalog', '/engine/properties', '/engine/properties/set', '/engine/catalog'],
  );
  // The id differs on each run, so it is checked by its pattern and taken out before the rest of
  // the body is compared whole.
  const { msgId, ...write } = requests[2]!.body;
  assert.match(String(msgId), /^cap-\d{13}-\d+$/);
  assert.deepEqual(write, {
    projectCode: 'PJ01',
    locationCode: 'STA',
    systemCode: 'BAS',
    subSystemCode: 'GPS',
    deviceCode: 'PUMP-1',
    properties: { APumpStartStopControl: 1 },
  });
  assert.equal(requests[2]!.token, 'secret');
  // Four requests, four different ids: each one counts, even those sent within the same
  // millisecond.
  assert.equal(new Set(requests.map(({ body }) => body.msgId)).size, 4);
});

// The second subsystem is an empty object and must add no devices. Property `a` has no display
// order, which counts as 0, so it comes before `b` with 1 and `c` with 3, though the engine sent
// `c` first.
test('groups are flattened and properties stand in their display order', async (t) => {
  const replies: Record<string, object> = {
    '/engine/catalog': {
      projects: [{ locations: [{ systems: [{ subSystems: [{ devices: [{ code: 'D' }] }, {}] }] }] }],
    },
    '/engine/properties': {
      deviceProperties: [
        { properties: [{ code: 'c', displayOrder: 3, quality: { code: 'good' } }, { code: 'a' }] },
        { properties: [{ code: 'b', displayOrder: 1, enumItems: [{ value: 0, name: '停止' }] }] },
      ],
    },
    '/engine/service': { deviceService: [{ service: [{ code: 's1' }] }, { services: [{ code: 's2' }] }] },
  };
  // The reply depends on the path alone; the body that the client sends is not looked at.
  const base = await serve(t, (req, res) => void res.end(JSON.stringify(replies[req.url!])));
  const client = createEngineClient({ base });
  const { properties } = await client.properties('D');
  assert.deepEqual(
    properties.map(({ code, quality, enumItems }) => [code, quality, enumItems.length]),
    [
      ['a', '', 0],
      ['b', '', 1],
      ['c', 'good', 0],
    ],
  );
  // One group names its list `service` and the other `services`; both are read.
  assert.deepEqual((await client.services('D')).services, [{ code: 's1' }, { code: 's2' }]);
});

test('each way in which the engine fails has its kind', async (t) => {
  // The server reads this variable at each request, so the loop below changes the reply without
  // starting another server.
  let reply: [number, string] = [200, ''];
  const base = await serve(t, (_req, res) => void res.writeHead(reply[0]).end(reply[1]));
  const client = createEngineClient({ base });
  // The second case has both a bad status and an error code: the status is judged first, so the
  // kind is `http_error`. The last has no message, and the text is made from its code.
  const cases: [[number, string], string, RegExp][] = [
    [[500, '<h1>down</h1>'], 'bad_response', /^engine returned non-JSON \(500\)$/],
    [[500, '{"errorCode":7}'], 'http_error', /^engine http 500$/],
    [[200, '{"errorCode":1006,"errorMessage":"engine_not_primary"}'], 'biz_error', /^engine_not_primary$/],
    [[200, '{"errorCode":9}'], 'biz_error', /^engine errorCode 9$/],
  ];
  for (const [given, kind, message] of cases) {
    reply = given;
    await assert.rejects(client.catalog(), { name: 'EngineError', kind, message });
  }
  // With an empty catalogue the look-up itself fails: an empty code before anything is sent, an
  // unknown one after the catalogue has come.
  reply = [200, '{"projects":[]}'];
  await assert.rejects(client.attributes(''), { kind: 'bad_request', message: 'deviceCode is required' });
  await assert.rejects(client.attributes('X'), { kind: 'not_found', message: 'device not found: X' });

  const closed = createEngineClient({ base: `http://127.0.0.1:${await freePort()}` });
  await assert.rejects(closed.catalog(), { kind: 'unreachable', message: /^engine unreachable: / });
  // This server accepts the request and never answers, so only the short timeout ends the call. It
  // counts as `unreachable`, like a refused connection.
  const silent = createEngineClient({ base: await serve(t, () => {}), timeoutMs: 50 });
  await assert.rejects(silent.catalog(), { kind: 'unreachable' });
});
