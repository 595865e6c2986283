/*
 * Exercises a connector from the outside: the shipped routes file, the catalogue's views, the
 * treatment of a faulty file and the package's own entry points. The first tests state exact
 * counts and names, so whoever adds a capability, route or endpoint to the shipped file has to
 * update them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { createConnector, DEFAULT_ROUTES_PATH, PROBE_PATHS } from '#connector-core';
import * as probeTable from '#connector-core/probe-table';
import { routesFile } from './northbound.fixture.ts';

test('the shipped routes file is sound', async () => {
  // The empty environment replaces `process.env`, so variables on the machine that runs the test
  // cannot change the outcome.
  const connector = await createConnector({ env: {} });
  const { stats, errors, warnings, writeFailoverPolicy, endpoints } = connector.describe();
  assert.deepEqual(stats, { declared: 14, mapped: 13, unmapped: 1, read: 13, write: 1, routes: 13, endpoints: 3 });
  assert.deepEqual([errors, writeFailoverPolicy, connector.orphanRoutes()], [[], 'never', []]);
  assert.match(warnings.join(), /^能力 video\.stream\.webrtc（申请 WebRTC 实时流（待接））：没有路由映射/);
  assert.deepEqual(
    endpoints.map(({ id }) => id),
    ['iot-proxy', 'video-gw', 'iot-engine-direct'],
  );
  assert.deepEqual(
    connector.unmapped().map(({ id }) => id),
    ['video.stream.webrtc'],
  );
  for (const { capabilityId } of connector.config.routes.list()) {
    // A route without candidates would count as mapped, and yet its calls would have nowhere to
    // go.
    assert.ok(connector.config.routes.candidatesFor(capabilityId).length > 0);
  }
});

test('the catalogue shows people the way of a call, and the model its inputs', async () => {
  const connector = await createConnector();
  const text = connector.renderCatalog();
  assert.match(
    text,
    /^video\.ptz\.control +云台控制 +写 +P1 +video-gw → iot-engine-direct +POST \/video\/ptz\/control$/m,
  );
  assert.match(text, /^video\.stream\.webrtc .*（无路由） +—$/m);
  const playback = connector.modelCatalog().find(({ id }) => id === 'video.stream.playback');
  assert.deepEqual(
    playback?.inputs.map(({ name, required, type }) => [name, required, type]),
    [
      ['cameraId', true, 'string'],
      ['from', true, 'integer'],
      ['to', true, 'integer'],
    ],
  );
  assert.equal(connector.capability('nothing'), undefined);
});

test('errors in a routes file stop it, unless somebody wants to look at it as it is', async () => {
  const config = routesFile(['http://h'], 'read');
  // This leaves the only route pointing at an id that no endpoint has, which is an error and not
  // just a warning.
  config.routes![0]!.endpointCandidates = ['typo'];
  await assert.rejects(createConnector({ config }), {
    code: 'route_invalid',
    message: '路由表校验失败（<inline>）：\n- 路由 pump.start：候选端点 typo 未在 endpoints 里注册',
  });
  const lenient = await createConnector({ config, strict: false });
  assert.equal(lenient.describe().errors.length, 1);
  const result = await lenient.invoke('pump.start');
  // The fault arrives as a result, not as a throw. Had the call succeeded, the expression would be
  // false and the comparison would fail.
  assert.equal(!result.ok && result.error.code, 'no_endpoint');
});

test('the routes file and the table of known paths can be reached on their own', () => {
  assert.equal(fileURLToPath(import.meta.resolve('#connector-core/routes.json')), DEFAULT_ROUTES_PATH);
  // Compares identity: both entry points must lead to the same table, not to equal copies.
  assert.equal(probeTable.PROBE_PATHS, PROBE_PATHS);
  // An entry without a prefix counts as `base`, so leaving it out and spelling it out give the
  // same key and are caught as duplicates.
  const keys = PROBE_PATHS.map(({ method, path, prefix = 'base' }) => `${method} ${prefix} ${path}`);
  assert.deepEqual([keys.length, new Set(keys).size], [50, 50]);
});
