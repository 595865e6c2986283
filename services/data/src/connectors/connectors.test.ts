/*
 * Tests the connectors from the driver table up to the HTTP routes. Small drivers are written to
 * disk as source text, some as built-in modules and some as packages, and the service is restarted
 * to pick them up. The first test follows calls, crashes, approvals and the end of a grant; the
 * second covers access with the back office's tokens. The last works without a service, on the
 * driver table of the test's own process, and so has to set the environment and load the modules
 * itself.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { ConnectorHealth } from '#contracts/connector-health';
import { setEnv, tempDir, until } from '#tests/support';
import { admin, startData, writePackage } from '../data-service.fixture.ts';
import { loadBuiltinConnectors } from './builtin.ts';
import { getDriver, listDrivers, resetDrivers } from './drivers.ts';
import { probeConnector } from './probe.ts';

/**
 * Source text, since it has to run inside the modules that the tests write. The pid in the health
 * answer tells which process runs the driver, and 'pump:end' ends that process in the middle of a
 * call.
 */
const DRIVER = `{
  health: () => ({ ok: true, status: 200, pid: process.pid }),
  catalog: () => ({ count: 1, online: 1, asOf: '2026-01-01' }),
  devices: (query) => ({ devices: ['P1'], query }),
  properties: (code) => {
    if (code === 'P1') return { properties: [] };
    throw Object.assign(new Error('no ' + code), { code: 'device_unknown', httpStatus: 404, detail: { code } });
  },
  callService: (device, service, params) => (service === 'pump:end' ? process.exit(1) : { device, service, params }),
}`;

/**
 * Hands back the base it was given, which the list then shows as the upstream.
 */
const BUILTIN = `
export const readManifest = () => ({ name: '水泵', version: '2.0.0', capabilities: [{ id: 'pump.list' }] });
export const createDuvPumpDriver = ({ base }) => ({ base, ...${DRIVER} });`;

function writeBuiltin(root: string, id: string, code: string): void {
  const folder = path.join(root, 'connectors', id);
  fs.mkdirSync(path.join(folder, 'src'), { recursive: true });
  fs.writeFileSync(path.join(folder, 'connector.json'), JSON.stringify({ id }));
  fs.writeFileSync(path.join(folder, 'src/index.js'), code);
  // Lets Node read the .js file beside it as an ES module; the export statements depend on it.
  fs.writeFileSync(path.join(folder, 'package.json'), '{"type":"module"}');
}

test('connectors read their devices, whatever happens to the others', async (t) => {
  // The first start gives the folder and the key; the connectors are written afterwards and found
  // by the restart.
  const bare = await startData(t, { CONNECTOR_TIMEOUT_MS: '60000' });
  const { app, keyId } = await bare.issue('desk');
  const packages = path.join(bare.folder, 'connectors/packages');
  writeBuiltin(bare.folder, 'duv-pump', BUILTIN);
  writePackage(packages, 'bas-rest', `export const createDriver = () => (${DRIVER});`);
  writePackage(packages, 'dead', 'export const createDriver = () => ({ health: () => process.exit(1) });');
  // Has the id of the built-in connector, which is in the table first, so this package is passed
  // over.
  writePackage(packages, 'duv-pump', 'never loaded');
  // Fails to load and gets no row, which is why the count below is 4.
  fs.writeFileSync(path.join(packages, 'broken.lconn'), 'no package');
  const service = await bare.restart({ DUV_ENGINE_BASE: 'http://pumps', DUV_ENGINE_TOKEN: 'secret-token' });

  const found = await until('both answer', async () => {
    const now: ConnectorHealth = (await service.get('/data/v1/connectors/health', app)).body.data;
    return now.healthy === 2 ? now : null;
  });
  // Configured are duv-pump, bas-rest and dead, and dead is the unhealthy one. iot-platform has no
  // address, so it counts only among the 4.
  assert.deepEqual([found.count, found.configured, found.unhealthy], [4, 3, 1]);
  // A row without a probe shows its reason instead. Callable connectors come first, built-in
  // before packaged, and those without configuration last.
  assert.deepEqual(
    found.connectors.map(({ id, upstream, capabilities, probe, reason }) => [
      ...[id, upstream, capabilities[0], probe?.ok ?? reason],
    ]),
    [
      ['duv-pump', 'http://pumps', 'pump.list', true],
      ['bas-rest', 'lconn（子进程）', 'bas.list', true],
      ['dead', 'lconn（子进程）', 'bas.list', false],
      ['iot-platform', null, 'iot.topology', '未配置 base（IOT_BASE）'],
    ],
  );

  // Row 1 is bas-rest, so the pid is that of its child process and the service lives on.
  process.kill(found.connectors[1]!.probe!.pid as number, 'SIGKILL');
  for (const id of ['duv-pump', 'bas-rest']) {
    // Asked repeatedly, because the killed child needs time to be started again.
    const devices = await until('the connector has come back', async () => {
      const { status, body } = await service.get(`/data/v1/connectors/${id}/devices?q=a&online=0`, app);
      return status === 200 && body.data;
    });
    // The route turns the text '0' into false and adds the limit and offset that weren't asked
    // for.
    const query = { q: 'a', online: false, limit: 50, offset: 0 };
    assert.deepEqual(devices, { connectorId: id, devices: ['P1'], query });
    const refused = await service.get(`/data/v1/connectors/${id}/devices/P%2F2/properties`, app);
    // The code, status and detail of the driver's error must arrive alike from the service's own
    // process and from a child.
    assert.deepEqual(refused, {
      status: 404,
      body: { code: 404, reason: 'device_unknown', message: 'no P/2', detail: { code: 'P/2' } },
    });
  }

  // What runs after the approval is the whole command that the approver has seen.
  const target = '/data/v1/connectors/bas-rest/devices/P1/services/pump%3Astart';
  const held = await service.send('POST', target, { params: { speed: 2 } }, app);
  assert.deepEqual([held.status, held.body.data.status], [202, 'pending']);
  const { approvals } = (await service.get('/data/v1/approvals', admin)).body.data;
  assert.deepEqual([approvals[0].capabilityId, approvals[0].actor], ['connector:bas-rest:pump:start', keyId]);
  const approved = await service.send('POST', `/data/v1/approvals/${held.body.data.approvalId}/approve`, {}, admin);
  assert.deepEqual(approved.body.data.result, { device: 'P1', service: 'pump:start', params: { speed: 2 } });
  // The child exits during the approved call, so nobody can know whether the device was written.
  // The message has to say so, instead of reporting a plain failure that invites a second try.
  const cut = await service.send('POST', target.replace('%3Astart', '%3Aend'), { params: {} }, app);
  const broken = await service.send('POST', `/data/v1/approvals/${cut.body.data.approvalId}/approve`, {}, admin);
  assert.match(broken.body.message, /^已批准但执行失败：.*意外退出.*；写入可能已生效，请先核对设备状态$/);
  // Params must be a record; a list is refused at once and never waits for approval.
  assert.equal((await service.send('POST', target, { params: [1] }, app)).status, 400);
  assert.ok(!service.output.join('\n').includes('secret-token'));

  // 2e-5 days are about 1.7 seconds, short enough to wait for.
  await bare.issue('desk', { ttlDays: 2e-5 }); // its end is the end of all that the app was granted
  const over = await until('the grant has ended', async () => {
    const reply = await service.get('/data/v1/connectors/bas-rest/devices', app);
    return reply.status === 200 ? null : reply;
  });
  assert.deepEqual([over.status, over.body.message], [403, '应用的数据授权已经到期或被收回，请重新申请']);
  assert.equal((await service.send('POST', target, { params: {} }, app)).status, 403);
});

test('the back office looks at connectors and tests them, and each look is in the audit', async (t) => {
  const service = await startData(t, { DATA_MARKET_TOKEN: 'market-token' });
  // Longer than the 120 characters that an actor may have, so the audit must show it cut.
  const market = { 'x-market-token': 'market-token', 'x-user-email': 'a'.repeat(200) };
  const wrong = { ...admin, 'x-data-admin-token': 'wrong' };
  const P = '/data/v1/connectors';
  // Method, target, headers, expected status, and the source that the reply names, null where it
  // names none.
  const cases: [string, string, Record<string, string>, number, string | null][] = [
    ['GET', P, admin, 200, 'admin'],
    ['GET', P, market, 200, 'market'],
    ['GET', P, wrong, 401, null],
    ['GET', `${P}/duv-pump`, admin, 200, 'admin'],
    ['GET', `${P}/none`, admin, 404, null],
    ['POST', `${P}/duv-pump/test`, admin, 404, null],
    ['GET', `${P}/health`, admin, 401, null],
    ['GET', `${P}/duv-pump/devices`, admin, 401, null],
  ];
  for (const [method, target, headers, status, source] of cases) {
    const reply = await service.send(method, target, undefined, headers);
    assert.deepEqual([reply.status, reply.body.data?.source ?? null], [status, source], target);
  }
  // Newest first, and five records for eight cases: the three answered with 401 leave none.
  // 'market-admin', the actor when no email is sent, has 12 characters.
  const { records } = (await service.get('/data/v1/audit', admin)).body.data;
  assert.deepEqual(
    records.map(({ capabilityId, actor, reason }: Record<string, string>) => [
      ...[capabilityId!.split('.').at(-1), actor!.length, reason],
    ]),
    [
      ['admin_test', 12, 'connector_not_configured'],
      ['admin_read', 12, 'connector_unknown'],
      ['admin_read', 12, null],
      ['admin_read', 120, null],
      ['admin_read', 12, null],
    ],
  );
});

test('a silent upstream looks like a failed one, and a connector without a token like none', async (t) => {
  const folder = tempDir(t);
  const config = path.join(folder, 'connectors.json');
  setEnv(t, { DAVUDOV_INSTALL_DIR: folder, CONNECTORS_CONFIG: config, IOT_BASE: 'http://iot', IOT_TOKEN: 'token' });
  // Promises that never settle, so an answer can only come from the time limit.
  const silent = '{ health: () => new Promise(() => {}), catalog: () => new Promise(() => {}) }';
  const code = `export const readManifest = () => ({}); export const createIotPlatformDriver = () => (${silent});`;
  writeBuiltin(folder, 'iot-platform', code);
  // Has to come before the list is made, because the table is built without waiting and takes
  // modules that are already loaded.
  await loadBuiltinConnectors();
  const [row] = listDrivers();
  const { probe, catalog } = await probeConnector(row!, true, 20);
  assert.deepEqual([row!.id, probe!.ok, probe!.code], ['iot-platform', false, 'probe_failed']);
  assert.equal((catalog as { code: string }).code, 'connector_timeout');

  const cases: [string, object | string, Record<string, string | undefined>, string][] = [
    ['no token', {}, { IOT_TOKEN: undefined }, '缺 token（IOT_TOKEN）'],
    ['switched off', { 'iot-platform': { enabled: false } }, {}, '未配置 base（IOT_BASE）'],
    ['damaged', '{"iot-platform": {"token": "secret"', { IOT_BASE: undefined }, '未配置 base（IOT_BASE）'],
  ];
  for (const [name, document, env, reason] of cases) {
    fs.writeFileSync(config, typeof document === 'string' ? document : JSON.stringify(document));
    setEnv(t, env);
    // Without this the table of the previous case would be kept and the new file and variables
    // would not count.
    resetDrivers();
    const shown = listDrivers().find(({ id }) => id === 'iot-platform')!;
    assert.deepEqual([shown.configured, shown.reason], [false, reason], name);
    assert.equal(getDriver('iot-platform'), null);
    // Puts back what the first case removed, so that a later case can't pass merely for want of a
    // token.
    setEnv(t, { IOT_TOKEN: 'token' });
  }
});
