/*
 * Packs small apps, hands them to `extractVapp` or a local server, and compares what then lies on
 * disk with what should. Packages are real zip files in temporary folders, and two tests also run
 * the unpacked `index.mjs` as a child program. The steps of a test mostly share one `app` folder,
 * so their order counts: a package that is refused is judged by what the one before it left there.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { buildZip } from '#artifact';
import { sha256 } from '#common';
import { packOnWindows } from '#tests/archives';
import { asking, startProgram } from '#tests/service';
import { serve, tempDir } from '#tests/support';
import { downloadArtifactToCache, extractVapp } from '../artifact-unpack.ts';

type Files = Record<string, string>;

/**
 * Entries are handed over in the order of the object's keys. The test with the damaged package
 * needs this, as its broken entry must come after a good one.
 */
const zipOf = (files: Files) =>
  buildZip(Object.entries(files).map(([name, text]) => ({ name, data: Buffer.from(text) })));

/**
 * Each package lies in a temporary folder of its own, away from `app`. Otherwise `app.vapp` would
 * turn up where a test checks that nothing is left beside the app.
 */
function packed(t: TestContext, files: Files): string {
  const file = path.join(tempDir(t), 'app.vapp');
  fs.writeFileSync(file, zipOf(files));
  return file;
}

/**
 * Lists plain files only, so an empty folder or a symbolic link doesn't show. The order is by
 * UTF-16 code unit, which puts `图片` before `首页`.
 */
const filesIn = (folder: string) =>
  fs
    .readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(folder, path.join(entry.parentPath, entry.name)))
    .sort();

test('only names that stay in the folder are written', (t) => {
  const home = tempDir(t);
  const app = path.join(home, 'app');
  fs.mkdirSync(path.join(app, 'state'), { recursive: true });
  fs.mkdirSync(path.join(home, 'elsewhere'));
  // The link lies inside the app but leads out of it: `state/link/x.txt` looks harmless as a name,
  // yet writing it would put a file into `elsewhere`.
  fs.symlinkSync(path.join(home, 'elsewhere'), path.join(app, 'state', 'link'));
  const names = [
    '../up.txt',
    '/etc/root.txt',
    'a/../../mid.txt',
    'a..txt',
    'empty/',
    'state/link/x.txt',
    'pages\\b.txt',
  ];
  // Of the seven names only `pages\b.txt` counts, as `pages/b.txt`. `index.mjs` is added by the
  // unpacking and isn't part of `files`; without a manifest the type is `web`.
  const { files, manifest, type } = extractVapp(packed(t, Object.fromEntries(names.map((name) => [name, 'x']))), app);
  assert.deepEqual({ files, manifest, type }, { files: 1, manifest: null, type: 'web' });
  // Lists `home` rather than `app`, so that a file written one level up or through the link would
  // show.
  assert.deepEqual(filesIn(home), ['app/index.mjs', 'app/pages/b.txt']);
});

test('an app that a Chinese Windows packed is unpacked with all its pages', (t) => {
  const home = tempDir(t);
  // The manifest starts with a byte order mark, which `JSON.parse` refuses, so it has to be gone
  // before parsing. One page has a backslash in its name and must end up in a folder.
  const files = { 'manifest.json': '\ufeff{"entry":"首页.html"}', '首页.html': '', '图片\\水位.html': '' };
  fs.writeFileSync(path.join(home, 'app.vapp'), packOnWindows(files));
  const { manifest } = extractVapp(path.join(home, 'app.vapp'), path.join(home, 'app'));
  assert.deepEqual(manifest, { entry: '首页.html' });
  assert.deepEqual(filesIn(path.join(home, 'app')), ['index.mjs', 'manifest.json', '图片/水位.html', '首页.html']);
});

test('a new package replaces all but the state, and one that cannot be used changes nothing', (t) => {
  const app = path.join(tempDir(t), 'app');
  extractVapp(packed(t, { 'index.mjs': 'old', 'old.html': '', 'state/own.json': '1' }), app);
  // Stands for what an app writes while it runs: this file is in neither package and must outlive
  // the replacement.
  fs.writeFileSync(path.join(app, 'state/config.json'), 'kept');
  // `app.json` is cut off in the middle and still doesn't stop the unpacking. The type is read
  // without regard to case, and with an `index.mjs` of its own the package needs no
  // `backend.entry`. A state file that the package brings replaces the one on disk, hence `2`
  // below.
  const next = { 'index.mjs': 'new', 'app.json': '{"half', 'manifest.json': '{"type":"CS"}', 'state/own.json': '2' };
  assert.deepEqual(extractVapp(packed(t, next), app).type, 'cs');
  const expected = ['app.json', 'index.mjs', 'manifest.json', 'state/config.json', 'state/own.json'];
  assert.deepEqual(filesIn(app), expected);
  assert.equal(fs.readFileSync(path.join(app, 'state/own.json'), 'utf8'), '2');

  // `index.mjs` is whole and comes first, so the fault shows only at `z.txt`, when a good entry
  // has already been met. Were entries written straight into `app`, its `index.mjs` would now read
  // `half`.
  const damaged = packed(t, { 'index.mjs': 'half', 'z.txt': 'z' });
  const bytes = fs.readFileSync(damaged);
  // Local headers alone carry this signature, the central directory has another, so the last match
  // is the header of `z.txt`.
  bytes.writeUInt32LE(0, bytes.lastIndexOf(Buffer.from('PK\x03\x04'))); // the last entry can't be read
  fs.writeFileSync(damaged, bytes);
  assert.throws(() => extractVapp(damaged, app), /zip_bad_local_header/);
  assert.throws(() => extractVapp(packed(t, { 'manifest.json': '{"type":"cs"}' }), app), {
    code: 'cs_backend_missing',
  });
  assert.deepEqual(filesIn(app), expected);
  assert.equal(fs.readFileSync(path.join(app, 'index.mjs'), 'utf8'), 'new');
  assert.deepEqual(fs.readdirSync(path.dirname(app)), ['app'], 'nothing is left beside it');
});

test('a folder whose replacement was cut off comes back', (t) => {
  const app = path.join(tempDir(t), 'app');
  extractVapp(packed(t, { 'index.mjs': 'old' }), app);
  // Recreates the moment between two renames: the old folder has been moved aside and no new one
  // has taken its place.
  fs.renameSync(app, `${app}.old`);
  // Even a package that is refused must first bring the old folder back.
  assert.throws(() => extractVapp(packed(t, { 'manifest.json': '{"type":"cs"}' }), app));
  assert.equal(fs.readFileSync(path.join(app, 'index.mjs'), 'utf8'), 'old');

  // Kept before the mock is set, or the mock would call itself without end.
  const { renameSync } = fs;
  t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    // Only the move of the new folder into place fails. Other renames go through, so the old
    // folder can be moved aside and back again.
    if (from.endsWith('.new')) throw new Error('a scanner has it open');
    renameSync(from, to);
  });
  assert.throws(() => extractVapp(packed(t, { 'index.mjs': 'new' }), app), { message: 'a scanner has it open' });
  assert.equal(fs.readFileSync(path.join(app, 'index.mjs'), 'utf8'), 'old');
});

test('an app with a back end starts with the file that it declares', async (t) => {
  const app = path.join(tempDir(t), 'app');
  // The four backslashes are two in the JSON and one once parsed. The entry `/back\it's 100%.mjs`
  // thus has to find `back/it's 100%.mjs`, and its quote and percent sign have to survive on the
  // way into `index.mjs`.
  const files = { 'manifest.json': '{"type":"cs","backend":{"entry":"/back\\\\it\'s 100%.mjs"}}' };
  extractVapp(packed(t, { ...files, "back/it's 100%.mjs": 'console.log("started")' }), app);
  await startProgram(path.join(app, 'index.mjs'), {}, app).line(/started/);

  // In the second case there is no `backend`, and the reason names the top-level `entry` instead.
  const cases: [manifest: object, reason: string][] = [
    [{}, '未声明 backend.entry'],
    [{ entry: 'index.html' }, 'backend.entry 不是 .mjs/.js（index.html）'],
    [{ backend: { entry: '/gone.mjs' } }, 'backend.entry 指向的文件不在包里（gone.mjs）'],
    [{ backend: { entry: '../other.mjs' } }, 'backend.entry 指向的文件不在包里（../other.mjs）'],
  ];
  // The file really exists beside the app, so the last case is refused for lying outside the
  // package and not for being absent.
  fs.writeFileSync(path.join(app, '../other.mjs'), '');
  for (const [manifest, reason] of cases) {
    const file = packed(t, { 'manifest.json': JSON.stringify({ type: 'cs', ...manifest }) });
    assert.throws(
      () => extractVapp(file, app),
      (fault: Error & { detail: { reason: string } }) =>
        fault.detail.reason === reason && fault.message.includes(reason),
    );
  }
});

test('an app without a back end is served by a program of its own', async (t) => {
  const app = path.join(tempDir(t), 'app');
  // Pasted unescaped into the generated script, this `appId` would close its string and end the
  // program at the start.
  const manifest = { appId: 'pump"; process.exit(1); "', version: '1.2.0', entry: 'pages/home.html' };
  const files = { 'pages/home.html': '<p>泵</p>', 'pages/sub/Style.CSS': 'p{}', 'secret.json': '{}' };
  extractVapp(packed(t, { ...files, 'manifest.json': JSON.stringify(manifest) }), app);
  // With port 0 the system picks a free one; the line that the program prints is where the test
  // learns which.
  const program = startProgram(path.join(app, 'index.mjs'), { PORT: '0', HOST: '127.0.0.1', VM_ID: 'vm_1' }, app);
  t.after(program.kill);
  const [, port] = await program.line(/^\[vapp-web\] pump.*@1\.2\.0 on 127\.0\.0\.1:(\d+)$/);
  const { get } = asking(`http://127.0.0.1:${port}`);

  // `at` differs from run to run, so it is taken out of the comparison and only has to be a date.
  const { at, ...health } = (await get('/health')).body;
  assert.deepEqual(health, { ok: true, appId: manifest.appId, version: '1.2.0', vm: 'vm_1', type: 'web' });
  assert.ok(Date.parse(at));
  assert.deepEqual((await get('/api/summary')).body, { ...manifest, type: 'web' });
  const page = await get('/?from=here');
  assert.deepEqual([page.body, page.headers.get('content-type')], ['<p>泵</p>', 'text/html; charset=utf-8']);
  // Paths start at the folder of the entry page, here `pages`. `%2E` is decoded to a dot, and the
  // upper-case extension still gives the CSS type.
  assert.equal((await get('/sub/Style%2ECSS')).headers.get('content-type'), 'text/css; charset=utf-8');
  // A folder, a broken escape, two ways out of `pages` and a null byte. `secret.json` does exist
  // one level up, so its 404 shows that the path is held back. The reply repeats each path as it
  // was asked, not decoded.
  for (const asked of ['/sub/', '/%zz', '/..%2fsecret.json', '/%2Fetc/passwd', '/home.html%00']) {
    assert.deepEqual(await get(asked), { status: 404, body: { error: 'not_found', path: asked } });
  }
  assert.equal(await program.stop(), 0);
});

test('a package is fetched into the cache under its digest, or not at all', async (t) => {
  const cache = path.join(tempDir(t), 'artifacts-cache');
  const bytes = zipOf({ 'index.html': 'x'.repeat(200_000) });
  const digest = sha256(bytes);
  // `/app` gives the package only to who accepts its type. `/silent` begins and never ends, and
  // `/cut` promises ten bytes but breaks off after four.
  const url = await serve(t, (req, res) => {
    if (req.url === '/moved') res.writeHead(302, { location: '/app' }).end();
    else if (req.url === '/app') res.end(req.headers.accept === 'application/vnd.vapp' ? bytes : 'the page inside');
    else if (req.url === '/silent') res.write('begun');
    else if (req.url === '/cut') res.writeHead(200, { 'content-length': 10 }).write('half', () => res.destroy());
    else res.writeHead(req.url === '/empty' ? 200 : 410).end();
  });
  const file = path.join(cache, `${digest}.vapp`);
  const expected = { file, sha256: digest, bytes: bytes.length };
  // The redirect is followed with the `accept` header kept, and the digest is compared without its
  // spaces and in lower case, which is also how the file is named.
  assert.deepEqual(await downloadArtifactToCache(`${url}/moved`, cache, ` ${digest.toUpperCase()} `), expected);
  assert.ok(fs.readFileSync(file).equals(bytes));

  const faults: [place: string, digest: string, fault: RegExp][] = [
    ['/gone', '', /^拉取制品失败 HTTP 410：http.*\/gone$/],
    ['/empty', '', /^拉取到的制品为空$/],
    ['/app', `${'0'.repeat(63)}1`, new RegExp(`^制品 sha256 不匹配：期望 0{12}…，实际 ${digest.slice(0, 12)}…$`)],
    ['/silent', '', /没有收到数据/],
    ['/cut', '', /./],
  ];
  for (const [place, expected, message] of faults) {
    // Only the silent server gets a short limit, so the test needn't sit out the usual one.
    const limit = place === '/silent' ? 50 : undefined;
    await assert.rejects(downloadArtifactToCache(url + place, cache, expected, limit), { message }, place);
  }
  // The file of the first download is still there, and no failed one has left a part of itself.
  assert.deepEqual(fs.readdirSync(cache), [`${digest}.vapp`], 'nothing else is left');
});
