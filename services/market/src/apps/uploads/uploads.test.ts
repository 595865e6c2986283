/*
 * Runs the upload API of a market against real packages, and checks the reply, the files under
 * `dataRoot` and the stored record together. Every test starts its own market with
 * `startSigningMarket`, so versions, owners and quotas don't carry over from one to the next.
 * Packages go in through `market.put`, whose headers say who sends, what is signed and what a
 * native file contains. States that an upload can't produce are written straight into the store
 * with `putArtifact`, or by cutting a record on disk. Within a test the steps build on one
 * another, so their order matters.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { sha256 } from '#common';
import { packOnWindows } from '#tests/archives';
import { developerOf } from '#tests/market/data';
import { API, admin, said } from '#tests/market/market';
import { inflating, packed, startSigningMarket } from '#tests/market/uploads';
import { newVersion } from '#tests/market/versions';
import { putArtifact, readMeta } from '../../store.ts';

/**
 * Describes a file that carries no manifest of its own. The manifest travels as base64 of its
 * JSON, because names such as 水泵 can't stand in an HTTP header as they are. `more` is spread last
 * and can replace anything set before it.
 */
const nativeHeaders = (manifest: object, more: Record<string, string> = {}) => ({
  ...admin,
  'x-market-manifest': Buffer.from(JSON.stringify(manifest)).toString('base64'),
  ...more,
});

test('a package is stored with what it says, who sent it and who signed it', async (t) => {
  const market = await startSigningMarket(t);
  const bytes = packed('pump-a', '1.0.0');
  const sent = await market.put('pump-a/1.0.0', bytes, { ...admin, 'x-market-signature': market.sign(bytes) });
  // `ok` belongs to the reply alone; what is left has to equal the stored record further down.
  const { ok, ...stored } = sent.body;
  assert.deepEqual([sent.status, ok, stored.pipeline], [201, true, undefined]);
  assert.partialDeepStrictEqual(stored, {
    appId: 'pump-a',
    kind: 'app',
    type: 'web',
    entry: 'index.html',
    artifactFile: '1.0.0.vapp',
    entries: 2,
    size: bytes.length,
    sha256: sha256(bytes),
    status: 'dev',
    statusLabel: '开发版',
    reviews: [],
    downloads: 0,
    signature: 'ed25519',
    trusted: true,
    ownerId: null,
    uploadedBy: 'admin',
  });
  // This market doesn't co-sign, so a signature that came with the upload leaves `signedBy` unset.
  // Where `coSign` is on and nothing is sent, the record says `market`.
  assert.equal(stored.signedBy, undefined);
  const folder = path.join(market.dataRoot, 'artifacts/pump-a');
  assert.ok(fs.readFileSync(path.join(folder, '1.0.0.vapp')).equals(bytes));
  assert.equal(fs.readFileSync(path.join(folder, '1.0.0.vapp.sig'), 'utf8'), market.sign(bytes));
  // The record on disk holds one field more than the reply, `pipeline`. It is taken out before the
  // two are compared, and `updatedAt` is blanked on both sides so that a different time of writing
  // can't fail the test.
  const { pipeline, ...later } = (await readMeta(market.dataRoot, 'pump-a', '1.0.0'))!;
  assert.equal(pipeline?.state, 'not_configured');
  assert.deepEqual({ ...later, updatedAt: '' }, { ...stored, updatedAt: '' });

  const dev = await developerOf(market, 'dev@example.com');
  // A missing signature is no reason to refuse: the package is stored with 201, but as untrusted
  // and with `none` for its signature.
  const unsigned = await market.put('valve/1.0.0', packed('valve', '1.0.0'), dev);
  const { trusted, signature, uploadedBy } = unsigned.body;
  assert.deepEqual([unsigned.status, trusted, signature, uploadedBy], [201, false, 'none', 'dev']);
  // The folder for uploads under way has to be empty again after successes too, not just after
  // refusals.
  assert.deepEqual(fs.readdirSync(path.join(market.dataRoot, 'incoming')), []);
});

test('each refusal says why, and leaves nothing behind', async (t) => {
  // The limit of 5000 bytes is tried from both sides: 5001 zero bytes give 413, while 5000 pass
  // the size check and fail as an archive. The other packages below must stay within it, or they
  // would be refused for their size before the check they are meant for.
  const market = await startSigningMarket(t, { coSign: true, env: { MARKET_MAX_UPLOAD: '5000' } });
  const web = {
    appId: 'pump-a',
    version: '1.0.0',
    name: '水泵',
    type: 'web',
    entry: 'index.html',
    requestedCapabilities: [],
  };
  const cs = { ...web, type: 'cs', entry: 'setup.exe', backend: { healthUrl: 'http://127.0.0.1/health' } };
  const site = packed('pump-a', '1.0.0');
  // Sends a manifest by header together with the file name from which the extension is taken;
  // `more` adds the type or kind to be contradicted.
  const native = (manifest: object, name: string, more = {}) =>
    nativeHeaders(manifest, { 'x-market-filename': name, ...more });
  // A row gives the expected status and code, then a request with one thing wrong; the place is
  // `pump-a/1.0.0` unless the row names another. The order of the checks shows in some rows. In
  // `C:\a.zip\setup.apk` only the last part of the path counts: the extension is `.apk`, which
  // doesn't suit type `cs`, whereas `.zip` would have got as far as looking for the entry. A
  // `.zip` is opened even for `cs`, so `run.bat` is missed in it and plain text is a bad artifact.
  const cases: [why: string, body: Buffer | string, headers: Record<string, string>, place?: string][] = [
    ['401 unauthorized', site, {}],
    ['400 bad_app_id', site, admin, 'Pump/1.0.0'],
    ['400 bad_version', site, admin, 'pump-a/1.0'],
    ['400 bad_version', site, admin, `pump-a/1.0.0-${'a'.repeat(250)}`],
    ['400 empty_body', '', admin],
    ['413 payload_too_large', Buffer.alloc(5001), admin],
    ['400 bad_artifact', Buffer.alloc(5000), admin],
    ['400 bad_artifact', packed('pump-a', '1.0.0').subarray(0, -30), admin],
    ['400 bad_artifact', inflating('manifest.json', 3 << 20), admin],
    ['400 bad_manifest', packed('other', '1.0.0'), admin],
    ['400 artifact_missing_entry', packed('pump-a', '1.0.0', { entry: './index.html' }), admin],
    ['400 external_build_required', packed('pump-a', '1.0.0', { type: 'harmony' }), admin],
    ['400 bad_kind', site, { ...admin, 'x-market-kind': 'plugin' }],
    ['400 signature_invalid', site, { ...admin, 'x-market-signature': Buffer.alloc(63).toString('base64') }],
    ['400 signature_invalid', site, { ...admin, 'x-market-signature': market.sign(Buffer.from('other')) }],
    ['400 bad_manifest_header', site, { ...admin, 'x-market-manifest': 'bm8=' }],
    ['400 type_mismatch', site, native(web, 'a.zip', { 'x-market-type': 'cs' })],
    ['400 bad_manifest', site, native({ ...web, type: undefined }, 'a.zip')],
    ['400 bad_kind', site, native(cs, 'a.exe', { 'x-market-kind': 'template' })],
    ['400 artifact_missing_ext', site, native({ ...web, entry: 'index' }, '')],
    ['400 artifact_ext_mismatch', site, native(cs, 'C:\\a.zip\\setup.apk')],
    ['400 artifact_missing_entry', site, native({ ...cs, entry: 'run.bat' }, 'a.zip')],
    ['400 artifact_missing_entry', site, native({ ...web, entry: 'start.html' }, 'a.zip')],
    ['400 bad_artifact', 'no archive', native(cs, 'a.zip')],
  ];
  for (const [why, body, headers, place = 'pump-a/1.0.0'] of cases) {
    const reply = await market.put(place, body, headers);
    // Status and code are compared as one text, and the whole body is shown on failure, since the
    // rows share this one assertion.
    assert.equal(`${reply.status} ${reply.body.error}`, why, JSON.stringify(reply.body));
    // The message must contain at least one Chinese character, so a bare error code doesn't pass
    // as an explanation.
    assert.match(reply.body.message, /[\u4e00-\u9fff]/);
  }
  // Checked once after all the rows: a single leftover folder from any of them fails here.
  // `readdirSync` throws for a missing folder, so `artifacts` itself has to exist.
  assert.deepEqual(fs.readdirSync(path.join(market.dataRoot, 'artifacts')), []);
  assert.deepEqual(fs.readdirSync(path.join(market.dataRoot, 'incoming')), []);
  assert.equal((await market.get(`${API}/apps/pump-a`)).status, 404);
});

test('who packed the file wrongly reads what to do', async (t) => {
  const market = await startSigningMarket(t, { coSign: true });
  const strange = packed('pump-a', '1.0.0');
  // Turns a good package into one with an unknown compression method. A ZIP without a comment ends
  // in a record of 22 bytes, in which the offset of the central directory stands at byte 16, hence
  // 6 from the end. The method is at byte 10 of the first directory entry, where 14 is written. A
  // trailing comment in the package would break this arithmetic.
  strange.writeUInt16LE(14, strange.readUInt32LE(strange.length - 6) + 10);
  // The expected texts hold the technical code and, in brackets, advice for the person who packed.
  // The first package has its manifest inside `app/`, which isn't searched; flag bit 1 marks an
  // entry as encrypted; two bytes of text have no end record at all.
  const cases: [body: Buffer, message: string][] = [
    [
      packOnWindows({ 'app/manifest.json': '{}', 'app/index.html': '' }),
      'zip_no_entry:manifest.json（最外层没有 manifest.json：请打开应用的文件夹，选中里面的全部文件再压缩）',
    ],
    [packOnWindows({ 'manifest.json': '{}' }, { flags: 1 }), 'zip_encrypted（压缩包有密码：请不设密码重新压缩）'],
    [strange, 'zip_unsupported_method:14（压缩方式不支持：请用系统自带的压缩，或把算法选为 Deflate）'],
    [Buffer.from('7z'), 'zip_no_eocd（不是 ZIP 文件，或没有传完整；7z、rar 改了名也不是）'],
  ];
  for (const [body, message] of cases) {
    const reply = await market.put('pump-a/1.0.0', body, admin);
    // The message is compared in full, prefix included, so rewording the advice means changing it
    // here as well.
    assert.deepEqual([reply.body.error, reply.body.message], ['bad_artifact', `.vapp 结构不合法：${message}`]);
  }
});

test('an app that a Chinese Windows packed comes with all its pages', async (t) => {
  const market = await startSigningMarket(t, { coSign: true });
  const manifest = { appId: 'pump-a', version: '1.0.0', name: '水位', entry: '首页.html', requestedCapabilities: [] };
  // Three habits of Windows in one package: a byte order mark before the JSON, which `JSON.parse`
  // would reject if it were left there, Chinese file names, and a backslash as the path separator.
  // The entry page is found by its Chinese name, or the upload would fail with
  // `artifact_missing_entry`.
  const files = { 'manifest.json': `\ufeff${JSON.stringify(manifest)}`, '首页.html': '', '图片\\水位.html': '' };
  const { status, body } = await market.put('pump-a/1.0.0', packOnWindows(files), admin);
  assert.deepEqual([status, body.entries, body.manifest.name], [201, 3, '水位'], JSON.stringify(body));
});

test('installers, sites and pages are stored as they come', async (t) => {
  const market = await startSigningMarket(t, { coSign: true });
  // What the four uploads share; the loop adds version, type and entry.
  const manifest = { name: '水泵', requestedCapabilities: [], appId: 'pump-a', backend: { healthUrl: 'http://x/' } };
  const site = packed('pump-a', '1.0.0');
  // `expected` lists the stored file name, the format, the number of entries and why no pipeline
  // runs. The extension comes from the file name in lower case, so `setup.EXE` is stored as
  // `1.0.0.exe`; with an empty file name it comes from the entry, so `app.apk` gives `1.0.1.apk`.
  // Only the zipped site is counted, with 2 entries. The versions rise from row to row because an
  // equal or lower one would be refused.
  for (const [version, type, entry, fileName, body, expected] of [
    ['1.0.0', 'cs', 'setup.exe', 'C:\\new\\setup.EXE', 'MZ', ['1.0.0.exe', 'raw', 0, 'raw_artifact']],
    ['1.0.1', 'android', 'app.apk', '', 'PK', ['1.0.1.apk', 'raw', 0, 'raw_artifact']],
    ['1.0.2', 'web', 'index.html', 'site.zip', site, ['1.0.2.zip', 'webzip', 2, 'web_artifact']],
    ['1.0.3', 'web', 'page.html', 'page.html', '<p>', ['1.0.3.html', 'raw', 0, 'web_artifact']],
  ] as const) {
    // The type is sent in capitals while the manifest has it in small letters; they must not count
    // as a mismatch.
    const headers = nativeHeaders(
      { ...manifest, version, type, entry },
      { 'x-market-type': type.toUpperCase(), 'x-market-filename': fileName },
    );
    const reply = await market.put(`pump-a/${version}`, Buffer.from(body), headers);
    assert.equal(reply.status, 201, JSON.stringify(reply.body));
    const meta = await readMeta(market.dataRoot, 'pump-a', version);
    const { artifactFile, artifactFormat, entries, pipeline, signedBy } = meta!;
    assert.deepEqual([artifactFile, artifactFormat, entries, pipeline?.reason], expected);
    assert.deepEqual([pipeline?.state, signedBy], ['not_applicable', 'market']);
    // Comparing lengths works for the text bodies too, as they are plain ASCII with one byte per
    // character.
    assert.equal(fs.readFileSync(path.join(market.dataRoot, 'artifacts/pump-a', artifactFile)).length, body.length);
  }
});

test('a version can be replaced until somebody submits it, and new ones must be higher', async (t) => {
  const market = await startSigningMarket(t, { coSign: true });
  // Shortens a reply to 201, or to the error code with the first telling word of its message: the
  // lock state or a version number. `已存在版本 1.0.1；…` becomes `version_not_increasing 1.0.1`, which
  // proves that the message names the highest version and not the one sent.
  const put = async (version: string, force?: boolean) => {
    const { status, body } = await market.put(`pump-a/${version}`, packed('pump-a', version), {
      ...admin,
      ...(force && { 'x-market-force': '1' }),
    });
    return status === 201 ? 201 : `${body.error} ${/已(?:送审|发布|下架)|\d+\.\d+\.\d+/.exec(body.message)?.[0]}`;
  };
  assert.equal(await put('1.0.1'), 201);
  assert.equal(await put('1.0.1'), 'version_not_increasing 1.0.1');
  assert.equal(await put('1.0.0'), 'version_not_increasing 1.0.1');
  // With force both the equal and the lower version get in, since the comparison with the highest
  // one is skipped.
  assert.equal(await put('1.0.1', true), 201);
  assert.equal(await put('1.0.0', true), 201);
  assert.equal(
    (await market.send('POST', `${API}/submissions`, { appId: 'pump-a', version: '1.0.1' }, admin)).status,
    200,
  );
  // Force skips the comparison only; the lock is checked before it and holds regardless.
  assert.equal(await put('1.0.1', true), 'version_locked 已送审');
  // Writes a version past the checks of the upload, which would refuse to replace a locked one in
  // the next round.
  const state = async (meta: object) => putArtifact(market.dataRoot, newVersion(meta), Buffer.from('x'));
  const rejected = { at: '', by: '', action: 'reject', comment: '' };
  // The last row has status `dev` again but a review on record. One review is enough to lock a
  // version, so a rejected package can't be exchanged under the comment it received.
  for (const [meta, word] of [
    [{ status: 'published' }, '已发布'],
    [{ status: 'offline' }, '已下架'],
    [{ status: 'dev', reviews: [rejected] }, '已送审'],
  ] as const) {
    await state({ version: '2.0.0', ...meta });
    assert.equal(await put('2.0.0', true), `version_locked ${word}`);
    // Deleting obeys the same lock as replacing.
    const removal = await market.send('DELETE', `${API}/artifacts/pump-a/2.0.0`, undefined, admin);
    assert.deepEqual([removal.status, removal.body.error], [409, 'version_locked']);
  }
  // 1.0.0 came in by force and was never submitted, so it may go; a second removal finds nothing.
  const remove = () => market.send('DELETE', `${API}/artifacts/pump-a/1.0.0`, undefined, admin);
  assert.deepEqual((await remove()).body, { ok: true, appId: 'pump-a', version: '1.0.0', action: 'unlisted' });
  assert.equal((await remove()).status, 404);
});

test('of uploads that meet, one wins', async (t) => {
  const market = await startSigningMarket(t);
  const [li, wang] = [await developerOf(market, 'li@example.com'), await developerOf(market, 'wang@example.com')];
  const taken = await Promise.all([li, wang].map((dev) => market.put('pump-a/1.0.0', packed('pump-a', '1.0.0'), dev)));
  // Either of the two may win, so the results are sorted before they are compared.
  assert.deepEqual((await Promise.all(taken.map(said))).sort(), ['201', '409 app_id_taken']);
  // `Promise.all` keeps the order of its input, so `taken[0]` is the reply to li whoever finished
  // first.
  const [owner, other] = taken[0]!.status === 201 ? [li, wang] : [wang, li];

  // `other` lost the first race and owns nothing, so exactly one of two new apps fits into a quota
  // of 1. Were the count and the claim separate steps, both could pass.
  const two = await Promise.all(['a1', 'a2'].map((id) => market.put(`${id}/1.0.0`, packed(id, '1.0.0'), other)));
  assert.deepEqual((await Promise.all(two.map(said))).sort(), ['201', '403 quota_exceeded']);
  const { quota, used, apps } = two.find(({ status }) => status === 403)!.body;
  assert.deepEqual([quota, used, apps.length], [1, 1, 1]);

  // The owner's quota is used up already, yet one upload succeeds: a further version of an owned
  // app costs no quota. The loser is measured against the version just stored.
  const same = await Promise.all([1, 2].map(() => market.put('pump-a/1.0.1', packed('pump-a', '1.0.1'), owner)));
  assert.deepEqual((await Promise.all(same.map(said))).sort(), ['201', '409 version_not_increasing']);
});

test('an app that was never published goes with all that names it', async (t) => {
  const market = await startSigningMarket(t);
  const [owner, other] = [await developerOf(market, 'li@example.com'), await developerOf(market, 'wang@example.com')];
  // Without headers nobody is signed in, which is the first refusal tried.
  const remove = async (headers = {}) => market.send('DELETE', `${API}/dev/apps/pump-a`, undefined, headers);
  const refused = async (headers: object, error: string) => assert.equal((await remove(headers)).body.error, error);
  await refused({}, 'unauthorized');
  // The same person is told `not_found` before the upload and succeeds after it.
  await refused(owner, 'not_found');
  await market.put('pump-a/1.0.0', packed('pump-a', '1.0.0'), owner);
  await refused(other, 'not_owner');
  // The trial gives the app a listing, and that is why `listingCleared` is true below. Nothing put
  // it into the catalogue, so `catalogCleared` stays false.
  await market.send('POST', `${API}/apps/pump-a/trial`, { version: '1.0.0' }, owner);
  const { status, body } = await remove(owner);
  const expected = { ok: true, appId: 'pump-a', action: 'deleted', versions: ['1.0.0(dev)'], catalogCleared: false };
  assert.deepEqual([status, body], [200, { ...expected, listingCleared: true }]);
  // Exactly one row: the three refused attempts above left none under this action.
  const { rows } = (await market.get(`${API}/admin/audit?action=app.delete_unpublished`, admin)).body;
  assert.deepEqual([rows.length, rows[0].target, rows[0].detail.listingCleared], [1, 'app:pump-a', true]);

  // A version taken offline was once published, so the app can't be deleted this way even by an
  // administrator, and the message names the version in its way.
  const offline = newVersion({ status: 'offline', version: '0.9.0' });
  await putArtifact(market.dataRoot, offline, Buffer.from('x'));
  const kept = await remove(admin);
  assert.deepEqual([kept.status, kept.body.error], [409, 'app_published']);
  assert.match(kept.body.message, /pump-a v0\.9\.0 /);
});

test('an app with a damaged record goes to nobody else, and keeps its packages', async (t) => {
  const market = await startSigningMarket(t, { coSign: true });
  const [li, wang] = [await developerOf(market, 'li@example.com'), await developerOf(market, 'wang@example.com')];
  const sent = packed('pump-a', '1.0.0');
  // Force is always sent, so that a refusal can't come from the version number.
  const put = (version: string, bytes: Buffer, who: typeof li) =>
    said(market.put(`pump-a/${version}`, bytes, { ...who, 'x-market-force': '1' }));
  assert.equal(await put('1.0.0', sent, li), '201');
  const stored = path.join(market.dataRoot, 'artifacts/pump-a/1.0.0');
  const record = fs.readFileSync(`${stored}.json`, 'utf8');
  // Cutting the JSON after 99 characters leaves a file that no longer parses, and with it the
  // owner becomes unreadable.
  fs.writeFileSync(`${stored}.json`, record.slice(0, 99));
  const other = packed('pump-a', '1.0.0', { name: '别的' });
  assert.equal(await put('1.0.0', other, wang), '500 version_record_damaged');
  // A different version is refused as well: one damaged record blocks the whole app, because its
  // owner can't be told from the rest.
  assert.equal(await put('1.1.0', packed('pump-a', '1.1.0'), wang), '500 version_record_damaged');
  assert.ok(fs.readFileSync(`${stored}.vapp`).equals(sent));
  // Once the record is back its owner can go on, which shows that the refusals changed nothing.
  fs.writeFileSync(`${stored}.json`, record);
  assert.equal(await put('1.1.0', packed('pump-a', '1.1.0'), li), '201');
});
