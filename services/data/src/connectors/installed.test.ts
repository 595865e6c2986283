/*
 * Runs the connectors from the code folder's `connectors` directory against two local services,
 * one standing for the pumps' engine and one for the IoT platform. One restarted service carries
 * the whole test: reads come first, then a write with its approval on either connector, and last
 * the platform is killed to see how a lost upstream is told. The kill has to stay at the end,
 * because the platform reads before it need an answer.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot } from '#common';
import type { ConnectorHealth } from '#contracts/connector-health';
import { startService } from '#tests/service';
import { admin, PUMP, startData } from '../data-service.fixture.ts';

test('the connectors that come with the service reach the pumps’ engine and the IoT platform', async (t) => {
  const platform = await startService(t, 'sim');
  const bare = await startData(t);
  const { app } = await bare.issue('desk');
  // The key was issued before the restart and is used after it, so keys have to outlast the
  // process.
  fs.symlinkSync(path.join(codeRoot, 'connectors'), path.join(bare.folder, 'connectors'));
  const service = await bare.restart({
    DUV_ENGINE_BASE: bare.engine.url,
    DUV_ENGINE_TOKEN: 'pump-token',
    IOT_BASE: `${platform.url}/qx-hmi-service/v2`,
    IOT_TOKEN: 'platform-token',
    CONNECTOR_TIMEOUT_MS: '60000',
  });
  const at = (id: string, target: string) => `/data/v1/connectors/${id}/devices${target}`;
  const read = async (target: string) => (await service.get(target, app)).body;

  const health: ConnectorHealth = (await read('/data/v1/connectors/health')).data;
  // A catalogue that could not be had carries `error` and `code` and no `devices`, so the third
  // value tells the two apart.
  assert.deepEqual(
    health.connectors.map(({ id, probe, catalog }) => [id, probe?.ok, catalog && 'devices' in catalog]),
    [
      ['duv-pump', true, true],
      ['iot-platform', true, true],
    ],
    service.output.join('\n'),
  );
  const pumps = (await read(at('duv-pump', `?q=${PUMP.toLowerCase()}`))).data;
  assert.deepEqual([pumps.total, pumps.devices[0].deviceCode], [2, PUMP]);
  const fans = (await read(at('iot-platform', '?system=BAS&model=FAN&online=1&limit=1'))).data;
  assert.deepEqual([fans.devices.length, fans.devices[0].deviceModel], [1, 'FAN']);
  assert.ok((await read(at('duv-pump', `/${PUMP}/properties`))).data.properties.length);
  const pump = (await read(at('iot-platform', '/PUMP02/properties'))).data;
  assert.deepEqual([pump.device.deviceCode, pump.model.deviceModel.code], ['PUMP02', 'PUMP']);
  for (const id of ['duv-pump', 'iot-platform']) {
    assert.equal((await read(at(id, '/none/properties'))).reason, 'not_found', id);
  }

  // Posting to the device only yields an approval id; what became of the write is read from the
  // answer to the approval.
  const write = async (id: string, device: string) => {
    const target = at(id, `/${device}/services/set_property`);
    const params = { code: 'APumpStartStopControl', value: 1 };
    const { approvalId } = (await service.send('POST', target, { params }, app)).body.data;
    return (await service.send('POST', `/data/v1/approvals/${approvalId}/approve`, {}, admin)).body;
  };
  const done = await write('duv-pump', PUMP);
  assert.equal(done.data?.result.executed, false, JSON.stringify(done)); // as the engine's double has it
  // Comparing the whole list also catches a second write, or one sent with a token other than the
  // engine's.
  assert.deepEqual(
    bare.engine.writes().map(({ token, body }) => [token, body.deviceCode]),
    [['pump-token', PUMP]],
  );
  assert.equal((await write('iot-platform', 'PUMP02')).reason, 'execute_failed');

  await platform.kill();
  const lost = (await service.get('/data/v1/connectors/iot-platform', app)).body.data;
  assert.deepEqual([lost.probe.ok, lost.probe.code], [false, 'probe_failed']);
  // Both configured tokens end in `-token`, so one search finds either of them in the answer or in
  // the log.
  assert.ok(!JSON.stringify([lost, service.output]).includes('-token'));
});
