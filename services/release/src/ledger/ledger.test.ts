/*
 * Exercises the ledger on real files in temporary folders: renaming, recovery after a crash, the
 * choice of the current release, archiving and the audit trail. Each test makes its own root,
 * mostly fills it through `recordOf` and `store`, and then checks both what the ledger functions
 * return and what lies on the disk. Crashes and damage are imitated by copying, deleting or
 * overwriting files directly, so folder and file names here must agree with the ledger's layout.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { ClientRelease } from '#contracts/releases';
import { tempDir } from '#tests/support';
import { newRelease, readDetails } from '../steps/new-release.ts';
import {
  appendAudit,
  archiveRelease,
  artifactFile,
  currentRelease,
  ensureRoot,
  finishRenames,
  listReleases,
  readAudit,
  readRelease,
  renameRelease,
  setCurrent,
  stateFile,
  writeRelease,
} from '../store.ts';

const NO_SIGNATURE = { signature: 'none', signatureB64: '', signedBy: '', trusted: false } as const;

/**
 * `more` is spread last and so replaces any field, even `file`. The size fits the two-byte
 * contents used below, but the checksum is just 64 hexadecimal digits, not the hash of those
 * bytes; the ledger steps tested here don't compare them.
 */
function recordOf(version: string, more: Partial<ClientRelease> = {}): ClientRelease {
  const file = `qz-tarnello-${version}-win-x64.exe`;
  const installer = { version, platform: 'win-x64', file, originalName: file, size: 2, sha256: 'ab'.repeat(32) };
  const record = newRelease({ ...installer, storage: 'local', ...NO_SIGNATURE }, readDetails({}), { action: 'upload' });
  return { ...record, ...more };
}

/**
 * Writes the installer before its record, as a rename does. The version's folder must be made
 * here, because `ensureRoot` creates only the `artifacts` folder above it.
 */
async function store(root: string, record: ClientRelease, bytes = 'MZ'): Promise<ClientRelease> {
  const file = artifactFile(root, record.version, record.file);
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, bytes);
  return writeRelease(root, record);
}

test('a build keeps its bytes, and what lies beside them, under each of its versions', async (t) => {
  const root = tempDir(t);
  await ensureRoot(root);
  const build = await store(root, recordOf('0.5.0-dev.2', { file: 'qz-tarnello-0.5.0-dev.2-win-x64.zip' }), 'PK');
  fs.writeFileSync(artifactFile(root, '0.5.0-dev.2', 'notes.txt'), 'beside it');
  // The installer takes the new version's name but keeps its `.zip` ending, while `notes.txt`
  // moves under its old name. The history gains `rename` first and then the event passed here.
  const next = await renameRelease(root, build, '0.5.0-rc.1', { status: 'review' }, { action: 'submit' });
  assert.deepEqual(fs.readdirSync(path.join(root, 'artifacts')), ['0.5.0-rc.1']);
  assert.deepEqual(fs.readdirSync(path.join(root, 'artifacts/0.5.0-rc.1')).sort(), [
    'notes.txt',
    'qz-tarnello-0.5.0-rc.1-win-x64.zip',
  ]);
  assert.equal(fs.readFileSync(artifactFile(root, next.version, next.file), 'utf8'), 'PK');
  assert.deepEqual(
    next.history.map(({ action }) => action),
    ['upload', 'rename', 'submit'],
  );
  assert.deepEqual([next.status, (await listReleases(root)).length], ['review', 1]);

  // Without the installer the rename must fail before it writes a record, so the candidate's
  // record is still exactly what it was.
  fs.rmSync(artifactFile(root, next.version, next.file));
  await assert.rejects(renameRelease(root, next, '0.5.0'));
  assert.deepEqual(await readRelease(root, '0.5.0-rc.1'), next);
});

test('wherever a publication is interrupted, the next start has the release or the candidate whole', async (t) => {
  for (const until of ['the bytes', 'the record']) {
    const root = tempDir(t);
    await ensureRoot(root);
    const candidate = await store(root, recordOf('0.5.0-rc.1', { status: 'review' }));
    await store(root, recordOf('0.4.0', { status: 'published' }));
    await setCurrent(root, 'win-x64', '0.4.0');
    // A snapshot from before the rename. Copied back over the finished result, it restores the old
    // record, the old bytes and the pointer to 0.4.0, while the new files stay beside them.
    const before = tempDir(t);
    fs.cpSync(root, before, { recursive: true });
    await renameRelease(root, candidate, '0.5.0', { status: 'published' });
    // What a crash leaves: the new things up to there, and everything of before.
    if (until === 'the bytes') fs.rmSync(path.join(root, 'releases/0.5.0.json'));
    fs.cpSync(before, root, { recursive: true });

    // With only the new bytes there, no record tells of a rename, so the candidate stays and 0.4.0
    // remains current. With both records there, the rename entry and the shared `createdAt` match
    // them, and the publication is completed.
    await finishRenames(root);
    const published = until === 'the record';
    assert.equal((await currentRelease(root))?.version, published ? '0.5.0' : '0.4.0');
    assert.equal((await readRelease(root, '0.5.0-rc.1')) === null, published);
    const { version, file } = (await listReleases(root))[0]!;
    assert.equal(fs.readFileSync(artifactFile(root, version, file), 'utf8'), 'MZ');
  }
});

test('the pointer decides which release is current, as long as it names one that is published', async (t) => {
  const root = tempDir(t);
  await ensureRoot(root);
  const current = async (platform?: string) => (await currentRelease(root, platform))?.version;
  assert.equal(await current(), undefined);
  // Numeric order matters here: 0.4.10 is above 0.4.9, although it would sort below it as text.
  // The offline 0.9.0 is higher still but must not be chosen.
  for (const version of ['0.4.2', '0.4.10', '0.4.9']) await store(root, recordOf(version, { status: 'published' }));
  await store(root, recordOf('0.9.0', { status: 'offline' }));
  assert.equal(await current(), '0.4.10');
  await setCurrent(root, 'win-x64', '0.4.2');
  assert.deepEqual([await current(), await current('harmony')], ['0.4.2', undefined]);
  // A pointer to an offline release is passed over when read, not corrected: the choice falls back
  // to 0.4.10 while the file still names 0.9.0.
  await setCurrent(root, 'win-x64', '0.9.0');
  assert.equal(await current(), '0.4.10');
  assert.equal(JSON.parse(fs.readFileSync(stateFile(root), 'utf8')).current['win-x64'], '0.9.0');

  // With the pointer and the highest record both unreadable, the best that is left is 0.4.9. The
  // writes that follow must leave one damaged file of each kind set aside rather than lose it.
  fs.writeFileSync(stateFile(root), '{');
  fs.writeFileSync(path.join(root, 'releases/0.4.10.json'), '{"version"');
  assert.equal(await current(), '0.4.9');
  await setCurrent(root, 'win-x64', '0.4.2');
  await store(root, recordOf('0.4.10', { status: 'published' }));
  const kept = (folder: string) => fs.readdirSync(path.join(root, folder)).filter((name) => /damaged/.test(name));
  assert.deepEqual([kept('').length, kept('releases').length, await current()], [1, 1, '0.4.2']);
});

test('the archive holds what was shipped, and the number is free again', async (t) => {
  const root = tempDir(t);
  await ensureRoot(root);
  await store(root, recordOf('0.5.0', { status: 'published' }));
  await writeRelease(root, recordOf('0.6.0', { status: 'published', storage: 'r2' }));
  for (const version of ['0.5.0', '0.6.0']) {
    const archive = await archiveRelease(root, version, { reason: '字节错了' });
    // Colons and the dot of the time become hyphens in the folder name: `03:04:05.678Z` ends it as
    // `03-04-05-678Z`.
    assert.match(path.basename(archive), new RegExp(`^${version}-\\d{4}-\\d\\d-\\d\\dT[\\d-]+Z$`));
    const record = JSON.parse(fs.readFileSync(path.join(archive, `${version}.json`), 'utf8'));
    assert.deepEqual(
      [record.status, record.offlineReason, record.history.at(-1).action],
      ['offline', 'superseded: 字节错了', 'supersede'],
    );
    const bytes = path.join(archive, 'artifacts', version, record.file);
    // Only 0.5.0 had bytes in the local folder; the record of 0.6.0 is archived without any.
    assert.equal(fs.existsSync(bytes), version === '0.5.0');
  }
  assert.deepEqual(await listReleases(root), []);
});

test('the audit trail is read from its end, damaged lines left out', async (t) => {
  const root = tempDir(t);
  for (const version of ['1', '2', '3', '4']) await appendAudit(root, { action: 'delete', version });
  fs.appendFileSync(path.join(root, 'audit/audit.jsonl'), '{"torn');
  const versions = async (limit?: number) => (await readAudit(root, limit)).map(({ version }) => version);
  // The limit also bounds the lines looked at, so the torn last line uses up one of the three and
  // only two entries come back. The default of 200 reaches all four.
  assert.deepEqual(
    [await versions(3), await versions()],
    [
      ['4', '3'],
      ['4', '3', '2', '1'],
    ],
  );
});
