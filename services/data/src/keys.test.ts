/*
 * Drives the key routes over HTTP as an administrator: issuing, showing the base key, validating,
 * revoking and listing. Issuing a key also replaces what its app was granted, so the tests look
 * past the reply at what a request left behind, in the grants file or in what the app can still
 * do. Within a test the requests build on one another, because later checks read the keys and
 * grants that earlier ones made.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { until } from '#tests/support';
import { admin, READ_ALL, startData } from './data-service.fixture.ts';

const KEYS = '/data/v1/keys';

test('a wrong request issues nothing and grants nothing', async (t) => {
  const service = await startData(t);
  const sound = { appId: 'pump-card', dataScopes: READ_ALL };
  // Each change is laid over a sound request, so only the named field can cause the refusal. A dev
  // key may leave its data scopes out, but a text in their place is still refused. The list of 65
  // is one over the limit.
  const cases: [object, string, string?][] = [
    [{ appId: ' ' }, 'appId_required'],
    [{ appId: 'Pump_Card' }, 'bad_app_id', 'appId 不合法：Pump_Card'],
    [{ kind: 'root' }, 'bad_kind'],
    [{ dataScopes: [] }, 'dataScopes_required'],
    [{ kind: 'dev', dataScopes: 'all' }, 'dataScopes_required'],
    [{ apiScopes: '/data' }, 'bad_api_scopes'],
    [{ apiScopes: ['data/v1'] }, 'bad_scope', 'apiScopes 非法（需以 / 开头或 *）: data/v1'],
    [{ capabilityScopes: Array(65).fill('a') }, 'bad_capability_scopes'],
    [{ capabilityScopes: ['device.*', 'a/b'] }, 'bad_capability_scopes', 'capabilityScopes 非法：a/b'],
    [{ ttlDays: 'a month' }, 'bad_expiry'],
    [{ expiresAt: 5 }, 'bad_expiry'],
  ];
  for (const [change, reason, message] of cases) {
    const reply = await service.send('POST', KEYS, { ...sound, ...change }, admin);
    assert.deepEqual([reply.status, reply.body.reason], [400, reason], JSON.stringify(change));
    if (message) assert.equal(reply.body.message, message);
  }
  // The file is created with the first grant, so its absence shows that every refusal came before
  // anything was written.
  assert.deepEqual(fs.existsSync(path.join(service.folder, 'var/dataauth/grants.jsonl')), false);
  // A body that is valid JSON but no object is read as one without fields, so the first missing
  // field is what gets reported.
  for (const body of ['[]', 'null', '7']) {
    assert.equal((await service.send('POST', KEYS, body, admin)).body.reason, 'appId_required');
  }
});

test('a key that is over at birth doesn’t end what its app may do', async (t) => {
  const service = await startData(t);
  const { app } = await service.issue('pump-card');
  const sound = { appId: 'pump-card', dataScopes: READ_ALL };
  // Both ends lie in the past. The refusal has to come before the new grant replaces the old one,
  // or the app's first key would lose its access, which the last request checks.
  for (const end of [{ ttlDays: -3 }, { expiresAt: '2026-01-01' }]) {
    const reply = await service.send('POST', KEYS, { ...sound, ...end }, admin);
    assert.deepEqual([reply.status, reply.body.reason], [400, 'bad_expiry']);
  }
  assert.equal((await service.get('/data/v1/grants/me', app)).status, 200);
});

test('the key that every client begins with, and what it may do', async (t) => {
  const service = await startData(t);
  const market = await service.get(`${KEYS}/base`, admin);
  assert.deepEqual([market.status, market.body.reason], [404, 'base_key_disabled']);
  // The kind `BASE` is taken as `dev`, the label is cut from 80 characters to 60 without a
  // refusal, and the missing data scopes become reading of everything.
  const issued = await service.send('POST', KEYS, { appId: 'desktop', kind: 'BASE', label: 'x'.repeat(80) }, admin);
  const { key, keyId, kind, label, scopeText, record } = issued.body.data;
  assert.deepEqual([kind, label.length, scopeText, record.status], ['dev', 60, '*/* [*] read', 'active']);
  // The base key is a setting, so the service has to start again to know it. The key itself
  // outlives the restart.
  await service.restart({ DATA_BASE_KEY: key });
  const base = { environmentId: 'dev-cloud-gz', kind: 'dev', key, keyId, label };
  assert.deepEqual((await service.get(`${KEYS}/base`, admin)).body.data, { ...base, access: 'read' });
  // This issues a second key to the same app. The base key stays the same but now reports `write`,
  // because its access is read from the app's grant and not from the key.
  await service.issue('desktop', { kind: 'dev', dataScopes: [{ ...READ_ALL[0], access: 'write' }] });
  assert.deepEqual((await service.get(`${KEYS}/base`, admin)).body.data, { ...base, access: 'write' });
});

test('whether a key can be used, and what its app may touch', async (t) => {
  const service = await startData(t);
  const pumps = { system: 'BAS', deviceType: 'pump', dataDomains: ['realtimeProperties'], access: 'read' };
  const { keyId } = await service.issue('pump-card', { dataScopes: [pumps] });
  const system = await service.issue('platform', { kind: 'system' });
  const asked = (scopes: unknown) => `dataScopes=${encodeURIComponent(JSON.stringify(scopes))}`;
  const level = { system: 'BAS', deviceType: 'pump', dataDomains: ['level'] };
  const control = { ...level, dataDomains: ['control'], access: 'write' };
  // The grant on `realtimeProperties` covers `level` but not `control`. An empty list asks for
  // nothing and passes. With a wrong environment and an uncovered scope together, the environment
  // is the reason given. A system key is bound to no app, so naming another one does no harm.
  const cases: [string, string, string | null][] = [
    [keyId, '', null],
    [keyId, `appId=pump-card&${asked([level])}`, null],
    [keyId, asked([]), null],
    [keyId, asked([level, control]), 'scope_not_covered'],
    [keyId, 'appId=fan-card', 'app_mismatch'],
    [keyId, `envId=site-2&${asked([control])}`, 'env_mismatch'],
    [system.keyId, 'appId=fan-card', null],
  ];
  for (const [id, query, reason] of cases) {
    const { data } = (await service.get(`${KEYS}/${id}?${query}`, admin)).body;
    assert.deepEqual([data.valid, data.reason], [reason === null, reason], query);
    // Of the two scopes asked for, only the one that isn't covered is named.
    if (reason === 'scope_not_covered') assert.deepEqual(data.coverage.uncovered, [control]);
    assert.equal(data.checks.appBound, id === system.keyId ? null : reason !== 'app_mismatch');
  }
  assert.equal((await service.get(`${KEYS}/${keyId}?dataScopes={}`, admin)).body.reason, 'bad_data_scopes');
  const unknown = await service.get(`${KEYS}/k_none`, admin);
  assert.deepEqual([unknown.status, unknown.body.detail], [404, { valid: false, reason: 'key_not_found' }]);

  const times: string[] = [];
  for (const reason of ['lost', 'again']) {
    // Waits until the clock shows another millisecond, since two revocations within the same one
    // would carry equal times and fail the check on `times`.
    await until('another moment', () => new Date().toISOString() !== times.at(-1));
    const { status, body } = await service.send('POST', `${KEYS}/${keyId}/revoke`, { reason }, admin);
    assert.deepEqual([status, body.data.status], [200, 'revoked']);
    times.push(body.data.revokedAt);
  }
  // Revoking a key again is no error, and it records a new time.
  assert.equal(new Set(times).size, 2);
  const { reason, checks, key } = (await service.get(`${KEYS}/${keyId}`, admin)).body.data;
  assert.deepEqual([reason, checks.active, checks.revoked, 'keyHash' in key], ['key_revoked', false, true, false]);
  const listed = (await service.get(`${KEYS}?status=active`, admin)).body.data;
  // The revoked key drops out of the list of active ones, which leaves the system key alone.
  assert.deepEqual([listed.count, listed.keys[0].keyId], [1, system.keyId]);
});
