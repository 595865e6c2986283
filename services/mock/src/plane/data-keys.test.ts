/*
 * Checks over HTTP how keys and grants are issued, changed and withdrawn, and what a key then
 * opens. Most tests start a gateway with an administrator token, make their changes with the ADMIN
 * header and read the effect through /dataauth/verify or a capability call. Refused requests are
 * also checked on disk: the directory var/dataauth must not come into being. Each test has a
 * gateway of its own, so keys and grants don't carry over.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startEngine } from '#tests/doubles/engine';
import { startGateway } from '#tests/gateway';

/**
 * Counts only on a gateway started with the same DATA_AUTH_ADMIN_TOKEN; the first test sends it to
 * one that has none and expects a refusal.
 */
const ADMIN = { 'x-data-auth-admin': 'admin-secret' };
/**
 * A valid scope that reads as "BAS/pump [*] read". Tests narrow it or set it beside a faulty one.
 */
const PUMPS = { system: 'BAS', deviceType: 'pump', dataDomains: ['*'], access: 'read' };
const PUMP = 'S0708QR-DUV-03-04';

test('only an administrator sees or changes keys and grants', async (t) => {
  const gateway = await startGateway(t); // without a service token, so that no header can pass for one
  const routes: [string, string][] = [
    ['POST', '/dataauth/keys'],
    ['GET', '/dataauth/keys'],
    ['POST', '/dataauth/keys/k_1/revoke'],
    ['POST', '/dataauth/keys/k_1/rotate'],
    ['GET', '/dataauth/grants'],
    ['POST', '/dataauth/grants'],
    ['GET', '/apps/pump-card/grants'],
    ['POST', '/apps/pump-card/grants'],
    ['DELETE', '/apps/pump-card/grants/g_1'],
  ];
  for (const [method, target] of routes) {
    // The body names an app and a valid node, so that 403 is owed to the missing rights and not to
    // a bad request.
    const body = method === 'POST' ? { appId: 'pump-card', nodes: [PUMPS] } : undefined;
    // No header, an empty one and a filled one. The empty one matters where no token is set, since
    // empty must not be taken as equal to unset.
    for (const headers of [{}, { 'x-data-auth-admin': '' }, ADMIN]) {
      const reply = await gateway.send(method, target, body, headers);
      assert.deepEqual([reply.status, reply.body.reason], [403, 'admin_required'], `${method} ${target}`);
    }
  }
  assert.equal(fs.existsSync(path.join(gateway.install, 'var', 'dataauth')), false);
});

test('a key is issued, replaced and revoked', async (t) => {
  const gateway = await startGateway(t, { DATA_AUTH_ADMIN_TOKEN: 'admin-secret' });
  const ask = (method: string, target: string, body?: object) => gateway.send(method, target, body, ADMIN);
  // Shows what a key is worth now: the text of its scopes, or the reason why it is refused.
  const verify = async (key: string) => {
    const { body } = await gateway.get('/dataauth/verify', { 'x-data-api-key': key });
    return body.reason ?? body.data.scopeText;
  };
  // Zero days means no end: readRequest turns 0 into null, and the key comes back with expiresAt
  // null.
  const issued = (await ask('POST', '/dataauth/keys', { appId: 'pump-card', dataScopes: [PUMPS], ttlDays: 0 })).body
    .data;
  assert.deepEqual([issued.keyShownOnce, issued.createdBy, issued.expiresAt], [true, 'admin-token', null]);
  assert.equal(await verify(issued.key), 'BAS/pump [*] read');

  // The key itself isn't touched. A new grant for its app narrows it from all domains to level, so
  // rights are looked up at use and not frozen in the key.
  const narrower = { ...PUMPS, dataDomains: ['level'] };
  const grant = (await ask('POST', '/dataauth/grants', { appId: 'pump-card', dataScopes: [narrower] })).body.data;
  assert.match(grant.grantId, /^g_[0-9a-f]{18}$/);
  assert.equal(await verify(issued.key), 'BAS/pump [level] read');

  // With an hour of grace the old and the new key both work, and both have the narrowed scope.
  const next = (await ask('POST', `/dataauth/keys/${issued.keyId}/rotate`, { graceHours: 1 })).body.data;
  assert.deepEqual([await verify(issued.key), await verify(next.key)], Array(2).fill('BAS/pump [level] read'));
  // Revoking takes effect at once, and a revoked key can't be brought back by rotating it: that is
  // a 409, while an unknown key is a 404.
  await ask('POST', `/dataauth/keys/${next.keyId}/revoke`, { reason: 'lost' });
  assert.equal(await verify(next.key), 'key_revoked');
  const again = await ask('POST', `/dataauth/keys/${next.keyId}/rotate`, {});
  assert.deepEqual([again.status, again.body.reason], [409, 'key_revoked']);
  for (const what of ['rotate', 'revoke'])
    assert.equal((await ask('POST', `/dataauth/keys/k_0/${what}`, {})).status, 404);

  // The first key is still in its grace period and the second is revoked. Sorting makes the check
  // independent of the list's order.
  const list = await ask('GET', '/dataauth/keys?appId=pump-card');
  assert.deepEqual(list.body.data.keys.map(({ status }: { status: string }) => status).sort(), ['revoked', 'rotating']);
  // Neither the stored hash nor a key in clear may leave through the list.
  assert.ok(!/keyHash|qzkey_/.test(JSON.stringify(list.body)));
  // Two, although only the narrower grant is in force, because this route tells the history.
  assert.equal((await ask('GET', '/dataauth/grants?status=active')).body.data.count, 2);
});

test('what is malformed is refused before anything is written', async (t) => {
  const gateway = await startGateway(t, { DATA_AUTH_ADMIN_TOKEN: 'admin-secret' });
  const app = { appId: 'pump-card' };
  // The faulty scope stands behind a valid one, so checking only the first entry would let it
  // pass.
  const scoped = (scope: unknown) => ({ ...app, dataScopes: [PUMPS, scope] });
  const keys = '/dataauth/keys';
  // Each row is a path, a body and the reason and message expected with 400. The appId Pump_Card
  // gets issue_failed instead of bad_request because it passes the check of the request and is
  // refused only while the key is issued.
  const cases: [string, object, string, string][] = [
    [keys, {}, 'bad_request', 'appId 必填'],
    [keys, { ...app, dataScopes: [] }, 'bad_request', 'dataScopes 必须是非空数组'],
    [keys, scoped('BAS'), 'bad_request', 'dataScopes 每项必须是对象'],
    [keys, scoped({ system: 'B'.repeat(25) }), 'bad_request', `system 不合法：${'B'.repeat(25)}`],
    [keys, scoped({ deviceType: 'a/b' }), 'bad_request', 'deviceType 不合法：a/b'],
    [keys, scoped({ dataDomains: [] }), 'bad_request', 'dataDomains 必须是非空数组'],
    [keys, scoped({ access: 'all' }), 'bad_request', 'access 只能是 read|write|*：all'],
    [keys, { appId: 'Pump_Card' }, 'issue_failed', 'appId 不合法：Pump_Card'],
    ['/dataauth/grants', { ...app, expiresAt: 'soon' }, 'bad_request', 'expiresAt 不是有效的时间：soon'],
    ['/apps/pump-card/grants', { nodes: [] }, 'bad_request', '至少要勾一个数据域节点'],
    ['/apps/pump-card/grants', { nodes: [{ system: 'BAS' }] }, 'bad_request', '勾选的节点没有有效数据域'],
    ['/apps/pump-card/grants', { nodes: [PUMPS], expiresAt: 7 }, 'bad_request', 'expiresAt 不是有效的时间：7'],
  ];
  for (const [target, body, reason, message] of cases) {
    const reply = await gateway.send('POST', target, body, ADMIN);
    assert.deepEqual([reply.status, reply.body], [400, { code: 400, reason, message }]);
  }
  // Holds for all the rows together: one that wrote before it refused would have left the
  // directory behind.
  assert.equal(fs.existsSync(path.join(gateway.install, 'var', 'dataauth')), false);
});

test('an app is granted nodes of the catalogue, shows what it used of them, and loses all with the grant', async (t) => {
  const engine = await startEngine(t, { device: PUMP });
  const gateway = await startGateway(t, { DATA_AUTH_ADMIN_TOKEN: 'admin-secret', ENGINE_BASE: engine.url });
  const usage = async () => (await gateway.get('/catalog/apps/pump-card/usage')).body.data;
  assert.equal((await usage()).note, '该应用还没有有效授权');
  const node = (...dataDomains: string[]) => ({ system: 'BAS', deviceType: 'pump', dataDomains });
  // The read nodes overlap in level, which must appear once in the merged scope: runStatus, level,
  // current, fault. The write node stays a scope of its own, so control doesn't become readable
  // through it.
  const nodes = [
    node('runStatus', 'level'),
    node('current', 'level'),
    { ...node('control'), access: 'write' },
    node('fault'),
  ];
  const granted = await gateway.send('POST', '/apps/pump-card/grants', { nodes }, ADMIN);
  assert.equal(granted.status, 201);
  const { grant, key } = granted.body.data;
  assert.equal(grant.scopeText, 'BAS/pump [runStatus,level,current,fault] read；BAS/pump [control] write');

  // Without a device the field is undefined and JSON leaves it out.
  const call = (capId: string, deviceCode?: string) =>
    gateway.send('POST', '/cap/invoke', { capId, params: { deviceCode } }, { 'x-data-api-key': key });
  // Each call is awaited before the next, so the replies stand in this order: two reads within the
  // grant, one outside it, and a write that is allowed but held for approval.
  const replies = [
    await call('device.list'),
    await call('device.get_properties', PUMP),
    await call('device.get_attributes', PUMP),
    await call('device.set_property', PUMP),
  ];
  assert.deepEqual(
    replies.map(({ status, body }) => [status, body.reason]),
    [
      [200, undefined],
      [200, undefined],
      [403, 'out_of_scope'],
      [202, undefined],
    ],
  );
  // Of the four requests, usage shows two as calls and one as denied.
  const { nodes: used, calls, denied, grantCount, lastUsedAt } = await usage();
  assert.deepEqual([calls, denied, grantCount], [2, 1, 2]);
  assert.ok(Date.parse(lastUsedAt) > Date.now() - 60_000);
  assert.deepEqual(used[0], {
    system: 'BAS',
    deviceType: 'pump',
    dataDomain: 'runStatus',
    calls: 1,
    denied: 0,
    granted: true,
  });
  // A domain that was never granted is listed too once a call was refused over it, so one can see
  // what the app lacks.
  const refused = used.find(({ dataDomain }: { dataDomain: string }) => dataDomain === 'attributes');
  assert.deepEqual([refused.denied, refused.granted], [1, false]);

  // Withdrawing the grant revokes the key issued with it, so even device.list fails afterwards. A
  // second withdrawal finds nothing and gets 404.
  const revoke = () => gateway.send('DELETE', `/apps/pump-card/grants/${grant.grantId}`, undefined, ADMIN);
  assert.deepEqual((await revoke()).body.data.revokedKeys, [granted.body.data.keyId]);
  assert.equal((await call('device.list')).body.reason, 'key_revoked');
  assert.equal((await revoke()).status, 404);
  const left = (await gateway.get('/apps/pump-card/grants', ADMIN)).body.data;
  // One grant remains, but no key through which it could be used.
  assert.deepEqual([left.grants.length, left.keys], [1, []]);
});

test('a development key opens what nobody decided about, and no more', async (t) => {
  const gateway = await startGateway(t, { DATA_AUTH_ADMIN_TOKEN: 'admin-secret' });
  // Issues a new development key on every call and reads back its scopes.
  const scopeOf = async (appId: string) => {
    const { key, createdBy } = (await gateway.send('POST', `/dataauth/devkey?appId=${appId}`)).body.data;
    assert.equal(createdBy, 'devkey');
    return (await gateway.get('/dataauth/verify', { 'x-data-api-key': key })).body.data.scopeText;
  };
  // Asked twice because the first key must not count as a decision about the app: the second still
  // reads everything.
  assert.deepEqual([await scopeOf('fan-card'), await scopeOf('fan-card')], ['*/* [*] read', '*/* [*] read']);
  // Once an administrator has granted something, new development keys get just that.
  await gateway.send('POST', '/dataauth/grants', { appId: 'fan-card', dataScopes: [PUMPS] }, ADMIN);
  assert.equal(await scopeOf('fan-card'), 'BAS/pump [*] read');

  const closed = await startGateway(t, { DATA_DISABLE_DEVKEY: '1' });
  assert.equal((await closed.send('POST', '/dataauth/devkey')).body.reason, 'devkey_disabled');
});
