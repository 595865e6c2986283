/*
 * Sends device calls to local servers and checks where they arrive, which identity headers they
 * carry and what text comes back. Each server gives one fixed reply and records its requests, so
 * the routing tests read the record and the wording tests read the result. Settings are built anew
 * for each call from a temporary profile file and a set of variables, which keeps the cases apart.
 * The later tests cover refusals, lost replies and writes that wait for approval.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { resetServicesConfig } from '#profile';
import { readJsonBody } from '#server';
import { freePort, serve, setEnv, tempDir } from '#tests/support';
import { callDeviceTool } from './device.ts';
import { readSettings } from './settings.ts';

/**
 * What one call looked like on arrival. `url` holds the method as well, as in `POST
 * /cap/device.list/invoke`, and a header that was not sent is `undefined`.
 */
interface Request {
  url?: string;
  key?: unknown;
  app?: unknown;
  body: unknown;
}

/** A serving side that answers every call alike and remembers what it was sent. */
async function servingSide(t: TestContext, reply: unknown = { code: 0, data: {} }, status = 200) {
  const requests: Request[] = [];
  const base = await serve(t, async (req, res) => {
    const { 'x-data-api-key': key, 'x-app-id': app } = req.headers;
    const read = await readJsonBody(req);
    requests.push({ url: `${req.method} ${req.url}`, key, app, body: read.ok && read.value });
    // A text reply goes out as it is, which lets a test send HTML where JSON is expected.
    res.writeHead(status).end(typeof reply === 'string' ? reply : JSON.stringify(reply));
  });
  return { base, requests };
}

/** The client's settings: without a service, or with a profile that names one. */
function settings(t: TestContext, env: Record<string, string>, data?: { base: string; apiKey: string }) {
  // Without `data` the file is named but not written, which stands for a client that has no
  // profile.
  const file = path.join(tempDir(t), 'services.json');
  if (data) fs.writeFileSync(file, JSON.stringify({ data }));
  setEnv(t, { DAVUDOV_SERVICES_FILE: file, DATA_BASE: undefined, DATA_APIKEY: undefined });
  // Comes after the file and the variables are set and before the settings are read, so that each
  // case starts from its own profile.
  resetServicesConfig();
  return readSettings(env);
}

test('a call goes where the client has its data service, under the best identity at hand', async (t) => {
  const { base, requests } = await servingSide(t);
  // Stands in the cases as the address that must lose. A call sent there would be missing from
  // `requests`.
  const elsewhere = 'http://127.0.0.1:9';
  // The trailing slash is deliberate: the expected address has a single slash where base and path
  // meet.
  const profile = { base: `${base}/`, apiKey: 'own' };
  const turnKey = { DAVUDOV_DATA_KEY: 'turn' };
  const gateway = { DAVUDOV_MOCK: `${base}/`, DAVUDOV_APP: 'pumps' };
  const legacy = { ...gateway, AUTH_LEGACY_APPID: '1' };
  const atService = 'POST /data/v1/capabilities/device.list/invoke';
  const atGateway = 'POST /cap/device.list/invoke';
  // Each case lists variables, profile, expected address, key and app id. The profile's own key
  // beats the turn's key, and a data address in the variables beats the profile's. The app id is
  // expected in just one case: at the gateway, with the legacy setting and without a key.
  const cases: [Record<string, string>, typeof profile | undefined, string, string?, string?][] = [
    [{ DAVUDOV_MOCK: elsewhere, ...turnKey }, profile, atService, 'own'],
    [{ DAVUDOV_DATA_BASE: base, ...turnKey }, { base: elsewhere, apiKey: '' }, atService, 'turn'],
    [{ DAVUDOV_DATA_BASE: `${base}//`, AUTH_LEGACY_APPID: '1' }, undefined, atService],
    [{ ...gateway, ...turnKey }, undefined, atGateway, 'turn'],
    [{ ...legacy, ...turnKey }, undefined, atGateway, 'turn'],
    [legacy, undefined, atGateway, undefined, 'pumps'],
    [gateway, undefined, atGateway],
  ];
  for (const [env, data, url, key, app] of cases) {
    await callDeviceTool(settings(t, env, data), 'device.list', { a: 1 });
    // `pop` empties the record again, so each case compares its own request.
    assert.deepEqual(requests.pop(), { url, key, app, body: { a: 1 } });
  }
});

test('when the client’s own key has ended, the gateway passes the call on with the next one', async (t) => {
  // The refusal names an ended key as its reason, which is what triggers the second attempt.
  const service = await servingSide(t, { code: 403, reason: 'key_revoked', message: 'KEY 已被吊销' }, 403);
  const gateway = await servingSide(t, { code: 0, data: { count: 0, onlineCount: 0, devices: [] } });
  const profile = { base: service.base, apiKey: 'old' };
  // The first case has the profile's own key and a gateway that answers, so the call gets through.
  // In the second the gateway refuses the connection and the first refusal is told. In the third
  // the key comes from the variables, so no second attempt is made.
  const cases: [Record<string, string>, typeof profile | undefined, RegExp][] = [
    [{ DAVUDOV_MOCK: gateway.base }, profile, /^共 0 台设备/],
    [{ DAVUDOV_MOCK: `http://127.0.0.1:${await freePort()}` }, profile, /key_revoked/],
    [
      { DAVUDOV_MOCK: gateway.base, DAVUDOV_DATA_BASE: service.base, DAVUDOV_DATA_KEY: 'app' },
      undefined,
      /key_revoked/,
    ],
  ];
  for (const [env, data, expected] of cases) {
    const { content } = await callDeviceTool(settings(t, env, data), 'device.list', {});
    assert.match(content[0].text, expected);
  }
  // One request for three cases: the third did not reach the gateway although it was running.
  assert.deepEqual(
    gateway.requests.map(({ url }) => url),
    ['POST /cap/device.list/invoke'],
  );
});

async function told(t: TestContext, capabilityId: string, reply: unknown, status = 200, args = {}) {
  const { base } = await servingSide(t, reply, status);
  const result = await callDeviceTool(settings(t, { DAVUDOV_MOCK: base }), capabilityId, args);
  // The flag is `undefined` on success and `true` on failure, so one comparison covers text and
  // outcome.
  return [result.content[0].text, result.isError];
}

test('results are told in short texts', async (t) => {
  const pump = { deviceCode: 'P-1', deviceName: '水泵', online: true };
  const enumItems = [
    { value: 0, name: '停止' },
    { value: 1, name: '运行' },
  ];
  // One property for each way of showing a value: named by its enum, outside its enum, measured
  // with a doubtful quality, and without data.
  const properties = [
    { name: '状态', code: 'S', value: 1, enumItems, quality: 'good' },
    { name: '模式', code: 'M', value: 7, unit: '档', enumItems },
    { name: '液位', code: 'L', value: 1.42, unit: 'm', enumItems: [], quality: 'stale' },
    { name: '电流', code: 'A', value: null, unit: 'A', quality: '' },
  ];
  // `maintenanceTagged` is left out on purpose and has to be told as 未知.
  const state = { online: true, controlSuppressed: false, eventSuppressed: false };
  // The twelve letters of the trace id are cut to eight. The second device has no `online` field
  // and counts as offline.
  const cases: [string, object, string][] = [
    [
      'device.list',
      { count: 2, onlineCount: 1, devices: [pump, { deviceCode: 'P-2', deviceName: '风机' }], traceId: 'abcdefghijkl' },
      '共 2 台设备（在线 1）：\nP-1 水泵 在线\nP-2 风机 离线\n（traceId abcdefgh）',
    ],
    [
      'device.get_properties',
      { device: pump, count: 4, properties },
      '设备 水泵（P-1）在线，4 项属性：\n状态（S）= 运行\n模式（M）= 7\n液位（L）= 1.42 m [质量 stale]\n电流（A）= 无数据',
    ],
    [
      'device.get_attributes',
      { count: 2, attributes: [{ name: '功率', code: 'P', value: '7.5kW' }, { code: 'D' }] },
      '设备特性 2 项：\n功率 = 7.5kW\nD = —',
    ],
    ['device.get_operation_status', { state }, '在线=true，控制抑制=false，事件抑制=false，检修挂牌=未知'],
    ['device.set_property', { executed: true }, '{"executed":true}'],
  ];
  for (const [id, data, expected] of cases) {
    assert.deepEqual(await told(t, id, { code: 0, data }), [expected, undefined]);
  }
});

test('refusals say what is missing', async (t) => {
  const hint = '请登录Tarnello 账号，或在 设置 → 工程与服务 填写数据服务地址与 DataAPIKEY';
  // 304 characters long, so the cut at 200 shows.
  const page = `<h1>${'x'.repeat(300)}`;
  // The cause is taken from `reason`, then `kind`, then the bare code. Code 7 is a refusal even
  // under HTTP 200.
  const cases: [unknown, number, string][] = [
    [
      { code: 4403, reason: 'outside_time_window', message: '不在时段内' },
      403,
      '调用被拒绝（HTTP 403，outside_time_window）：不在时段内',
    ],
    [{ code: 4404, kind: 'not_found' }, 404, '调用被拒绝（HTTP 404，not_found）：'],
    [{ code: 7 }, 200, '调用被拒绝（HTTP 200，code 7）：'],
    [
      { code: 4503, reason: 'data_service_not_configured' },
      503,
      `本机未配置数据服务（data_service_not_configured）：${hint}`,
    ],
    [page, 502, `接口返回非 JSON（HTTP 502）：${page.slice(0, 200)}`],
  ];
  for (const [reply, status, expected] of cases) {
    assert.deepEqual(await told(t, 'device.list', reply, status), [expected, true]);
  }
  // The same kind of reply to a read carries no warning; after a write the device may already have
  // changed.
  const lost = '接口返回非 JSON（HTTP 504）：<h1>；写入可能已生效，请先核对设备状态';
  assert.deepEqual(await told(t, 'device.set_property', '<h1>', 504), [lost, true], 'a proxy on the way gave up');
});

test('a held write is no failure; its text is what the approval card needs', async (t) => {
  const args = { deviceCode: 'P-1', code: 'Start', value: true };
  const data = { requiresApproval: true, approvalId: 'ap_1', message: '等审批' };
  // The value is given as the text `true`, and the payload must show it as the boolean that was
  // really requested.
  const [text, isError] = await told(t, 'device.set_property', { code: 0, data }, 202, { ...args, value: 'true' });
  const { requiresApproval, approvalId, requested, capability, appId } = JSON.parse(String(text));
  assert.deepEqual([requiresApproval, approvalId, requested, isError], [true, 'ap_1', args, undefined]);
  // The settings name no app here, and the payload still carries `demo-app`.
  assert.deepEqual([capability.id, appId], ['device.set_property', 'demo-app']);
});
