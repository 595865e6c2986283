/*
 * Checks how the market deals with the data service in three ways: as a gate for packages under
 * review, as a relay for users' requests, and by the name it gives whoever decides. The first test
 * calls the key checks directly over a channel to a running data service, without a market; the
 * second goes through a market, and the third needs nothing but one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dataAdmin, PUMPS, startDataMarket } from '#tests/market/data';
import { API, admin, startMarket } from '#tests/market/market';
import { startService } from '#tests/service';
import { setEnv } from '#tests/support';
import { createDataChannel } from './channel.ts';
import { createDataKeyChecks, dataKeyGate } from './key-check.ts';

test('a package passes the review with a key that is good and opens what it asks for', async (t) => {
  // Clears the setting, so that the default applies whatever the surrounding environment says. It
  // is set to `0` further down.
  setEnv(t, { MARKET_REQUIRE_DATA_KEY: undefined });
  const data = await startService(t, 'data', { DATA_ADMIN_TOKEN: dataAdmin['x-data-admin'] });
  const upstream = { base: data.url, token: dataAdmin['x-data-admin'] };
  const checks = createDataKeyChecks(createDataChannel(upstream));
  const issue = async (appId: string, kind = 'app') => {
    const { body } = await data.send('POST', '/data/v1/keys', { appId, kind, dataScopes: [PUMPS] }, dataAdmin);
    return body.data.keyId as string;
  };
  // One key for the app itself, one system key of another app, and one that is revoked before the
  // checks begin.
  const [own, system, gone] = [await issue('pump-a'), await issue('tools', 'system'), await issue('pump-b')];
  await data.send('POST', `/data/v1/keys/${gone}/revoke`, {}, dataAdmin);
  const gate = async (dataKeyId: string, requestedScopes: unknown, appId = 'pump-a') => {
    const { id, ok, detail } = await checks.dataKeyGateForMeta({ appId, manifest: { dataKeyId, requestedScopes } });
    assert.equal(id, 'data_key');
    return [ok, detail];
  };
  const fans = { ...PUMPS, deviceType: 'fan' };
  assert.deepEqual(await gate(own, [PUMPS]), [true, `KEY ${own}（app）有效，范围覆盖`]);
  // The system key belongs to `tools` and still passes for `pump-a`, whereas the app key of
  // `pump-a` fails for `pump-c` further down.
  assert.deepEqual(await gate(system, undefined), [true, `KEY ${system}（system）有效`]);
  // Differs from the granted scope in the device type alone, and the detail names the scope that
  // isn't covered.
  assert.deepEqual(await gate(own, [fans]), [
    false,
    `应用 KEY 不可用：scope_not_covered；未覆盖 ${JSON.stringify([fans])}`,
  ]);
  assert.deepEqual(await gate(own, [], 'pump-c'), [false, '应用 KEY 不可用：app_mismatch']);
  assert.deepEqual(await gate(gone, [PUMPS], 'pump-b'), [false, '应用 KEY 不可用：key_revoked']);
  assert.deepEqual(await gate('k_none', []), [false, '数据服务没有这把 KEY：k_none']);

  const unnamed = '应用声明了数据范围，但清单没有 dataKeyId';
  const free = '应用未声明数据范围（或本实例未强制），不适用';
  // Scopes written as an object rather than a list also count as declared, so the missing key id
  // fails the gate. An empty list declares nothing and passes.
  assert.deepEqual(await gate('', { systems: ['BAS'] }), [false, unnamed]);
  assert.deepEqual(await gate('', []), [true, free]);
  // The same checks object follows the new value, so the setting is read when a package is
  // checked, not when the object is created. The scopes are declared this time, and the gate
  // passes all the same.
  setEnv(t, { MARKET_REQUIRE_DATA_KEY: '0' });
  assert.deepEqual(await gate('', [PUMPS]), [true, free]);

  const alone = createDataKeyChecks(createDataChannel({ ...upstream, token: '' }));
  assert.equal(alone.requireDataKey(), false);
  // An unconfigured channel gives a result with a reason here instead of a thrown refusal.
  assert.equal((await alone.validateDataKey('pump-a', own)).reason, 'data_not_configured');
  await data.kill();
  // The key was good a moment ago, so the missing service is the sole cause of this failure. It
  // too arrives as a result, which the gate turns into a detail for the reviewer.
  const silent = dataKeyGate(await checks.validateDataKey('pump-a', own));
  assert.equal(silent.ok, false);
  assert.match(silent.detail, /^数据服务不可达：/);
});

test('the requests of users go to the data service and its answers come back as they are', async (t) => {
  const { market, data, approver } = await startDataMarket(t);
  const client = await data.send('POST', '/data/v1/keys', { appId: 'client', kind: 'dev' }, dataAdmin);
  const headers = { 'x-data-api-key': client.body.data.key, 'x-user-email': 'li@example.com' };
  const wish = { system: 'BAS', category: 'level', purpose: '查看泵房水位', days: 30 };
  const file = async () => (await data.send('POST', '/data/v1/requests', wish, headers)).body.data.id;
  const [first, second] = [await file(), await file()];

  const listed = await market.get(`${API}/data-requests`, approver);
  // The market's reply must equal the one the data service gives its administrator, wrapper
  // included.
  assert.deepEqual(listed.body, (await data.get('/data/v1/requests', dataAdmin)).body);
  assert.equal(listed.body.data.count, 2);
  const decide = (id: string, decision: string, body?: object) =>
    market.send('POST', `${API}/data-requests/${id}/${decision}`, body, approver);
  assert.equal((await decide(first, 'approve')).status, 200);
  assert.equal((await decide(second, 'reject', { reason: '用途不明' })).status, 200);
  // An id the data service doesn't know comes back with its own status and reason.
  const unknown = await decide('none', 'approve');
  assert.deepEqual([unknown.status, unknown.body.reason], [404, 'request_not_found']);
  const { requests } = (await market.get(`${API}/data-requests`, approver)).body.data;
  // Looked up by id, so the order of the list doesn't matter.
  const decided = new Map(requests.map((one: { id: string }) => [one.id, one]));
  assert.partialDeepStrictEqual(decided.get(first), { status: 'approved', decidedBy: 'data' });
  assert.partialDeepStrictEqual(decided.get(second), { status: 'rejected', reason: '用途不明' });
});

test('whoever decides about data learns under which name', async (t) => {
  const market = await startMarket(t);
  const { headers } = await market.person('li@example.com', { data: 'viewer' });
  const me = async (who: Record<string, string>) => (await market.get(`${API}/data-approval/me`, who)).body;
  assert.deepEqual((await me(headers)).actor, { name: 'li', roleLabel: '数据查看', level: 'viewer', admin: false });
  // The administrator's headers belong to no person, so a general name is shown.
  assert.deepEqual((await me(admin)).actor, { name: '管理员', roleLabel: '管理员', level: 'admin', admin: true });
  assert.equal((await me({})).error, 'login_required');
});
