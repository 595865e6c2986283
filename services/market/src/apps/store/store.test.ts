/*
 * Runs the store against real temporary folders and compares both its answers and the files on
 * disk. Each test begins with storeWith, which prepares a root of its own and uploads the versions
 * it is given. The tests cover the files that make up a version, simultaneous changes to one
 * record, the summaries of apps, and ids or file names that point out of the store.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { newVersion } from '#tests/market/versions';
import { tempDir } from '#tests/support';
import * as store from '../../store.ts';

const packed = Buffer.from('package');

async function storeWith(t: TestContext, ...metas: Parameters<typeof newVersion>[0][]): Promise<string> {
  const root = tempDir(t);
  await store.ensureRoot(root);
  for (const meta of metas) await store.putArtifact(root, newVersion(meta), packed);
  return root;
}

test('a version is its package, its signature and a record', async (t) => {
  const root = await storeWith(t);
  const folder = path.join(root, 'artifacts/pump-a');
  // The last two arguments are the signature and the name of the package file. The signature keeps
  // its .vapp.sig name although the package is stored as .exe.
  await store.putArtifact(root, newVersion({}), packed, 'c2ln', '1.0.0.exe');
  assert.deepEqual(fs.readdirSync(folder), ['1.0.0.exe', '1.0.0.json', '1.0.0.vapp.sig']);
  const meta = await store.readMeta(root, 'pump-a', '1.0.0');
  assert.equal(fs.readFileSync(store.storedArtifactPath(root, meta!), 'utf8'), 'package');
  assert.match(fs.readFileSync(store.metaPath(root, 'pump-a', '1.0.0'), 'utf8'), /^{\n {2}"appId": "pump-a"/);

  // Uploading the same version again without a signature has to remove the old signature file, or
  // it would lie beside a package that it was not given with.
  await store.putArtifact(root, newVersion({}), packed, '', '1.0.0.exe');
  assert.equal(fs.existsSync(store.sigPath(root, 'pump-a', '1.0.0')), false);
  await store.deleteArtifact(root, 'pump-a', '1.0.0');
  assert.deepEqual(fs.readdirSync(folder), []);
});

test('changes to a record lose nothing of each other', async (t) => {
  const root = await storeWith(t, {});
  const before = await store.readMeta(root, 'pump-a', '1.0.0');
  const bump = () => store.bumpDownloads(root, 'pump-a', '1.0.0');
  // Both counts must arrive: if each read the record before the other had written, the total would
  // be 1 and not 2. The bump of 9.0.0, which does not exist, must not reject, because Promise.all
  // would then fail.
  await Promise.all([bump(), bump(), store.bumpDownloads(root, 'pump-a', '9.0.0')]);
  assert.deepEqual(await store.readMeta(root, 'pump-a', '1.0.0'), { ...before, downloads: 2 });
  const changed = await store.updateMeta(root, 'pump-a', '1.0.0', { status: 'review' });
  // The time is blanked on both sides, so that only the status and the count are compared with the
  // record from before.
  assert.deepEqual({ ...changed, updatedAt: '' }, { ...before, downloads: 2, status: 'review', updatedAt: '' });
  assert.equal(await store.updateMeta(root, 'pump-a', '9.0.0', { status: 'review' }), null);

  const order: string[] = [];
  const write = (version: string, name: string, fails = false) =>
    store.serializeMetaWrite('pump-a', version, async () => {
      order.push(`${name} begins`);
      // Gives way to the event loop between the two notes, so a write that is not held back gets
      // its chance to begin in the gap.
      await new Promise(setImmediate);
      order.push(`${name} ends`);
      if (fails) throw new Error(name);
      return name;
    });
  // 'a' and 'b' change the same version, so 'b' has to wait, and it must still run after 'a' has
  // failed. 'c' belongs to another version and may begin while 'a' is unfinished.
  const results = await Promise.allSettled([write('1.0.0', 'a', true), write('1.0.0', 'b'), write('2.0.0', 'c')]);
  assert.deepEqual(
    results.map(({ status }) => status),
    ['rejected', 'fulfilled', 'fulfilled'],
  );
  assert.ok(order.indexOf('a ends') < order.indexOf('b begins'));
  assert.ok(order.indexOf('c begins') < order.indexOf('a ends'));
});

test('apps are listed by their latest upload, with what their versions say', async (t) => {
  // 1.2.10 must rank above 1.2.9, which a comparison as text would turn round. The app id
  // 'constructor' is also the name of an inherited property, so a lookup in a plain object would
  // find something that is not an app.
  const root = await storeWith(
    t,
    { version: '1.2.9', status: 'published', size: 5, trusted: true, uploadedAt: '2027-01-01' },
    {
      version: '1.2.10',
      uploadedAt: '2027-01-02',
      ownerId: 'dev_1',
      manifest: { name: '水泵', type: 'cs', author: 'A' },
    },
    { appId: 'constructor', uploadedAt: '2027-01-03' },
    { appId: 'damaged', uploadedAt: '2027-01-04' },
  );
  // JSON that is cut off can't be parsed. This app has the latest upload of all and would head the
  // list if its record counted.
  fs.writeFileSync(store.metaPath(root, 'damaged', '1.0.0'), '{"appId": ');
  fs.mkdirSync(path.join(root, 'artifacts/Old_App'));
  const [first, pump, ...more] = await store.listApps(root);
  assert.deepEqual([first?.appId, more], ['constructor', []]);
  const { versions, ...summary } = pump!;
  // The name, type and author come from 1.2.10, the highest version, while the published fields
  // come from 1.2.9. `publishedAt` is the upload date, as that record has no publishing date, and
  // `trusted` is false because one trusted version out of two is not enough.
  assert.deepEqual(summary, {
    appId: 'pump-a',
    name: '水泵',
    description: '',
    type: 'cs',
    author: 'A',
    latestVersion: '1.2.10',
    publishedVersion: '1.2.9',
    publishedAt: '2027-01-01',
    publishedSize: 5,
    publishedTrusted: true,
    requestedCapabilities: [],
    updatedAt: '2027-01-02',
    versionCount: 2,
    trusted: false,
  });
  assert.deepEqual(
    versions.map((row) => [row.version, row.statusLabel, row.actionable, row.kind, row.signature, row.reviews]),
    [
      ['1.2.10', '开发版', false, 'app', 'none', []],
      ['1.2.9', '已发布', true, 'app', 'none', []],
    ],
  );
  assert.equal(await store.ownerOf(root, 'pump-a'), 'dev_1');
  assert.equal(await store.ownerOf(root, 'constructor'), null);
  const listed = await store.listVersions(root, { status: 'dev', kind: 'app' });
  assert.deepEqual(
    listed.map(({ appId, version }) => `${appId}@${version}`),
    ['constructor@1.0.0', 'pump-a@1.2.10'],
  );
  assert.deepEqual(await store.listVersions(root, { appId: 'pump-a', kind: 'connector' }), []);

  // With the only published version gone, the published fields turn null; `publishedTrusted` too,
  // since false would speak of a version that isn't there.
  await store.updateMeta(root, 'pump-a', '1.2.9', { status: 'offline' });
  const gone = await store.getApp(root, 'pump-a');
  assert.deepEqual([gone?.publishedVersion, gone?.publishedAt, gone?.publishedTrusted], [null, null, null]);
});

test('nothing outside the store is read, written or removed', async (t) => {
  const root = await storeWith(t, {});
  // Lies exactly where the app id '..' would lead from the artifacts folder, and it is valid JSON.
  // If such an id were let through, readMeta would find a record here and deleteArtifact would
  // remove it; the listing of the root further down shows that it stayed.
  fs.writeFileSync(path.join(root, '1.0.0.json'), '{}');
  for (const [appId, version] of [
    ['..', '1.0.0'],
    ['pump-a/..', '1.0.0'],
    ['pump-a', '1.0'],
    ['pump-a', '../1.0.0'],
  ] as const) {
    assert.equal(await store.readMeta(root, appId, version), null);
    assert.equal(await store.updateMeta(root, appId, version, {}), null);
    await store.deleteArtifact(root, appId, version);
    await assert.rejects(store.putArtifact(root, newVersion({ appId, version }), packed));
  }
  await assert.rejects(store.putArtifact(root, newVersion({}), packed, '', '../x.exe'));
  assert.deepEqual(await store.deleteAppArtifacts(root, '..'), { removed: false, reason: 'bad_app_id' });
  assert.deepEqual(fs.readdirSync(root), ['1.0.0.json', 'artifacts']);
  // Names with a folder, a leading dot or a backslash count as little as an empty or absent one:
  // the name is then made from the version.
  for (const artifactFile of ['../x.exe', '.hidden', 'a\\b', '', undefined]) {
    assert.equal(store.artifactFileName({ artifactFile, version: '1.0.0' }), '1.0.0.vapp');
  }
  assert.equal((await store.deleteAppArtifacts(root, 'pump-a')).removed, true);
  assert.deepEqual(await store.listApps(root), []);
});
