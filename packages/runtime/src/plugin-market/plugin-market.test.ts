/*
 * Exercises the market through its public functions, with real folders in a temporary root and
 * signed packages from a test publisher. Each test that installs gets its own bench, holding one
 * plugin without a record that stands for those shipped with the client. Refusals are compared by
 * their error codes, and the plugin folder is compared before and after to show that a refused or
 * failed installation left no files. Network tests run against a local server whose replies are
 * changed between calls.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { deflateRawSync } from 'node:zlib';
import { encodeText } from '#common';
import { packOnWindows } from '#tests/archives';
import { createPublisher, type Publisher } from '#tests/doubles/publisher';
import { startUpstream } from '#tests/doubles/upstream';
import { setEnv, tempDir } from '#tests/support';
import {
  compareVersions,
  downloadBytes,
  fetchIndex,
  inspectPackage,
  installedList,
  installPlugin,
  isBuiltin,
  uninstallPlugin,
  urlAllowed,
} from '../plugin-market.ts';
import { loadPlugins } from '../plugins/library.ts';

/**
 * One key pair for the whole run; a further `createPublisher()` plays a signer whose key is not
 * the trusted one.
 */
const publisher = createPublisher();

interface Bench {
  root: string;
  install(buf: Buffer, extra?: Partial<Parameters<typeof installPlugin>[0]>): ReturnType<typeof installPlugin>;
  /** Every file of the plugin folder, staging included, with its text. */
  plugins(): Record<string, string>;
}

function bench(t: TestContext): Bench {
  const root = tempDir(t);
  // The key itself is given here, not a path, so `loadTrustKey` writes it to the state folder
  // before loading it.
  setEnv(t, { PLUGIN_TRUST_PUB: publisher.trustKey });
  fs.mkdirSync(path.join(root, 'plugins', 'shipped'), { recursive: true });
  fs.writeFileSync(path.join(root, 'plugins', 'shipped', 'manifest.json'), '{"version":"1.0"}');
  return {
    root,
    // `extra` comes last so that a case can replace any field, the correct signature included.
    install: (buf, extra) => installPlugin({ root, buf, sigB64: publisher.sign(buf), actor: 'wang', ...extra }),
    // Lists files only, so an empty staging folder that remains makes no difference to a
    // comparison.
    plugins: () =>
      Object.fromEntries(
        fs
          .readdirSync(path.join(root, 'plugins'), { recursive: true, withFileTypes: true })
          .filter((entry) => entry.isFile())
          .map((entry) => path.join(entry.parentPath, entry.name))
          .map((file) => [
            path.relative(path.join(root, 'plugins'), file).replaceAll(path.sep, '/'),
            fs.readFileSync(file, 'utf8'),
          ]),
      ),
  };
}

test('versions are ordered by their numbers', () => {
  // `1.10.0` beats `1.9.9` because 10 > 9 as numbers, while as text it would lose. Missing parts
  // count as zero, and so does a missing version.
  const cases: [string | undefined, string | undefined, number][] = [
    ['1.10.0', '1.9.9', 1],
    ['2', '2.0.0', 0],
    ['1.0.0-beta', '1.0.0', 0],
    ['1.0.0-1', '1.0.0', 1],
    [undefined, '0.1', -1],
  ];
  for (const [a, b, order] of cases) {
    assert.equal(compareVersions(a, b), order, `${a} ${b}`);
    // Swapping the arguments must flip the sign. Zero is spelled out because `-0` and `0` differ
    // under strict `assert.equal`.
    assert.equal(compareVersions(b, a), order ? -order : 0, `${b} ${a}`);
  }
});

test('packages come from listed hosts, and in the clear from this machine alone', () => {
  // `localhost` is left out on purpose of the case below: being this machine does not help a host
  // that is not listed.
  const hosts = ['market.example', '127.0.0.1'];
  const cases: [unknown, string][] = [
    ['https://MARKET.example/a', 'https://market.example/a'],
    ['http://127.0.0.1:8/a', 'http://127.0.0.1:8/a'],
    ['http://market.example/a', 'https_required'],
    ['file://market.example/a', 'https_required'],
    ['https://market.example.evil/a', 'host_not_allowed:market.example.evil'],
    ['http://localhost/a', 'host_not_allowed:localhost'],
    ['/a', 'bad_url'],
    [undefined, 'bad_url'],
  ];
  // The host is judged before the protocol, which is why `file:` on a listed host ends in
  // `https_required`.
  for (const [url, expected] of cases) {
    const allowed = urlAllowed(url, { hosts });
    assert.equal(allowed.ok ? allowed.url : allowed.error, expected, String(url));
  }
});

test('a redirect leads to allowed hosts only', async (t) => {
  const server = await startUpstream(t, { 'GET /there': { body: 'found' } });
  const redirect = (location: string) => ({ status: 302, headers: { location } });
  server.replies['GET /near'] = redirect('/there');
  server.replies['GET /far'] = redirect('https://elsewhere.example/there');
  // Leads to itself. With at most 5 redirects followed, six requests are made before
  // `downloadBytes` gives up.
  server.replies['GET /round'] = redirect('/round');
  // Turns success and failure alike into text, so an error reads as `Error: ` and its message.
  const load = (name: string) =>
    downloadBytes(`${server.url}/${name}`, { timeoutMs: 5000, hosts: ['127.0.0.1'] }).then(String, String);
  assert.equal(await load('near'), 'found');
  assert.equal(await load('far'), 'Error: host_not_allowed:elsewhere.example');
  assert.equal(await load('round'), 'Error: too_many_redirects');
  assert.equal(await load('none'), 'Error: http_404');
});

test('only a verified catalogue counts, and the last one stands in when the market is away', async (t) => {
  const { root } = bench(t);
  const server = await startUpstream(t);
  // The two extra slashes must vanish, or the paths asked for would not match the server's
  // replies.
  setEnv(t, { PLUGIN_MARKET_BASE: `${server.url}//` });
  const ask = async () => {
    const found = await fetchIndex({ root });
    return found.ok ? [found.cached, found.index.plugins?.map(({ id }) => id)] : found.error;
  };
  // Nothing is published and nothing cached yet, so there is no catalogue to fall back on.
  assert.equal(await ask(), 'market_unavailable');
  publisher.publish(server, [{ id: 'pumps', version: '1', url: '' }]);
  assert.deepEqual(await ask(), [false, ['pumps']]);

  // Kept because the next replies overwrite it; it belongs to the catalogue that was accepted.
  const signature = server.replies['GET /index.json.sig']!;
  // Properly signed, but with a key the bench does not trust. Although a good catalogue is cached
  // by now, the answer is a failure.
  createPublisher().publish(server, [{ id: 'forged', version: '1', url: '' }]);
  assert.equal(await ask(), 'signature_invalid');
  // A valid signature over broken JSON: this gets past the verification and fails at the parsing.
  server.replies['GET /index.json'] = { body: '[' };
  server.replies['GET /index.json.sig'] = { body: publisher.sign(Buffer.from('[')) };
  assert.equal(await ask(), 'bad_index_json');
  server.replies['GET /index.json'] = { status: 503 };
  server.replies['GET /index.json.sig'] = signature;
  // The 503 makes the download throw, so the cache answers. That it still says `pumps` shows that
  // neither refused catalogue replaced the stored one.
  assert.deepEqual(await ask(), [true, ['pumps']]);
});

test('without a usable trust key nothing is trusted', async (t) => {
  const { root, install } = bench(t);
  // Answers both requests with `{}`, so the text that arrives as signature is not one.
  const fetchImpl = async () => Buffer.from('{}');
  const file = path.join(root, 'key.pem');
  fs.writeFileSync(file, publisher.trustKey);
  const cases: [string | undefined, RegExp][] = [
    [undefined, /^trust_key_missing$/],
    [path.join(root, 'none.pem'), /^trust_key_invalid:ENOENT/],
    [file, /^signature_invalid$/], // the key is found, the catalogue is not signed
  ];
  // The catalogue reports why the key could not be used, whereas an installation says
  // `signature_invalid` whatever the reason. Only the last case has a key that loads, and there
  // the signed package installs.
  for (const [given, error] of cases) {
    setEnv(t, { PLUGIN_TRUST_PUB: given });
    const found = await fetchIndex({ root, fetchImpl });
    assert.match(found.ok ? '' : found.error, error);
    const installed = install(publisher.pack('pumps', '1.0'));
    assert.equal(installed.ok ? 'ok' : installed.error, given === file ? 'ok' : 'signature_invalid');
  }
});

test('a package that is not what it says is refused, and nothing is written', (t) => {
  const { install, plugins } = bench(t);
  const before = plugins();
  const good = publisher.pack('pumps', '1.0');
  // 2,000 files plus the manifest make 2,001 entries, one over the limit.
  const many = Object.fromEntries(Array.from({ length: 2000 }, (_, n) => [`f${n}`, '']));
  // Replaces the manifest that `pack` would write, for texts that id and version alone cannot
  // produce.
  const manifest = (text: string) => publisher.pack('', '', { 'manifest.json': text });
  // Each row holds a name, the package, fields that differ from a correct request, and the code
  // expected. `install` signs whatever buffer it gets, so apart from the row with another key a
  // refusal is due to the content or to what was expected of it.
  const cases: [string, Buffer, Partial<Parameters<typeof installPlugin>[0]>, string][] = [
    ['empty', Buffer.alloc(0), {}, 'empty_package'],
    ['another key', good, { sigB64: createPublisher().sign(good) }, 'signature_invalid'],
    ['another digest', good, { expectedSha256: 'a'.repeat(64) }, 'sha256_mismatch'],
    ['another plugin', good, { expectedId: 'fans' }, 'id_mismatch'],
    ['no archive', Buffer.from('x'.repeat(99)), {}, 'bad_zip'],
    ['2001 entries', publisher.pack('pumps', '1.0', many), {}, 'too_many_entries'],
    ['out of its folder', publisher.pack('pumps', '1.0', { 'a/../../x': '' }), {}, 'unsafe_entry'],
    ['absolute', publisher.pack('pumps', '1.0', { '/etc/x': '' }), {}, 'unsafe_entry'],
    ['a second manifest', publisher.pack('pumps', '1.0', { './manifest.json': '{}' }), {}, 'unsafe_entry'],
    ['the same on Windows', publisher.pack('pumps', '1.0', { 'Manifest.json': '{}' }), {}, 'unsafe_entry'],
    ['the same by another name', publisher.pack('pumps', '1.0', { 'manifest.json::$DATA': '{}' }), {}, 'unsafe_entry'],
    ['a winding way', publisher.pack('pumps', '1.0', { 'a//x': '', 'a/./y': '' }), {}, 'unsafe_entry'],
    ['a drive', publisher.pack('pumps', '1.0', { 'c:x': '' }), {}, 'unsafe_entry'],
    ['a backslash', publisher.pack('pumps', '1.0', { 'a\\x': '' }), {}, 'unsafe_entry'],
    ['damaged manifest', manifest('{'), {}, 'manifest_bad_json'],
    ['a list as manifest', manifest('[]'), {}, 'manifest_bad_json'],
    ['bad id', publisher.pack('Pumps_1', '1.0'), {}, 'manifest_bad_id'],
    ['a list as id', manifest('{"id":["pumps"],"version":"1"}'), {}, 'manifest_bad_id'],
    ['no version', publisher.pack('pumps', ' '), {}, 'manifest_bad_version'],
  ];
  for (const [name, buf, extra, error] of cases) {
    const result = install(buf, extra);
    assert.equal(result.ok ? 'ok' : result.error, error, name);
  }
  // Compared once after all the rows: a file written by any of them would show up here.
  assert.deepEqual(plugins(), before);
});

test('a plugin that a Chinese Windows packed is installed with all its files', (t) => {
  const { root, install, plugins } = bench(t);
  const manifest = JSON.stringify({ id: 'pumps', version: '1.0', kind: 'persona', title: '水泵' });
  // The manifest is encoded in GB18030 instead of UTF-8, and the path has a backslash. Both must
  // be understood, and the entry must end up in a real subfolder.
  const files = { 'manifest.json': encodeText(manifest, 'gb18030')!, '说明\\水位.md': '' };
  assert.partialDeepStrictEqual(install(packOnWindows(files)), { ok: true });
  assert.ok(Object.hasOwn(plugins(), 'pumps/说明/水位.md'));
  assert.equal(installedList({ root })[0]!.title, '水泵');
  assert.equal(loadPlugins({ root }).plugins[0]!.title, '水泵');
});

test('a package may unpack to 50 MiB and no more, however small it claims to be', () => {
  // What the manifest leaves of the limit, so the first size hits 50 MiB exactly and the second
  // exceeds it by one byte.
  const rest = (50 << 20) - manifestSize(publisher);
  for (const [size, expected] of [
    [rest, 'ok'],
    [rest + 1, 'too_large'],
  ] as const) {
    const result = inspectPackage(deflated(publisher.pack('pumps', '1.0', { big: '' }), Buffer.alloc(size)));
    assert.equal(result.ok ? 'ok' : result.error, expected);
  }
});

/**
 * Packs the same id and version as the test above, so the manifest has the same length.
 */
function manifestSize({ pack }: Publisher): number {
  const inspected = inspectPackage(pack('pumps', '1.0'));
  return inspected.ok ? inspected.files[0]!.data.length : 0;
}

/** The archive with its last, empty entry holding compressed data, while its stated size stays 0. */
function deflated(zip: Buffer, data: Buffer): Buffer {
  // Raw deflate, without the zlib header, is what a zip entry holds.
  const packed = deflateRawSync(data, { level: 1 });
  // The end record is 22 bytes long when the archive has no comment and keeps the directory's
  // offset at byte 16, thus 6 bytes before the end.
  const directoryAt = zip.readUInt32LE(zip.length - 6);
  // The last entry is empty, so its data would start just where the directory does; bytes put
  // there become its content.
  const archive = Buffer.concat([zip.subarray(0, directoryAt), packed, zip.subarray(directoryAt)]);
  // The directory has moved back by the length of the inserted data.
  archive.writeUInt32LE(directoryAt + packed.length, archive.length - 6);
  // These four bytes open each directory header; the last match is the header of the last entry.
  const entryAt = archive.lastIndexOf(Buffer.from([0x50, 0x4b, 1, 2]));
  // At 10 lies the compression method, 8 for deflate, and at 20 the compressed size. The unpacked
  // size at 24 stays 0, so a limit that relied on it would be passed.
  archive.writeUInt16LE(8, entryAt + 10);
  archive.writeUInt32LE(packed.length, entryAt + 20);
  return archive;
}

test('a plugin is installed, updated and removed, each with a record', (t) => {
  const { root, install, plugins } = bench(t);
  const file = path.join(root, 'var', 'plugin-market', 'installed.json');
  fs.mkdirSync(path.dirname(file), { recursive: true });
  // Broken JSON, to show that a damaged record file does not stop an installation.
  fs.writeFileSync(file, '{"pumps":');
  // `docs/` is an entry for a folder, which must not be written as a file.
  const first = install(publisher.pack('pumps', '1.0', { 'docs/': '', 'docs/a.md': '旧' }));
  assert.ok(first.ok && first.audit && !first.updated);
  const second = install(publisher.pack('pumps', '1.1', { 'b.md': '新' }), { source: 'file' });
  assert.ok(second.ok && second.updated);
  // `docs/a.md` from 1.0 is gone: an update replaces the whole folder and does not merge into it.
  assert.deepEqual(Object.keys(plugins()).sort(), ['pumps/b.md', 'pumps/manifest.json', 'shipped/manifest.json']);
  const record = JSON.parse(fs.readFileSync(file, 'utf8')).pumps;
  // The time differs with every run, so it is blanked before comparing.
  assert.deepEqual(
    { ...record, installedAt: '' },
    {
      version: '1.1',
      sha256: second.sha256,
      installedAt: '',
      source: 'file',
      actor: 'wang',
      previous: '1.0',
    },
  );
  // The damaged file was put aside under another name, not overwritten.
  assert.ok(fs.readdirSync(path.dirname(file)).some((name) => name.startsWith('installed.json.damaged-')));
  // Two entries for one id, 1.1 and then 1.2. The first one counts, so the installed 1.1 is not
  // updatable.
  const index = { plugins: [1, 2].map((version) => ({ id: 'pumps', version: `1.${version}`, url: '' })) };
  assert.deepEqual(
    installedList({ root, index }).map((row) => [row.id, row.title, row.source, row.latestVersion, row.updatable]),
    [
      ['pumps', '插件 pumps', 'market', '1.1', false],
      ['shipped', 'shipped', 'builtin', '', false],
    ],
  );

  const remove = (id: string) => {
    const result = uninstallPlugin({ root, id });
    return result.ok ? result.version : result.error;
  };
  // The order matters: the second `pumps` finds the folder already removed by the first.
  assert.deepEqual(['..', 'fans', 'shipped', 'pumps', 'pumps'].map(remove), [
    'bad_plugin_id',
    'plugin_not_found',
    'builtin_protected',
    '1.1',
    'plugin_not_found',
  ]);
  assert.deepEqual(Object.keys(plugins()), ['shipped/manifest.json']);
  const audit = fs
    .readFileSync(path.join(root, 'var', 'plugins', 'audit.jsonl'), 'utf8')
    .trim()
    .split('\n');
  // Three changes, three lines: the refused removals left no trace in the audit.
  assert.deepEqual(
    audit.map((line) => JSON.parse(line)).map(({ source, action, version }) => [source, action, version]),
    [
      ['market', 'install', '1.0'],
      ['market', 'update', '1.1'],
      ['market', 'uninstall', '1.1'],
    ],
  );
});

test('an installation that fails half way leaves the old plugin as it was', (t) => {
  const { root, install, plugins } = bench(t);
  assert.ok(install(publisher.pack('pumps', '1.0', { old: '' })).ok);
  const before = plugins();
  // `a` is a file and `a/b` needs it to be a folder, so unpacking breaks off after the checks have
  // passed.
  const clash = install(publisher.pack('pumps', '2.0', { a: '', 'a/b': '' }));
  assert.equal(clash.ok ? 'ok' : clash.error, 'install_failed');
  assert.deepEqual(plugins(), before, 'while unpacking');

  // The key moves to a file outside the state folder. Given as text it would have to be written
  // there, and the installation would already fail at the signature instead of at its record.
  const key = path.join(root, 'key.pem');
  fs.writeFileSync(key, publisher.trustKey);
  setEnv(t, { PLUGIN_TRUST_PUB: key });
  fs.rmSync(path.join(root, 'var', 'plugin-market'), { recursive: true });
  fs.writeFileSync(path.join(root, 'var', 'plugin-market'), 'a file where the records should be');
  // `pumps` has an old folder to bring back, `fans` has none and must leave nothing behind.
  for (const id of ['pumps', 'fans']) assert.equal(install(publisher.pack(id, '2.0')).ok, false);
  assert.deepEqual(plugins(), before, 'while keeping its record');
  // Every object inherits `constructor`, so a plain lookup would take it for a record.
  assert.ok(isBuiltin(root, 'constructor'));
});
