/*
 * Exercises saving, switching and deleting service profiles through a gateway, with scripted data
 * services that check keys. The tests post changes to /config/services, then compare the answer,
 * the stored file and the server that the next data request reaches. A save has its key checked
 * before anything is written, and several tests depend on what happens during or after that check.
 * Secrets may be in the file but not in the answers.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { startUpstream, type Upstream, type UpstreamRequest } from '#tests/doubles/upstream';
import { startGateway, type TestGateway } from '#tests/gateway';

const KEY_A = 'qzkey_a_demo_01';
const KEY_B = 'qzkey_b_demo_02';

/**
 * The me route echoes the name and the key it received, so a reply tells which server was asked
 * and with which key.
 */
async function startDataService(t: TestContext, name = ''): Promise<Upstream> {
  return startUpstream(t, {
    'GET /data/v1/me': ({ headers }) => ({ body: { data: `${name} ${headers['x-data-api-key']}` } }),
    'GET /data/v1/grants/me': ({ headers }: UpstreamRequest) => {
      const key = headers['x-data-api-key'];
      // The two failures differ for saveProfile: a 403 refuses the save, while a 404 only means
      // that no data was granted yet, and the key is stored.
      if (key === 'qzkey_revoked') return { status: 403, body: { reason: 'key_revoked', message: 'KEY 已被吊销' } };
      if (key === 'qzkey_new') return { status: 404, body: { reason: 'no_grant', message: '还没有数据授权' } };
      return { body: { code: 0, data: { appId: 'demo', environmentId: 'site' } } };
    },
  });
}

/**
 * The HTTP status is put in last, so it wins over a field of the same name in the body.
 */
const post = async (gateway: TestGateway, body: object) => {
  const reply = await gateway.send('POST', '/config/services', body);
  return { ...reply.body, status: reply.status };
};

const stored = (gateway: TestGateway) =>
  JSON.parse(fs.readFileSync(path.join(gateway.userData, 'config/services.json'), 'utf8'));

test('each project keeps its own key, whichever profile is active', async (t) => {
  const data = await startDataService(t);
  const gateway = await startGateway(t);
  // The same object serves as the request and later as the expected stored data, apart from what
  // the move changes.
  const a = { base: data.url, apiKey: KEY_A, adminToken: 'admin-a' };
  const env = { base: 'http://127.0.0.1:8095/', token: 'token-a' };
  const first = await post(gateway, { name: 'site-a', systemKeyId: 'k_1a2b3c', data: a, env });
  assert.deepEqual(first.keyCheck, { ok: true, status: 200, appId: 'demo', environmentId: 'site' });
  assert.equal(first.data.activeProfile, 'site-a');

  // A created profile begins empty and is active at once.
  const created = await post(gateway, { action: 'create', name: 'site-b', data: { base: data.url } });
  // With create, merge gets no stored profile to start from, so nothing is taken over from site-a.
  // A missing key is reported but doesn't prevent the save.
  assert.deepEqual([created.data.activeProfile, created.keyCheck.reason], ['site-b', 'missing']);
  const empty = { base: data.url, apiKey: '', adminToken: '' };
  assert.deepEqual(stored(gateway).profiles['site-b'].data, empty);
  // Names no profile, so the key goes to the active one, site-b.
  await post(gateway, { data: { apiKey: KEY_B } });

  // Saving the other one starts from what is stored there.
  const elsewhere = await startDataService(t);
  // An empty key means unchanged, since the page never gets to see the stored one. Naming a
  // profile without activate leaves site-b active.
  const moved = await post(gateway, { profile: 'site-a', data: { base: elsewhere.url, apiKey: '' } });
  assert.equal(moved.data.activeProfile, 'site-b');
  // The new server was asked once, with the key stored for site-a, so the check covers the merged
  // profile and not just the fields sent.
  assert.deepEqual(
    elsewhere.requests.map(({ headers }) => headers['x-data-api-key']),
    [KEY_A],
  );
  // keyFromMarket is false since the first save, which sent a key; the move kept it. The
  // environment address lost its trailing slash when it was saved.
  assert.deepEqual(stored(gateway).profiles['site-a'], {
    environmentId: 'site-a',
    systemKeyId: 'k_1a2b3c',
    data: { ...a, base: elsewhere.url, keyFromMarket: false },
    center: { base: '' },
    env: { base: 'http://127.0.0.1:8095', token: 'token-a' },
  });

  // A new name begins at the servers in use, without their keys.
  await post(gateway, { profile: 'site-a', activate: true });
  // site-a is active again, so site-c takes over its data and environment addresses, while the key
  // and both tokens start empty.
  await post(gateway, { profile: 'site-c', center: { base: 'http://market.example' } });
  assert.deepEqual(stored(gateway).profiles['site-c'], {
    environmentId: 'site-c',
    systemKeyId: '',
    data: { ...empty, base: elsewhere.url },
    center: { base: 'http://market.example' },
    env: { base: 'http://127.0.0.1:8095', token: '' },
  });

  const shown = JSON.stringify([first, created, moved, await gateway.get('/config/services')]);
  for (const secret of [KEY_A, KEY_B, 'admin-a', 'token-a']) assert.ok(!shown.includes(secret), secret);
});

test('the next request after a switch goes to the other project', async (t) => {
  const [a, b] = [await startDataService(t, 'a'), await startDataService(t, 'b')];
  // As a desktop start hands them over: the active profile's own values, and one that an operator chose.
  const gateway = await startGateway(t, { DATA_BASE: `${a.url}/`, DATA_APIKEY: KEY_A, ENV_BASE: 'http://127.0.0.1:7' });
  // site-b is created first, so that site-a is the active one when the switch begins.
  await post(gateway, { action: 'create', name: 'site-b', data: { base: b.url, apiKey: KEY_B } });
  await post(gateway, { action: 'create', name: 'site-a', data: { base: a.url, apiKey: KEY_A } });
  const askData = async () => (await gateway.get('/data/v1/me')).body.data;
  assert.equal(await askData(), `a ${KEY_A}`);
  // Leaving site-a drops DATA_BASE and DATA_APIKEY, which only repeat its values; the trailing
  // slash makes no difference. site-a has no environment address, so ENV_BASE repeats nothing and
  // stays. The action is accepted in capitals and reported in lower case.
  const switched = await post(gateway, { action: 'SWITCH', name: 'site-b' });
  assert.deepEqual([switched.applied, switched.action, switched.data.data.base], [true, 'switch', b.url]);
  assert.equal(switched.data.env.base, 'http://127.0.0.1:7');
  assert.equal(await askData(), `b ${KEY_B}`);

  // Deleting the active profile makes the remaining one active, and the next request must already
  // go there.
  const deleted = await post(gateway, { action: 'delete', name: 'site-b' });
  assert.deepEqual([deleted.data.activeProfile, deleted.data.data.base], ['site-a', a.url]);
  assert.equal(await askData(), `a ${KEY_A}`);
  // Unlike an empty key, an empty address replaces the stored one.
  await post(gateway, { data: { base: '' } });
  assert.equal((await gateway.get('/services')).body.data.configured, false, 'an empty address clears it');
  const last = await post(gateway, { action: 'delete', name: 'site-a' });
  assert.equal(last.data.data.hasApiKey, false);
  assert.deepEqual(stored(gateway).profiles, {});
});

test('a switch does not wait for a key that is being checked, nor is it undone afterwards', async (t) => {
  const { url: base } = await startDataService(t);
  // One promise reports that the check has reached the slow server, the other holds its answer
  // back; together they fix the moment of the switch.
  const asked = Promise.withResolvers<void>();
  const release = Promise.withResolvers<void>();
  const slow = await startUpstream(t, {
    'GET /data/v1/grants/me': async () => {
      asked.resolve();
      await release.promise;
      return { body: { data: {} } };
    },
  });
  const gateway = await startGateway(t);
  await post(gateway, { action: 'create', name: 'site-a', data: { base } });
  await post(gateway, { action: 'create', name: 'site-b' });
  // Not awaited on purpose: the save for site-b hangs in its key check while the test goes on.
  const saved = post(gateway, { data: { base: slow.url, apiKey: KEY_B } });
  // By now the save has settled on site-b as its target. An earlier switch could have sent the key
  // to site-a.
  await asked.promise;
  assert.equal((await post(gateway, { action: 'switch', name: 'site-a' })).data.activeProfile, 'site-a');
  release.resolve();
  // The save finds site-a active where it had started with site-b, so it writes its profile
  // without activating it.
  assert.equal((await saved).data.activeProfile, 'site-a');
  const { profiles } = stored(gateway);
  // The key landed in the profile that was active when the save began, not in the one active when
  // it ended.
  assert.deepEqual([profiles['site-b'].data.apiKey, profiles['site-a'].data.apiKey], [KEY_B, '']);
});

test('a profile that breaks a rule or whose key is refused is not saved', async (t) => {
  const { url: base } = await startDataService(t);
  const gateway = await startGateway(t);
  await post(gateway, { name: 'site', data: { base, apiKey: KEY_A } });
  const before = stored(gateway);
  // Most requests break one rule, by default with status 400. An empty environmentId counts as
  // sent and fails, and "constructor" must not be found through the object's prototype. Delete
  // doesn't check the form of a name, so " x y " is trimmed and reported as absent.
  const cases: [request: object, message: string, status?: number][] = [
    [{ name: 'a' }, '档案名/工程标识只能是字母/数字/短横线（2-31 位）'],
    [{ name: '../x' }, '档案名/工程标识只能是字母/数字/短横线（2-31 位）'],
    [{ environmentId: '' }, 'environmentId 只能包含字母/数字/短横线（2-31 位）'],
    [{ data: { base: 'ftp://x' } }, 'data.base 必须是 http(s) 地址'],
    [{ data: { apiKey: 'k_123456' } }, 'DataAPIKEY 形如 qzkey_<env>_<app>_<hex>'],
    [{ center: { base: 'http:///' } }, 'center.base 必须是 http(s) 地址'],
    [{ systemKeyId: KEY_A }, '系统 KEY 要填 keyId（形如 k_1a2b3c4d5e6f7890），不是明文 KEY'],
    [{ env: { base: 'host:1' } }, 'env.base 必须是 http(s) 地址'],
    [{ action: 'create', name: 'next', requireKey: true }, '还没填 DataAPIKEY'],
    [{ action: 'create' }, '档案名/工程标识只能是字母/数字/短横线（2-31 位）'],
    [{ data: { apiKey: 'qzkey_revoked' } }, 'DataAPIKEY 校验失败（HTTP 403 · key_revoked）'],
    [{ action: 'switch', name: 'x y' }, '档案名只能是字母/数字/短横线（2-31 位）'],
    [{ action: 'switch', name: 'constructor' }, '档案不存在：constructor', 404],
    [{ action: 'delete', name: ' x y ' }, '档案不存在：x y', 404],
  ];
  for (const [request, message, status = 400] of cases) {
    const reply = await post(gateway, request);
    // The code in the body is 4000 plus the HTTP status, for example 4404 for a profile that does
    // not exist.
    assert.deepEqual([reply.status, reply.code, reply.message], [status, 4000 + status, message]);
  }
  // Compared once after all cases, so a single refused request that wrote something would show
  // here.
  assert.deepEqual(stored(gateway), before);

  // A server that can't be reached says nothing about the key: ok is null instead of false, and
  // the profile is saved.
  const untried = await post(gateway, { data: { base: 'http://127.0.0.1:9' } });
  assert.deepEqual([untried.code, untried.keyCheck.ok, untried.keyCheck.reason], [0, null, 'unreachable']);
  // An action that the gateway doesn't know is handled as a save. The 404 makes ok false, yet the
  // key is stored.
  const ungranted = await post(gateway, { action: 'rename', data: { base, apiKey: 'qzkey_new' } });
  assert.deepEqual([ungranted.code, ungranted.keyCheck.ok, ungranted.keyCheck.status], [0, false, 404]);
  assert.equal(stored(gateway).profiles.site.data.apiKey, 'qzkey_new');
});

test('a damaged services file is kept beside the one that replaces it', async (t) => {
  const gateway = await startGateway(t);
  const folder = path.join(gateway.userData, 'config');
  fs.mkdirSync(folder, { recursive: true });
  fs.writeFileSync(path.join(folder, 'services.json'), '{"active": "a"');
  // Unreadable JSON must read as nothing configured, not as an error, so that the settings can
  // still be opened and saved.
  assert.equal((await gateway.get('/config/services')).body.data.configured, false);
  // Saving is what replaces the file; the damaged one has to survive under a name of its own.
  await post(gateway, { name: 'site' });
  assert.ok(fs.readdirSync(folder).some((name) => name.startsWith('services.json.damaged-')));
  assert.equal(fs.statSync(path.join(folder, 'services.json')).mode & 0o777, 0o600);
});
