/*
 * Plays the life of an app's data key through the gateway's HTTP routes: asking, withdrawing,
 * approval, writing back and reading. The first test runs against a market that keeps requests and
 * keys, the next two against an upstream with canned replies, so that refusals, broken answers and
 * a deletion in mid-request can be staged. Results are checked both in the replies and in the
 * files of the app's folder. The last test calls the digest function directly.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startDataService } from '#tests/doubles/data-service';
import { startUpstream, type UpstreamReply } from '#tests/doubles/upstream';
import { freePort } from '#tests/support';
import { readJsonIn, startPublisher, writeApp } from '../apps.fixture.ts';
import { scopeDigest } from './key-write-back.ts';

const PUMP = 'K0801AB-DUV-01-02';
const SCOPES = [{ system: 'BAS', deviceType: 'GPS', dataDomains: ['realtimeProperties'], access: 'read' }];
/**
 * The foreign `appId` is there on purpose: the filed request must carry the app's own identity
 * instead.
 */
const WISH = { dataScopes: SCOPES, purpose: '泵房值守页面要显示水位', contact: '张工', appId: 'somebody-elses' };

test('a developer asks for an app’s key, gets it approved, and the app reads under it', async (t) => {
  const data = await startDataService(t);
  const env = { DATA_BASE: data.url, DATA_APIKEY: data.issue('client', [PUMP], 'dev').key };
  const { gateway, market, signIn } = await startPublisher(t, env, { data });
  const folder = writeApp(gateway, 'pump', { 'app.json': { name: '水泵', version: '1.0.0' } });
  // The folder is called 'pump' but the identity is 'pump-a', so the assertions below can tell
  // which of the two was sent to the market.
  writeApp(gateway, 'pump', { 'adopted.json': { appId: 'pump-a', version: '0.0.1' } });
  const ask = async (method: string, place = '', body?: unknown) => {
    const reply = await gateway.send(method, `/apps/pump/data-key${place}`, body);
    return { status: reply.status, ...reply.body };
  };
  // Puts status, `written` and the warning codes in one flat list, so that a warning nobody
  // expected fails the comparison too.
  const state = async () => {
    const { status, written, warnings } = (await ask('GET')).data;
    return [status, written, ...warnings.map(({ code }: { code: string }) => code)];
  };
  assert.deepEqual(await state(), ['none', false]);
  // The market judges the purpose. Its 400 reaches the page as it is, because `relay` throws only
  // when no answer could be had.
  const short = await ask('POST', '/requests', { ...WISH, purpose: '看看' });
  assert.deepEqual([short.status, short.error], [400, 'purpose_too_short']);
  const filed = await ask('POST', '/requests', WISH);
  assert.deepEqual([filed.status, filed.request.appId], [201, 'pump-a'], 'for this app, whatever the page says');
  assert.deepEqual(await state(), ['pending', false]);
  assert.equal((await ask('POST', `/requests/${filed.request.id}/withdraw`)).request.status, 'withdrawn');
  // Withdrawing twice is a conflict, and the market's 409 is passed on rather than turned into a
  // 503.
  assert.equal((await ask('POST', `/requests/${filed.request.id}/withdraw`)).status, 409);

  const { request } = await ask('POST', '/requests', WISH);
  // A pending request is no error for a refresh: it answers with a reason and writes nothing.
  const waiting = await ask('POST', '/refresh');
  assert.deepEqual(waiting.data, { written: false, reason: 'pending', status: 'pending', keyId: null });
  const { keyId } = market.keys.approve(request.id, [PUMP]);
  // Approval in the market alone doesn't touch the folder, hence `written` is false until the
  // refresh below.
  assert.deepEqual(await state(), ['approved', false, 'not_written']);
  const { data: written } = await ask('POST', '/refresh');
  assert.deepEqual([written.written, written.keyId, written.request.id], [true, keyId, request.id]);
  // The whole manifest is compared, which shows that writing back adds `dataKeyId` and keeps the
  // other fields.
  assert.deepEqual(readJsonIn(gateway, 'pump'), { name: '水泵', version: '1.0.0', dataKeyId: keyId });
  const { approvedBy, scopeDigest: digest, appId, grantId } = readJsonIn(gateway, 'pump', 'grant.approved.json');
  assert.deepEqual([approvedBy, digest, appId, grantId], ['审批人', scopeDigest(SCOPES), 'pump-a', 'g_1']);
  assert.deepEqual(await state(), ['approved', true]);
  assert.equal((await ask('POST', '/refresh')).data.reason, 'already');
  // There have been three refreshes by now, while pending, after the approval and once more. Only
  // the second wrote, so there must be exactly one backup.
  const backups = fs.readdirSync(folder).filter((name) => /^app\.json\.bak-\d+$/.test(name));
  assert.deepEqual(backups.length, 1);
  // The backup shows the manifest as it was before the key went in.
  assert.equal('dataKeyId' in JSON.parse(fs.readFileSync(path.join(folder, backups[0]!), 'utf8')), false);
  const read = await gateway.get('/data/v1/capabilities', { 'x-davudov-app': 'pump' });
  assert.equal(read.headers.get('x-davudov-auth'), 'app-token');
  // The header only says that a token was used; the data service's own record shows that the read
  // came in under the new key.
  assert.match(data.requests.at(-1)!, new RegExp(`${keyId}$`));

  // A published version ties 'pump-a' to dev@x. When other@x then signs in, the manifest still
  // names the approved key, yet the state must be 'unknown', because the market won't speak of it
  // to somebody else.
  market.versions.push({ appId: 'pump-a', version: '0.0.1', owner: 'dev@x' } as never);
  await gateway.send('POST', '/auth/logout');
  signIn('other@x');
  assert.deepEqual(await state(), ['unknown', false, 'not_owner']);
  assert.equal((await gateway.get('/apps/nobody/data-key')).body.message, 'app_not_found');
});

test('nothing counts as approved that nobody could confirm', async (t) => {
  const market = await startUpstream(t);
  const { gateway, signIn } = await startPublisher(t, {
    CENTER_BASE: market.url,
    DAVUDOV_SYSTEM_KEY_ID: 'k_system01',
  });
  writeApp(gateway, 'plain', { 'app.json': {} });
  writeApp(gateway, 'new', { 'app.json': { dataKeyId: 'k_system01' } });
  writeApp(gateway, 'own', { 'app.json': { dataKeyId: 'k_own00001' } });
  const session = { headers: { 'set-cookie': 'qz_dev=1; Path=/' }, body: { ok: true } };
  const said = (status: string, key: object | null = null): UpstreamReply => ({ body: { ok: true, status, key } });
  const bad = { keyId: 'k_Short' };
  // Each row holds the app, the market's reply to the sign-in, its reply about the key, the status
  // joined with the warning codes, and what a refresh then gives: the HTTP status and, where it is
  // listed, the reason. The rows with 503 are those where the status is 'unknown'; a known status
  // that forbids writing gives 200 with a reason.
  const cases: [app: string, sso: UpstreamReply, answer: UpstreamReply, state: string, ...refresh: unknown[]][] = [
    ['plain', session, said('none'), 'inherited inherited_system_key', 200, 'inherited'],
    ['new', session, said('rejected'), 'inherited inherited_system_key', 200, 'inherited'],
    ['own', session, said('none'), 'unknown local_key_unverified', 503, 'local_key_unverified'],
    ['own', session, said('approved', bad), 'approved not_written', 200, 'bad_key_id'],
    ['own', session, said('revoked', { keyId: 'k_own00001' }), 'revoked', 200, 'revoked'],
    ['plain', session, { status: 404, body: {} }, 'unknown market_route_missing', 503, 'market_route_missing'],
    ['plain', session, { body: '<h1>' }, 'unknown data_unreachable', 503, 'data_unreachable'],
    ['plain', session, { status: 503, body: {} }, 'unknown data_unreachable', 503, 'data_unreachable'],
    ['plain', session, { status: 401, body: {} }, 'unknown need_login', 503, 'need_login'],
    ['plain', { status: 403, body: { error: 'dev_forbidden' } }, {}, 'unknown developer_required', 503],
    ['plain', { status: 429, body: { error: 'busy', message: '稍等' } }, {}, 'unknown busy', 503, 'busy'],
  ];
  for (const [app, sso, answer, state, status, reason] of cases) {
    // With a fresh sign-in each row meets its own `sso` reply instead of going on with the session
    // of the row before.
    await gateway.send('POST', '/auth/logout'); // ends the developer's session as well
    signIn('dev@x');
    const place = `/market/api/v1/dev/apps/${app}/data-key`;
    market.replies = { 'POST /market/api/v1/dev/sso': sso, [`GET ${place}`]: answer };
    const { data } = (await gateway.get(`/apps/${app}/data-key`)).body;
    const codes = data.warnings.map(({ code }: { code: string }) => code);
    assert.equal([data.status, ...codes].join(' '), state, JSON.stringify(answer));
    const before = readJsonIn(gateway, app);
    const refreshed = await gateway.send('POST', `/apps/${app}/data-key/refresh`);
    assert.equal(refreshed.status, status, state);
    // A thrown refusal has its reason at the top of the body, a refresh that merely wrote nothing
    // has it under `data`.
    if (reason) assert.equal(refreshed.body.reason ?? refreshed.body.data.reason, reason);
    // No row may change the manifest, not even the approved one, whose key id is malformed.
    assert.deepEqual(readJsonIn(gateway, app), before);
  }
});

test('an app that is deleted while the market thinks does not come back', async (t) => {
  const market = await startUpstream(t, {
    'POST /market/api/v1/dev/sso': { headers: { 'set-cookie': 'qz_dev=1; Path=/' }, body: { ok: true } },
    'GET /market/api/v1/dev/apps/pump/data-key': () => {
      // Deletes the folder after the app was found and before the write looks it up again.
      // `folder` is assigned further down, but before the first request is sent, so it is set when
      // this runs.
      fs.rmSync(folder, { recursive: true });
      return { body: { ok: true, status: 'approved', key: { keyId: 'k_12345678' } } };
    },
  });
  const { gateway } = await startPublisher(t, { CENTER_BASE: market.url });
  const folder = writeApp(gateway, 'pump', { 'app.json': {} });
  const { status, body } = await gateway.send('POST', '/apps/pump/data-key/refresh');
  // The second lookup fails with its own 404; a 'write_failed' here would mean that writing had
  // been tried.
  assert.deepEqual([status, body], [404, { code: 4404, message: 'app_not_found' }]);
  assert.equal(fs.existsSync(folder), false);
});

test('a request that could not be sent says so', async (t) => {
  // Nobody listens on a port that was just found free, so the connection is refused at once.
  const { gateway } = await startPublisher(t, { CENTER_BASE: `http://127.0.0.1:${await freePort()}` });
  writeApp(gateway, 'pump', { 'app.json': {} });
  const file = async () => {
    const { status, body } = await gateway.send('POST', '/apps/pump/data-key/requests', WISH);
    return [status, body.code, body.reason, body.message];
  };
  const [status, code, reason, message] = await file();
  assert.deepEqual([status, code, reason], [503, 503, 'market_unreachable']);
  // The cause of the silence is passed on in the message.
  assert.match(message, /ECONNREFUSED/);
  await gateway.send('POST', '/auth/logout');
  // Without a session the failure has an empty message, and `relay` fills in its own words, which
  // say that the request was not submitted.
  assert.deepEqual(await file(), [503, 503, 'need_login', '应用中心不可达，申请未提交']);
});

test('the digest of scopes does not depend on their order', () => {
  const [a, b] = [{ system: 'BAS', dataDomains: ['x', 'y'] }, { system: 'PSD' }];
  // The order of entries and of domains differs, and `access` is spelled out on one side only.
  // Since 'read' is the default, the digests must still agree.
  assert.equal(scopeDigest([a, b]), scopeDigest([b, { ...a, access: 'read', dataDomains: ['y', 'x'] }]));
  assert.notEqual(scopeDigest([a]), scopeDigest([{ ...a, access: 'write' }]));
  assert.match(scopeDigest(null), /^[0-9a-f]{32}$/);
});
