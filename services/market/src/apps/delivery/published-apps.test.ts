/*
 * Asks a running market over HTTP for its published apps and checks what leaves it. The tests
 * cover web apps run out of their package, installable files of the other types, versions that
 * aren't published, partial and very large downloads, and the policy that limits apps to granted
 * accounts. Each test starts its own market. Within a test the steps build on one another, because
 * publish and store put new versions into the same market.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { test } from 'node:test';
import { admin, startMarket } from '#tests/market/market';
import { publish, store } from '#tests/market/versions';
import { readMeta, storedArtifactPath } from '../../store.ts';
import * as users from '../../users.ts';

const RUN = '/market/run/pump-a';
const DL = '/market/dl/pump-a/1.0.0';
/**
 * A client that sends this gets the whole package instead of the installable file.
 */
const PACKAGE = { accept: 'application/vnd.vapp' };

test('a web app runs out of its package, and nothing else of it is shown', async (t) => {
  const market = await startMarket(t);
  // The entry lies in dist, which makes that folder the root of the app. The names beside it are
  // awkward on purpose: a.js exists in two places, one name begins with ./ and one has a
  // backslash.
  await publish(
    market,
    { entry: './dist/index.html' },
    {
      'dist/index.html': 'start',
      'dist/docs/index.html': 'docs',
      'dist/a.js': 'dist/a.js',
      './a.js': 'a.js',
      'b\\c.svg': '<svg/>',
      'dist/manifest.json': '{}',
      'a.js.sig': 'x',
    },
  );
  // /a.js finds the file in the folder of the entry before the one at the top of the package. A
  // folder without a page of its own, such as /other/, gets the start page, but a missing file
  // gets 404. Manifest and signatures look as if they weren't there. Paths that climb out, begin
  // with a second slash or hold a null byte get 403, and %zz, which can't be decoded, gets 400.
  for (const [path, status, body] of [
    ['/', 200, 'start'],
    ['/docs/', 200, 'docs'],
    ['/other/', 200, 'start'],
    ['/docs', 404, 'not_found'],
    ['/a.js', 200, 'dist/a.js'],
    ['/dist/a.js', 200, 'dist/a.js'],
    ['/b%5Cc.svg', 200, '<svg/>'],
    ['/missing.js', 404, 'not_found'],
    ['/manifest.json', 404, 'not_found'],
    ['/x/manifest.json', 404, 'not_found'],
    ['/a.js.sig', 404, 'not_found'],
    ['/x/..%2f..%2fa.js', 403, 'bad_path'],
    ['/%2fetc/passwd', 403, 'bad_path'],
    ['/a%00', 403, 'bad_path'],
    ['/%zz', 400, 'bad_path'],
  ] as const) {
    const reply = await market.get(RUN + path);
    // Errors come as JSON with an error field; a file comes as text, which has no such field and
    // is compared itself.
    assert.deepEqual([reply.status, reply.body.error ?? reply.body], [status, body], path);
  }
  const page = await market.get(`${RUN}/`);
  assert.match(page.headers.get('content-security-policy')!, /^default-src 'self'.*frame-ancestors 'self'$/);
  // The name with the backslash can also be reached with a normal slash. The picture comes without
  // the content policy that the page has.
  const picture = await market.get(`${RUN}/b/c.svg`);
  const about = ['content-type', 'x-content-type-options', 'content-security-policy', 'cache-control'];
  assert.deepEqual(
    about.map((name) => picture.headers.get(name)),
    ['image/svg+xml', 'nosniff', null, 'no-cache'],
  );
  const again = await market.get(`${RUN}/`, { 'if-none-match': page.headers.get('etag')! });
  assert.equal(again.status, 304);
  // Without the slash at the end, relative addresses in the page would resolve one level too high,
  // hence the redirect.
  const bare = await market.get(RUN);
  assert.deepEqual([bare.status, bare.headers.get('location')], [302, `${RUN}/`]);
  // Running an app isn't counted as a download.
  assert.equal((await readMeta(market.dataRoot, 'pump-a', '1.0.0'))?.downloads, undefined);

  // A raw version is one single page: the root shows it and other names aren't found.
  await store(market, { artifactFormat: 'raw', artifactExt: '.html', entry: 'a.html' }, Buffer.from('one page'));
  assert.equal((await market.get(`${RUN}/`)).body, 'one page');
  assert.equal((await market.get(`${RUN}/b.html`)).status, 404);
  // Stored as a package but no archive, so it can't be opened and the reply says so.
  await store(market, {}, Buffer.from('no archive'));
  assert.equal((await market.get(`${RUN}/`)).body.error, 'artifact_unreadable');
});

test('what people get of an app for devices is what they can install; programs may ask for the package', async (t) => {
  const market = await startMarket(t);
  // In the last column, null stands for the whole package, which is what a program with libraries
  // is sent as.
  for (const [meta, files, filename, sent] of [
    [{ type: 'cs' }, { 'bin/Setup.EXE': 'program' }, 'pump-a-1.0.0.exe', 'program'],
    [{ type: 'cs' }, { 'a.exe': 'program', 'a.dll': 'library' }, 'pump-a-1.0.0-windows.zip', null],
    [{ type: 'android' }, { './a/b.apk': 'apk' }, 'pump-a-1.0.0.apk', 'apk'],
    [{ type: 'harmony' }, { 'b.hap': 'hap' }, 'pump-a-1.0.0.hap', 'hap'],
  ] as const) {
    const bytes = await publish(market, meta, files as Record<string, string>);
    // All three addresses must give the same file under the same name.
    for (const path of ['/market/get/pump-a', '/market/get/pump-a/1.0.0', DL]) {
      const reply = await market.get(path);
      assert.equal(reply.headers.get('content-disposition'), `attachment; filename="${filename}"`, path);
      assert.equal(reply.body, sent ?? bytes.toString(), path);
    }
    // The same address with the other Accept header gives the package unchanged, as .vapp for
    // every type.
    const asked = await market.get(DL, PACKAGE);
    assert.equal(asked.headers.get('content-disposition'), 'attachment; filename="pump-a-1.0.0.vapp"');
    assert.equal(asked.body, bytes.toString());
  }
  // With nothing to install inside, both addresses refuse, each with its own message. The package
  // itself can still be fetched.
  await publish(market, { type: 'android' }, { 'page.ets': 'x' });
  assert.equal((await market.get('/market/get/pump-a')).body.message, 'pump-a@1.0.0：发布包中没有 APK');
  const nothing = await market.get(DL);
  assert.deepEqual(
    [nothing.status, nothing.body],
    [404, { error: 'artifact_missing_native', message: 'pump-a@1.0.0：发布包里没有可下载的安装文件' }],
  );
  assert.equal((await market.get(DL, PACKAGE)).status, 200);
  assert.equal((await market.get(`${RUN}/`)).body.error, 'not_web_app');
});

test('only what is published leaves the market', async (t) => {
  const market = await startMarket(t);
  const paths = [`${RUN}/`, '/market/get/pump-a', DL, '/market/sig/pump-a/1.0.0'];
  const descriptor = '/market/api/v1/apps/pump-a/1.0.0/descriptor';
  // Sums up each reply as its status and error, in the order of paths with the descriptor last.
  const answers = async () => {
    const replies = await Promise.all([...paths, descriptor].map((path) => market.get(path)));
    return replies.map(({ status, body }) => `${status} ${body.error ?? 'ok'}`);
  };
  assert.deepEqual(await answers(), [
    '404 app_not_found',
    '404 artifact_not_found',
    '404 artifact_not_found',
    '404 signature_not_found',
    '404 artifact_not_found',
  ]);
  const signed = { signature: 'ed25519', signatureB64: 'c2ln' } as const;
  // The app is known now, so the answer changes from 404 to 403 at all five addresses, the
  // signature included.
  await publish(market, { status: 'review', ...signed });
  assert.deepEqual(await answers(), Array(5).fill('403 not_published'));
  assert.equal((await market.get(DL)).body.message, 'pump-a@1.0.0 当前状态 review（送审中），未发布版本不可下载');
  // A version taken offline answers 410, except for its signature, which still gives 403.
  await publish(market, { status: 'offline', ...signed });
  const gone = '410 artifact_offline';
  assert.deepEqual(await answers(), [gone, gone, gone, '403 not_published', gone]);

  // 1.0.0 stays offline beside it, so the addresses without a version now lead to 0.9.0.
  await publish(market, { version: '0.9.0', ...signed }, { 'index.html': 'old' });
  assert.equal((await market.get(`${RUN}/`)).body, 'old');
  assert.equal((await market.get('/market/get/pump-a')).headers.get('location'), `${RUN}/`);
  assert.equal((await market.get('/market/sig/pump-a/0.9.0')).body, 'c2ln\n');
  const { body } = await market.get(descriptor.replace('1.0.0', '0.9.0'));
  // These three depend on the packed bytes or the contracts in use, so they are taken out before
  // the exact comparison.
  const { size, sha256, contractsVersion, ...told } = body;
  assert.deepEqual(told, {
    ok: true,
    appId: 'pump-a',
    version: '0.9.0',
    type: 'web',
    entry: 'index.html',
    externalBuild: false,
    signature: { alg: 'ed25519', value: 'c2ln', signedAt: null },
    downloadPath: '/market/dl/pump-a/0.9.0',
    environmentId: 'dev',
  });
  // A capital letter spoils the app id, and a bare 1 is no full version.
  for (const [path, error] of [
    ['/market/run/Pump/', 'bad_app_id'],
    ['/market/get/Pump', 'bad_app_id'],
    ['/market/get/pump-a/1', 'bad_version'],
    ['/market/dl/pump-a/1', 'bad_request'],
  ]) {
    const reply = await market.get(path!);
    assert.deepEqual([reply.status, reply.body.error], [400, error], path);
  }
});

test('a download goes on where it broke off, counts once, and may be larger than the memory', async (t) => {
  const market = await startMarket(t);
  await store(market, { type: 'cs', artifactFormat: 'raw', artifactExt: '.exe' }, Buffer.from('begins'));
  // The stored file is stretched to 5 GiB behind the market's back. Its record still dates from
  // the six bytes, so the length in the reply below must come from the file.
  const file = storedArtifactPath(market.dataRoot, (await readMeta(market.dataRoot, 'pump-a', '1.0.0'))!);
  const size = 5 * 1024 ** 3;
  fs.truncateSync(file, size); // the rest is a hole, which takes no place on the disk
  const head = await market.send('HEAD', DL);
  assert.deepEqual([head.status, head.headers.get('content-length')], [200, String(size)]);
  const first = await market.get(DL, { range: 'bytes=0-5' });
  assert.deepEqual([first.status, first.body], [206, 'begins']);
  // The last three bytes. If-Range lets the range apply as long as the etag still fits; otherwise
  // the whole file would come.
  const last = await market.get(DL, { range: `bytes=${size - 3}-`, 'if-range': first.headers.get('etag')! });
  assert.equal(last.headers.get('content-range'), `bytes ${size - 3}-${size - 1}/${size}`);

  await publish(market, {}, { 'film.mp4': '0123456789' });
  const part = await market.get(`${RUN}/film.mp4`, { range: 'bytes=2-4' });
  assert.deepEqual([part.status, part.body], [206, '234']);
  // Two full downloads count. The HEAD request and the one that starts at byte 4 don't, so the
  // total is 2.
  await Promise.all([market.get(DL), market.get(DL), market.send('HEAD', DL)]);
  await market.get(DL, { range: 'bytes=4-' });
  assert.equal((await readMeta(market.dataRoot, 'pump-a', '1.0.0'))?.downloads, 2);
});

test('where apps are for granted accounts, nobody else gets any of them', async (t) => {
  // The capital letter is deliberate: the policy must work however it is written.
  const market = await startMarket(t, { MARKET_DOWNLOAD_POLICY: 'Users' });
  await publish(market, { signatureB64: 'c2ln' });
  const { user, headers } = await market.person('li@example.com');
  const paths = [`${RUN}/`, '/market/get/pump-a', DL, '/market/api/v1/apps/pump-a/1.0.0/descriptor'];
  for (const path of paths) {
    // An administrator is no user account and is treated like somebody signed out. A user without
    // the grant is known, so that is 403 and not 401.
    for (const [who, status, error] of [
      [{}, 401, 'user_login_required'],
      [admin, 401, 'user_login_required'],
      [headers, 403, 'app_not_granted'],
    ] as const) {
      const reply = await market.get(path, who);
      assert.deepEqual([reply.status, reply.body.error], [status, error], path);
    }
  }
  await users.setGrants(market.dataRoot, user.id, { appIds: ['pump-a'] });
  // Browsers send the session as a cookie, clients as a header; both carry the same token and must
  // open the same addresses.
  const cookie = { cookie: `qz_user=${headers['x-davudov-token']}` };
  for (const path of paths) {
    for (const who of [headers, cookie]) assert.ok((await market.get(path, who)).status < 400, path);
  }
  // Asked without any sign-in: the signature stays open under this policy too.
  assert.equal((await market.get('/market/sig/pump-a/1.0.0')).status, 200);
});
