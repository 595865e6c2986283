/*
 * Drives the registry over HTTP with connectors that register, report and collide, then rewrites
 * its file behind the service's back; a second test checks the time limits of `healthOf` alone.
 * The first test is one chain: the refusals need both registrations to stand, and the later file
 * contents are built from what the service had stored by then.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startData } from '../data-service.fixture.ts';
import { type ConnectorRegistration, healthOf } from './registry.ts';

/**
 * The `write` domain gives no reason, and the registration is still expected to succeed.
 */
const MANIFEST = {
  kind: 'connector',
  connectorId: 'bas-a',
  system: 'BAS',
  version: '1.0.0',
  protocol: { type: 'http' },
  dataDomains: [{ id: 'level', access: 'write' }],
  devices: [{ deviceType: 'pump' }],
};

test('a running connector registers and reports, and its data are nobody else’s', async (t) => {
  const service = await startData(t, { CONNECTOR_TOKEN: 'pass' });
  const headers = { ...(await service.issue('connector')).app, 'x-connector-token': 'pass' };
  // `more` is spread last, so that a case can replace the right connector token with a wrong one.
  const post = (target: string, body: object, more = {}) =>
    service.send('POST', `/connectors/${target}`, body, { ...headers, ...more });
  const other = { ...MANIFEST, connectorId: 'bas-b', dataDomains: [{ id: 'fault' }] };

  const registered = await post('register', MANIFEST);
  assert.deepEqual([registered.status, registered.body.data.health.status], [201, 'healthy']);
  assert.equal(registered.headers.get('access-control-allow-origin'), '*');
  assert.equal((await post('register', other)).status, 201);
  // `bas-c` repeats the `level` that `bas-a` holds. The mixed report offers a free `new` beside
  // the `fault` of `bas-b`, and is refused as a whole.
  const refusals: [string, object, object, number, string][] = [
    ['register', MANIFEST, { 'x-connector-token': 'x' }, 401, 'connector_token_invalid'],
    ['register', { ...MANIFEST, version: '1.0' }, {}, 400, 'bad_manifest'],
    ['register', { ...MANIFEST, connectorId: 'bas-c' }, {}, 409, 'duplicate_domain'],
    ['bas-a/report', { dataDomains: [{ id: 'new' }, { id: 'fault' }] }, {}, 409, 'duplicate_domain'],
    ['none/report', {}, {}, 404, 'connector_not_registered'],
  ];
  for (const [target, body, more, status, reason] of refusals) {
    const reply = await post(target, body, more);
    assert.deepEqual([reply.status, reply.body.code, reply.body.reason], [status, status, reason]);
  }
  const told = { dataDomains: [{ id: 'level', title: '水位' }, { id: 'new' }], health: { intervalSec: 20 } };
  const { data } = (await post('bas-a/report', told)).body;
  // `level` keeps its access and gains a title, and `new` follows it. The refused report was not
  // counted, hence a count of 1, and an interval of 20 gives a limit of 4 × 20 = 80 seconds.
  assert.deepEqual(data.dataDomains, [{ id: 'level', access: 'write', title: '水位' }, { id: 'new' }]);
  assert.deepEqual([data.reportCount, data.health.limitSec], [1, 80]);

  const list = async (query: string) => (await service.get(`/connectors${query}`, headers)).body.data;
  assert.equal((await list('')).connectors.length, 2);
  const listed = await list('?system=FAS');
  // The system filter narrows the list and its count, while `nodes` still holds both connectors.
  assert.deepEqual([listed.count, listed.nodes.length], [0, 2]);
  const catalogue = (await service.get('/catalog/nodes')).body.data;
  assert.deepEqual([catalogue.declared, catalogue.nodes.at(-1).state], [2, 'declared']);

  // Another process may have written the registrations.
  const file = path.join(service.folder, 'var/connectors/registry.json');
  const stored = JSON.parse(fs.readFileSync(file, 'utf8'));
  fs.writeFileSync(file, JSON.stringify({ connectors: [...stored.connectors, { ...other, connectorId: 'bas-d' }] }));
  // The service answers from memory, so the new entry shows only after a reload. Its status is
  // `unknown` because it was written without `lastSeenAt`.
  assert.equal((await service.get('/connectors/bas-d/health', headers)).status, 404);
  assert.equal((await service.get('/connectors/bas-d/health?reload=1', headers)).body.data.status, 'unknown');
  // No reload is asked for this time: the report itself has to notice the changed file and build
  // on it, or `bas-e` would be lost.
  fs.writeFileSync(file, JSON.stringify({ connectors: [...stored.connectors, { ...other, connectorId: 'bas-e' }] }));
  assert.equal((await post('bas-a/report', {})).status, 200);
  assert.equal(
    (await service.get('/connectors/bas-e/health', headers)).status,
    200,
    'a change keeps what others wrote',
  );
  // The damaged file reads as an empty registry. The next registration then writes a good one, and
  // the damaged one must be kept under another name.
  fs.writeFileSync(file, 'damaged');
  await service.get('/connectors/bas-d/health?reload=1', headers);
  assert.equal((await post('register', MANIFEST)).status, 201);
  assert.ok(fs.readdirSync(path.dirname(file)).some((name) => name.startsWith('registry.json.damaged-')));
});

test('a connector that stops reporting turns unhealthy', () => {
  // The limit is four intervals, but at least 30 seconds. Without an interval 15 is assumed, so 60
  // seconds still pass and 61 do not; an interval of 5 would give 20 and is raised to 30.
  const cases: [number | undefined, number, string][] = [
    [undefined, 60, 'healthy'],
    [15, 61, 'unhealthy'],
    [5, 30, 'healthy'],
    [5, 31, 'unhealthy'],
  ];
  for (const [intervalSec, ageSec, status] of cases) {
    const lastSeenAt = new Date(0).toISOString();
    const registration = { ...MANIFEST, health: { intervalSec }, lastSeenAt } as ConnectorRegistration;
    assert.equal(healthOf(registration, ageSec * 1000).status, status);
  }
});
