/*
 * Exercises how callers prove who they are: by an API key, by a short-lived token exchanged for
 * one, or by the header tokens of the administrative gates. Three tests start a whole service and
 * speak to it over HTTP, while the other two call the scope matcher and the token functions
 * directly. The HTTP tests run tables of cases in order against a service that keeps its state, so
 * a revocation or an appended ledger record counts for the requests after it.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { appendLine, readLines } from '#common';
import type { AccessLogEntry } from '#contracts/data-service';
import type { DataKeyRecord } from '#contracts/dataauth';
import { setEnv, tempDir } from '#tests/support';
import { admin, startData } from './data-service.fixture.ts';
import { issueDataToken, tokenSecret, verifyDataToken } from './data-token.ts';
import { apiScopeAllows } from './identity.ts';

const ME = '/data/v1/me';

test('callers are known by a key or a token, and by nothing that they merely say', async (t) => {
  const service = await startData(t);
  const { app, keyId } = await service.issue('pump-card', { apiScopes: ['/data/v1/*'] });
  const key = app['x-data-api-key'];
  // The exchange asks for 5000 seconds and is given 900, so a caller can't stretch a token's life
  // by asking.
  const exchanged = await service.send('POST', '/data/v1/token', { keyId, ttlSec: 5000 }, admin);
  const { token, expiresIn, environmentId, kind } = exchanged.body.data;
  assert.deepEqual([expiresIn, environmentId, kind], [900, 'dev-cloud-gz', 'app']);
  // Swaps the first character after the first dot for another. An `e` becomes `f` and anything
  // else becomes `e`, so the text is sure to change whatever was signed.
  const forged = token.replace(/\.(.)/, (_: string, first: string) => `.${first === 'e' ? 'f' : 'e'}`);
  // A malformed key gives 400, while one of the right form that nobody holds gives 401. The bad
  // key beside a good token must fail, because a key in its own header is taken first and nothing
  // falls back to `authorization`. The administrator's token names no app, so it is no identity
  // here either.
  const cases: [string, Record<string, string>, number, string | undefined][] = [
    ['a key in its header', app, 200, undefined],
    ['a key as bearer', { authorization: `bearer  ${key}` }, 200, undefined],
    ['a token', { authorization: `Bearer ${token}` }, 200, undefined],
    ['a token as a key', { authorization: `DataKey ${token}` }, 200, undefined],
    ['a bad key beside a good token', { 'x-data-api-key': 'x', authorization: `Bearer ${token}` }, 400, 'invalid_key'],
    ['a changed token', { authorization: `Bearer ${forged}` }, 401, 'token_invalid'],
    ['a claim', { 'x-app-id': 'pump-card' }, 401, 'unauthorized_app'],
    ['a key of nobody', { 'x-data-api-key': key.replace(/.{32}$/, '0'.repeat(32)) }, 401, 'unauthorized_app'],
    ['the administrator', admin, 401, 'unauthorized_app'],
  ];
  for (const [name, headers, status, reason] of cases) {
    const reply = await service.get(ME, headers);
    assert.deepEqual(
      [reply.status, reply.body.reason, reply.body.data?.keyId],
      [status, reason, reason ? undefined : keyId],
      name,
    );
  }
  const outside = await service.send('POST', '/cap/invoke', { capId: 'device.list' }, app);
  assert.deepEqual([outside.status, outside.body.detail], [403, { path: '/cap/invoke', allowed: ['/data/v1/*'] }]);

  // Revoking the key must end the token too, though its signature still holds, because the key
  // behind a token is looked up again at each request.
  await service.send('POST', `/data/v1/keys/${keyId}/revoke`, { reason: 'lost' }, admin);
  for (const headers of [app, { authorization: `Bearer ${token}` }] as Record<string, string>[]) {
    const { status, body } = await service.get(ME, headers);
    assert.deepEqual([status, body.reason, body.detail.keyId], [403, 'key_revoked', keyId]);
  }
  await service.get(`/data/v1/keys/${key}?token=${token}`, admin); // as somebody may who mistakes a key for its id
  // Both the access log and the printed output are searched, since the request above put the key
  // into the path and the token into the query.
  const log = fs.readFileSync(path.join(service.folder, 'var/data/access.jsonl'), 'utf8') + service.output.join('\n');
  for (const secret of [key, token, admin['x-data-admin']]) assert.ok(!log.includes(secret));
});

test('a key that has ended opens nothing, its app’s grant or not', async (t) => {
  const service = await startData(t);
  const { app, keyId } = await service.issue('monthly', { ttlDays: 30 });
  assert.equal((await service.get(ME, app)).status, 200);
  const file = path.join(service.folder, 'var/dataauth/keys.jsonl');
  // The last line for a key is the one in force, so a test can change the key by appending a copy,
  // and the running service takes it up without a restart.
  const record = readLines<DataKeyRecord>(file).at(-1)!;
  const days = (Date.parse(record.expiresAt!) - Date.parse(record.createdAt)) / 86_400_000;
  assert.equal(days, 30);
  const now = Date.now();
  const cases: [Partial<DataKeyRecord>, number, string | undefined][] = [
    [{ expiresAt: new Date(now - 1).toISOString() }, 403, 'key_expired'],
    [{ status: 'rotating', rotateGraceUntil: new Date(now - 1).toISOString() }, 403, 'key_grace_expired'],
    [{ status: 'rotating', rotateGraceUntil: new Date(now + 3_600_000).toISOString() }, 200, undefined],
    [{ envId: 'elsewhere' }, 403, 'env_mismatch'],
  ];
  // Each change is laid over the original record and not over the one before, so the cases don't
  // add up. That is why the key with an hour of grace left works again after two that had ended.
  for (const [change, status, reason] of cases) {
    appendLine(file, { ...record, ...change });
    const reply = await service.get(ME, app);
    assert.deepEqual([reply.status, reply.body.reason], [status, reason], JSON.stringify(change));
    // The exchange has to refuse for the same reason as the request itself, or an administrator
    // could draw a token from a key that has ended.
    const token = await service.send('POST', '/data/v1/token', { keyId }, admin);
    assert.deepEqual([token.status, token.body.reason], [status, reason], JSON.stringify(change));
  }
});

test('each gate opens to its own token, and stays shut where none is set', async (t) => {
  const open = await startData(t, {
    DATA_MARKET_TOKEN: 'market',
    DATA_INTERNAL_TOKEN: 'internal',
    DATA_BASE_KEY: 'base',
  });
  // An empty setting counts as no token at all, which shuts the gates of this second service.
  const closed = await startData(t, { DATA_ADMIN_TOKEN: '' });
  const market = { 'x-market-token': 'market' };
  const [keys, one, base, byApp] = ['keys', 'keys/k_1', 'keys/base', 'grants/by-app/a'].map(
    (path) => `/data/v1/${path}`,
  ) as [string, string, string, string];
  // A 404 for `keys/k_1` shows that the market token passed the gate and only the lookup failed.
  // The empty `x-data-admin` header on the closed service must not match the empty setting, hence
  // 503. The administrator's token doesn't open the internal gate.
  const cases: [typeof open, string, Record<string, string>, number, string | undefined][] = [
    [open, keys, {}, 403, 'admin_required'],
    [open, keys, { 'x-data-admin': 'admin' }, 403, 'admin_required'],
    [open, keys, market, 403, 'admin_required'],
    [open, keys, admin, 200, undefined],
    [open, one, {}, 403, 'admin_or_market_required'],
    [open, one, market, 404, 'key_not_found'],
    [open, base, { 'x-market-token': 'x' }, 401, 'market_token_required'],
    [open, base, market, 200, undefined],
    [open, byApp, admin, 401, 'internal_token_invalid'],
    [open, byApp, { 'x-data-internal': 'internal' }, 200, undefined],
    [closed, keys, { 'x-data-admin': '' }, 503, 'admin_disabled'],
    [closed, one, {}, 503, 'admin_disabled'],
    [closed, base, {}, 401, 'market_token_required'],
    [closed, byApp, {}, 503, 'internal_disabled'],
  ];
  for (const [service, target, headers, status, reason] of cases) {
    const reply = await service.get(target, headers);
    assert.deepEqual([reply.status, reply.body.reason], [status, reason], `${target} ${JSON.stringify(headers)}`);
  }
  // A refusal at a gate is logged with its status but with a null reason, which the reply alone
  // carries.
  const logged = readLines<AccessLogEntry>(path.join(open.folder, 'var/data/access.jsonl'));
  assert.deepEqual([logged[0]!.status, logged[0]!.reason], [403, null]);
});

test('a list of paths or capabilities', () => {
  // No list opens everything, while an empty list opens nothing. A star may stand for no
  // characters, and a dot is just a dot. For `a*b*b` against `ab`, the middle `b` uses up the text
  // to its end, so nothing is left for the last `b` and the match fails; `a-b-b` has one for each.
  const cases: [string[] | null, string, boolean][] = [
    [null, '/x', true],
    [[], '/x', false],
    [['*'], '', true],
    [['/data/v1/connectors/*'], '/data/v1/connectors/a/devices', true],
    [['/data/v1/connectors/*'], '/data/v1/connectors', false],
    [['device.get_*'], 'device.get_', true],
    [['device.get_*'], 'device_get_properties', false],
    [['a*b*b'], 'ab', false],
    [['a*b*b'], 'a-b-b', true],
    [['.*'], 'x', false],
  ];
  for (const [patterns, value, allowed] of cases)
    assert.equal(apiScopeAllows(patterns, value), allowed, `${patterns} ${value}`);
});

test('a token is good until its last second, in its own form and under its own secret', (t) => {
  const folder = tempDir(t);
  // With the variable unset, the secret comes from the file in `DATA_DIR`. Its content here is too
  // short to be used, so it is replaced by 64 hex digits.
  setEnv(t, { DATA_DIR: folder, DATA_TOKEN_SECRET: undefined });
  const file = path.join(folder, 'token-secret');
  fs.writeFileSync(file, 'too short');
  // The odd 500 ms show that issuing rounds down to whole seconds: 1,800,000,000 plus 30 gives the
  // end asserted below. So `now + 29_499` is the last good millisecond and `now + 29_500` is
  // already too late.
  const now = 1_800_000_000_500;
  const { token, expiresAt } = issueDataToken({ keyId: 'k_1', appId: 'a1', envId: 'e1', ttlSec: 30, now });
  assert.equal(expiresAt, new Date(1_800_000_030_000).toISOString());
  assert.match(fs.readFileSync(file, 'utf8'), /^[0-9a-f]{64}\n$/);
  // The mask drops the file type bits and leaves the permissions, which must let only the owner
  // read and write.
  assert.equal(fs.statSync(file).mode & 0o777, 0o600);
  assert.equal(tokenSecret(), fs.readFileSync(file, 'utf8').trim());
  assert.equal(verifyDataToken(` ${token} `, now + 29_499).keyId, 'k_1');
  const cases: [string, string][] = [
    [token, 'token 已过期，请重新换取'],
    ['qztoken', '不是有效的数据 token'],
    [`${token}.x`, 'token 形态不合法'],
    [token.replace('_v1', '_v2'), 'token 形态不合法'],
    [token.slice(0, -1), 'token 签名校验失败'],
  ];
  // Every text is checked at the moment the token ends, yet the changed ones fail for their form
  // or signature. The end is therefore looked at last, and only a genuine token is told that it
  // has expired.
  for (const [text, message] of cases) assert.throws(() => verifyDataToken(text, now + 29_500), { message });
  // The secret is read again at each use, so the variable takes over from the file at once and
  // what was signed before no longer verifies.
  setEnv(t, { DATA_TOKEN_SECRET: 'another' });
  assert.throws(() => verifyDataToken(token, now), { message: 'token 签名校验失败' });
});
