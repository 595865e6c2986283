/*
 * Drives the gateway's routes for packing, adopting, submitting, market sessions and direct
 * publishing, with doubles in the market's place. Most submission tests begin with `adopted`,
 * which leaves one app adopted and returns a shortened `submit`. Inside a test the steps build on
 * each other: versions, sessions and rights left by one decide what the next one gets, so their
 * order matters.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { generateKeyPair, loadPublicKey, openZip, readJsonEntry, verifyBytes } from '#artifact';
import { sha256 } from '#common';
import { startUpstream } from '#tests/doubles/upstream';
import { startGateway, type TestGateway } from '#tests/gateway';
import { tempDir } from '#tests/support';
import { readJsonIn, startPublisher, writeApp } from '../apps.fixture.ts';

const pack = (gateway: TestGateway, name: string, named = {}) => gateway.send('POST', `/apps/${name}/pack`, named);

test('a package holds the app in a fixed order, and the same files give the same bytes', async (t) => {
  const gateway = await startGateway(t, { DAVUDOV_SYSTEM_KEY_ID: 'k_project' });
  // The top-level manifest, ledger, tests and dot folder must stay out, while `docs/app.json` must
  // travel. `Zebra.js` beside `a.js` tells the order by locale from the one by code units, which
  // would put the capital first.
  writeApp(gateway, 'pump', {
    'app.json': { version: '1.2.0', capabilities: ['device_list', 'device_get_properties', 'x_y'], note: 7 },
    'manifest.json': 'old',
    'adopted.json': {},
    'tests/shot.png': 'x',
    '.revisions/index.json': '{}',
    'Zebra.js': 'z',
    'a.js': 'a',
    'index.html': '<p>',
    'docs/app.json': '{}',
    '数据.csv': '1',
  });
  const first = (await pack(gateway, 'pump')).body.data;
  const { file, manifest, sha256: digest } = first;
  assert.equal(file, path.join(gateway.workspace, 'dist/pump-1.2.0.vapp'));
  const bytes = fs.readFileSync(file);
  assert.deepEqual([digest, first.bytes], [sha256(bytes), bytes.length]);
  const zip = openZip(bytes);
  assert.deepEqual(zip.names.slice(0, 5), ['manifest.json', 'a.js', 'docs/app.json', 'index.html', 'Zebra.js']);
  // Comparing the whole rest also proves that nothing else got into the package.
  assert.deepEqual(zip.names.slice(5), ['数据.csv']);
  // The generated manifest is the one inside, not the `old` file from the folder.
  assert.deepEqual(readJsonEntry(zip, 'manifest.json'), manifest);
  assert.deepEqual(manifest, {
    version: '1.2.0',
    capabilities: ['device_list', 'device_get_properties', 'x_y'],
    note: 7,
    appId: 'pump',
    name: 'pump',
    type: 'web',
    entry: 'index.html',
    requestedCapabilities: ['device.list', 'device.get_properties', 'x_y'],
    dataKeyId: 'k_project',
  });
  // With the file gone, the comparison can only succeed on bytes that the second run wrote.
  fs.rmSync(file);
  await pack(gateway, 'pump');
  assert.ok(fs.readFileSync(file).equals(bytes));
});

test('each kind of app gets the manifest that the market asks for, or a reason why not', async (t) => {
  const gateway = await startGateway(t);
  const backend = { healthUrl: 'http://127.0.0.1:8080/health' };
  // Each pair is an `app.json` and the part of the manifest that it must lead to. In the last one
  // `id` serves as the identity and is itself kept.
  const packed: [object, object][] = [
    [{}, { type: 'web', entry: 'index.html', requestedCapabilities: ['device.list'], version: '1.0.0' }],
    [
      { type: 'arkts', entry: 'Index.ets' },
      { type: 'harmony', externalBuild: true },
    ],
    [{ type: 'cs', backend, requestedScopes: [{ system: 'BAS' }] }, { requestedScopes: [{ system: 'BAS' }] }],
    [
      { id: 'old-id', requestedScopes: { systems: ['BAS'] } },
      { appId: 'old-id', id: 'old-id' },
    ],
  ];
  for (const [app, expected] of packed) {
    writeApp(gateway, 'one', { 'app.json': app, 'index.html': 'x' });
    // The comparison is partial, so a case names only the fields it is about.
    assert.partialDeepStrictEqual((await pack(gateway, 'one')).body.data.manifest, expected);
  }
  const refused: [object, string][] = [
    [{ type: 'cs' }, 'manifest_cs_missing_backend_health'],
    [{ type: 'desktop' }, 'manifest_bad_type'],
    [{ requestedScopes: 'BAS' }, 'manifest_bad_scopes'],
  ];
  for (const [app, reason] of refused) {
    writeApp(gateway, 'one', { 'app.json': app });
    // Reason and message can share one word because each of these manifests has exactly one fault;
    // several would be joined in the message.
    assert.deepEqual(await pack(gateway, 'one'), {
      status: 400,
      body: { code: 400, reason, message: `清单校验失败：${reason}` },
    });
  }
  assert.deepEqual([(await pack(gateway, 'x')).status, (await pack(gateway, 'x')).body.code], [404, 404]);
  // Both names try to climb out of `dist`. The check on `dirname` also rules out a folder below
  // it.
  writeApp(gateway, 'one', { 'app.json': { appId: '../../out', version: '..\\1' } });
  const { file } = (await pack(gateway, 'one')).body.data;
  assert.equal(path.dirname(file), path.join(gateway.workspace, 'dist'));
});

/**
 * The adoption differs from `app.json` on purpose, `pump-a` 0.0.2 against `pump` 1.0.0, so a test
 * can see which of the two was sent.
 */
async function adopted(t: TestContext, version = '0.0.2') {
  const publisher = await startPublisher(t);
  const { gateway } = publisher;
  writeApp(gateway, 'pump', { 'app.json': { version: '1.0.0', entry: 'index.html' }, 'index.html': '1' });
  await gateway.send('POST', '/apps/pump/adopt', { version, appId: 'pump-a' });
  const submit = async (note = '修了水位') => {
    const { status, body } = await gateway.send('POST', '/apps/pump/submit', { note });
    // The third item is the reason of a refusal, or the status that a success reports.
    return [status, body.code, body.reason ?? body.data?.status];
  };
  return { ...publisher, submit };
}

test('a submission carries the adopted version to the market and is written down', async (t) => {
  const { gateway, market, submit } = await adopted(t);
  writeApp(gateway, 'draft', { 'index.html': '1' });
  const draft = await gateway.send('POST', '/apps/draft/submit', { note: '修了水位' });
  assert.deepEqual([draft.status, draft.body.reason], [409, 'not_adopted']);
  // Without its blanks this note has two characters, against four in the default one, which
  // passes.
  assert.deepEqual(await submit('  改了 '), [400, 4400, 'bad_note']);
  // The single request is a read, so both refusals came before any upload.
  assert.deepEqual(market.requests, ['GET /market/api/v1/apps/pump-a'], 'nothing was sent so far');
  assert.deepEqual(await submit(), [200, 0, 'review']);
  const [sent] = market.versions;
  assert.deepEqual([sent!.appId, sent!.version, sent!.status, sent!.owner], ['pump-a', '0.0.2', 'review', 'dev@x']);
  // `submittedAt` differs on each run, so it is taken out and only has to be a date.
  const { submittedAt, ...written } = readJsonIn(gateway, 'pump', 'adopted.json').market;
  assert.deepEqual(written, {
    version: '0.0.2',
    sha256: sha256(sent!.bytes),
    status: 'review',
    marketBase: market.url,
  });
  assert.ok(Date.parse(submittedAt));
  // The version is already in `review`, which locks it against a second submission.
  assert.deepEqual(await submit(), [409, 409, 'version_locked']);
});

test('a submission that broke off can be repeated, wherever it broke', async (t) => {
  const { gateway, market, submit } = await adopted(t);
  // The connection breaks once at the upload and once at the submission. Both times the user sees
  // the same refusal, and a plain repeat has to succeed.
  for (const place of ['PUT ', 'POST /market/api/v1/submissions']) {
    market.versions = [];
    market.breakAfter = [place];
    assert.deepEqual(await submit(), [502, 502, 'market_unreachable'], place);
    // The ledger gets its `market` entry only after a submission went through.
    assert.equal(readJsonIn(gateway, 'pump', 'adopted.json').market, undefined);
    if (place.startsWith('POST')) market.versions[0]!.status = 'dev'; // as if it had never arrived
    assert.deepEqual(await submit(), [200, 0, 'review'], place);
    // One version means that the repeat took up the earlier upload instead of adding to it.
    assert.equal(market.versions.length, 1);
    // A submitted version is locked, so each round adopts the next one. The test leaves the loop
    // with 0.0.4.
    await gateway.send('POST', '/apps/pump/adopt', { version: place === 'PUT ' ? '0.0.3' : '0.0.4' });
  }
  // The last submission becomes a published 0.0.9, and the adopted 0.0.4 is lower than that.
  market.versions[0]!.status = 'published';
  market.versions[0]!.version = '0.0.9';
  assert.deepEqual(await submit(), [409, 409, 'version_not_increasing'], 'another version is in the way');
});

test('a session that the market ended is renewed once, and everybody submits under their own name', async (t) => {
  const { gateway, market, signIn, submit } = await adopted(t);
  // This gives the gateway a session, which the market then ends without telling it.
  await gateway.get('/apps/market/session');
  market.endSessions();
  const since = market.requests.length;
  assert.deepEqual(await submit(), [200, 0, 'review']);
  // The first upload goes out with the ended session, one sign-in follows, and the same upload is
  // repeated before the submission.
  assert.deepEqual(
    market.requests.slice(since).map((line) => line.replace('/market/api/v1', '')),
    ['PUT /artifacts/pump-a/0.0.2', 'POST /dev/sso', 'PUT /artifacts/pump-a/0.0.2', 'POST /submissions'],
  );
  await gateway.send('POST', '/auth/logout');
  // Signing the user out also ends the market session that was opened in their name.
  const { data: signedOut } = (await gateway.get('/apps/market/session')).body;
  assert.deepEqual([signedOut.loggedIn, signedOut.reason, signedOut.userLoggedIn], [false, 'need_login', false]);
  assert.deepEqual(await submit(), [401, 401, 'need_login']);
  signIn('other@x');
  // `pump-a` belongs to `dev@x` since the first submission, so another user can't submit under it.
  assert.deepEqual(await submit(), [409, 409, 'app_id_taken']);
  market.accounts.get('token-of-other@x')!.developer = false;
  // Without this logout the session from before the lost right could still serve; now the next
  // submission has to sign in again.
  await gateway.send('POST', '/apps/market/logout');
  const refused = await gateway.send('POST', '/apps/pump/submit', { note: '修了水位' });
  assert.deepEqual(refused.body, { code: 403, reason: 'dev_forbidden', message: '当前账号还没有「开发者」权限' });
});

test('what the market keeps of an app goes as long as it was never published', async (t) => {
  const { gateway, market, submit } = await adopted(t);
  const remove = async () => {
    const { status, body } = await gateway.send('DELETE', '/apps/pump/market-record');
    return [status, body.reason ?? body.data.versions];
  };
  await submit();
  // Each removed version is named with the status it had, here `review`.
  assert.deepEqual(await remove(), [200, ['0.0.2(review)']]);
  assert.deepEqual(await remove(), [404, 'not_found']);
  // The same 0.0.2 can be submitted again because the market's record of it is gone. Once
  // approved, it can't be removed any more.
  await submit();
  market.decide('pump-a', '0.0.2', 'approve');
  assert.deepEqual(await remove(), [409, 'app_published']);
});

test('a developer signs in with a password that is kept nowhere', async (t) => {
  const { gateway, market } = await startPublisher(t);
  const login = async (body: object) => {
    const reply = await gateway.send('POST', '/apps/market/login', body);
    return [reply.status, reply.body.code, reply.body.reason ?? reply.body.data.dev.email];
  };
  // A missing password is refused with 400, a wrong one with 401, and blanks around the address
  // don't matter.
  assert.deepEqual(await login({ email: 'own@x' }), [400, 4400, 'bad_credentials']);
  assert.deepEqual(await login({ email: 'own@x', password: 'wrong' }), [401, 4401, 'dev_login_failed']);
  assert.deepEqual(await login({ email: ' own@x ', password: 'right' }), [200, 0, 'own@x']);
  const file = path.join(gateway.install, 'var/market/dev-session.json');
  // One search covers the stored session and all that the gateway printed. The session file has to
  // exist for this, so it follows the successful login.
  assert.doesNotMatch(fs.readFileSync(file, 'utf8') + gateway.output.join(), /right/);
  const { body } = await gateway.get('/apps/market/session');
  assert.deepEqual([body.data.loggedIn, body.data.auto, body.data.marketBase], [true, false, market.url]);
  // The market's cookie stays with the gateway and must not show in the reply.
  assert.doesNotMatch(JSON.stringify(body), /qz_dev/);
  await gateway.send('POST', '/apps/market/logout');
  // Signing out removes the local file and also tells the market, as its last request shows.
  assert.equal(fs.existsSync(file), false);
  assert.equal(market.requests.at(-1), 'POST /market/api/v1/dev/logout');
});

test('a script publishes with credentials of its own, and the operator’s key signs', async (t) => {
  // The upload succeeds and the submission is refused, which shows how a half-finished publishing
  // is reported.
  const market = await startUpstream(t, {
    'POST /market/api/v1/dev/login': { body: { ok: true }, headers: { 'set-cookie': 'qz_dev=s; Path=/' } },
    'PUT /market/api/v1/artifacts/pump/1.0.0': { status: 201, body: { ok: true, status: 'dev' } },
    'POST /market/api/v1/submissions': { status: 409, body: { error: 'illegal_transition' } },
  });
  const folder = tempDir(t);
  const keys = generateKeyPair();
  fs.writeFileSync(path.join(folder, 'sign.pem'), keys.privatePem);
  // The gateway isn't told of the public half; the test verifies the signature with it.
  fs.writeFileSync(path.join(folder, 'trust.pem'), keys.publicPem);
  const gateway = await startGateway(t, {
    MARKET_BASE: market.url,
    MARKET_TOKEN: 'operator',
    APP_SIGN_KEY: path.join(folder, 'sign.pem'),
  });
  writeApp(gateway, 'pump', { 'index.html': '1' });
  const publish = (body: object) => gateway.send('POST', '/apps/pump/publish', body);
  // The request brings no token, so the configured `operator` goes along with the cookie from the
  // login.
  const { data } = (await publish({ devEmail: 'a@x', devPassword: 'p' })).body;
  assert.deepEqual([data.upload.status, data.submission], ['dev', { error: 'illegal_transition' }]);
  const put = market.requests.find(({ method }) => method === 'PUT')!;
  assert.deepEqual([put.headers['x-market-token'], put.headers.cookie], ['operator', 'qz_dev=s']);
  const signature = String(put.headers['x-market-signature']);
  // Checking against the file in `dist` proves that the signature covers the very package that was
  // kept.
  assert.ok(verifyBytes(loadPublicKey(path.join(folder, 'trust.pem')), fs.readFileSync(data.file), signature));
  assert.equal((await publish({ submit: false, cookie: 'c=1' })).body.data.submission, null);
  // This reply has a message but no reason, so the message is the market's and the reason the
  // gateway's. The digest can equal the earlier one because unchanged files pack to the same
  // bytes.
  market.replies['PUT /market/api/v1/artifacts/pump/1.0.0'] = { status: 413, body: { message: '太大' } };
  assert.deepEqual(await publish({}), {
    status: 413,
    body: {
      code: 413,
      reason: 'market_upload_failed',
      message: '太大',
      data: { file: data.file, sha256: data.sha256 },
    },
  });
});
