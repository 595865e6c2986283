/*
 * Tests reconciling against a real ledger, catalog and audit log in a temporary directory, with
 * only the environment service replaced. marketWith stores the versions and returns a production
 * object whose fields a test changes between runs to steer what the next read reports. The tests
 * cover first listing and following, releases that overlap a run, shared runs, and a ledger that
 * can't be read.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { type TestContext, test } from 'node:test';
import type { PublicVm } from '#contracts/environments';
import type { VersionMeta } from '#contracts/market-apps';
import { newVersion } from '#tests/market/versions';
import { tempDir } from '#tests/support';
import { readAudit } from '../../audit.ts';
import { mutateCatalog } from '../../catalog.ts';
import { changeListings, fileOf, getListing, readListings, setListing, writeListings } from '../../listings.ts';
import { putArtifact } from '../../store.ts';
import { createFollowing } from './reconcile.ts';
import { whileReleasing } from './releases-under-way.ts';

/** A market whose environment service says what the test wants, when the test wants it. */
async function marketWith(t: TestContext, ...metas: Partial<VersionMeta>[]) {
  const dataRoot = tempDir(t);
  // The description here and the tag and changelog below make the listing complete, so that
  // completeness never hides the rule under test.
  for (const meta of metas)
    await putArtifact(dataRoot, newVersion({ manifest: { description: '看泵' }, ...meta }), Buffer.from('package'));
  await mutateCatalog(dataRoot, (catalog) => {
    catalog.apps['pump-a'] = { tagIds: [catalog.tags[0]!.id], changelog: '新' };
  });
  const production = {
    reads: 0,
    version: null as string | null,
    /** Runs while the environments are being read. */
    meanwhile: async () => {},
  };
  const following = createFollowing(
    { dataRoot },
    {
      async read<T>() {
        production.reads++;
        // Taken before the hook runs, so the answer shows production as it was when the read
        // began, whatever happens meanwhile.
        const { version: appVersion } = production;
        await production.meanwhile();
        const vms = [{ appId: 'pump-a', envType: 'prod', status: 'running', appVersion } as PublicVm];
        const none = { ok: false, status: 0, data: null, reason: 'env_unreachable', message: '', timedOut: false };
        // No version stands for a service that can't be reached, not for an environment without an
        // app.
        return appVersion ? { ...none, ok: true, data: { vms } as T } : none;
      },
    },
  );
  return { dataRoot, production, following, online: () => getListing(dataRoot, 'pump-a')?.currentVersion };
}

const published = (version: string, publishedAt = '2027-01-01T00:00:00.000Z') =>
  ({ version, status: 'published', publishedAt }) as const;

test('what was published before is online at once, and what came later once production runs it', async (t) => {
  const old = await marketWith(t, published('1.0.0', '2026-12-05T13:59:59.000Z'));
  // The early version goes online although the environments can't be read, and that first entry
  // isn't counted as a change. The version dated 2027 below gets no such start: it is recorded as
  // unlisted and waits for production.
  assert.deepEqual(await old.following.reconcileListings(), {
    checked: 1,
    changed: 0,
    skipped: 1,
    reason: 'env_unreachable',
  });
  assert.equal(old.online(), '1.0.0');

  const { dataRoot, following, production, online } = await marketWith(t, published('1.0.0'));
  await following.reconcileListings();
  assert.deepEqual([online(), getListing(dataRoot, 'pump-a')?.state], [null, 'unlisted']);
  const written = fs.readFileSync(fileOf(dataRoot), 'utf8');
  await following.reconcileListings();
  // Comparing the whole text catches even an idle patch, since patchListing stamps a new
  // updatedAt.
  assert.equal(fs.readFileSync(fileOf(dataRoot), 'utf8'), written, 'no news, nothing written');

  // Leaves traces of a release by hand. Once the version follows production they must be gone, or
  // the listing would credit anna with a move she didn't make.
  await setListing(dataRoot, 'pump-a', { releasedBy: 'anna', releaseNote: '旧' }, { by: 'admin:anna' });
  production.version = '1.0.0';
  assert.equal((await following.reconcileListings({ appId: 'pump-a', reason: 'manual_api' })).changed, 1);
  const listing = getListing(dataRoot, 'pump-a')!;
  assert.deepEqual(
    [listing.currentVersion, listing.state, listing.releasedBy, listing.releaseNote, listing.updatedBy],
    ['1.0.0', 'listed', null, null, 'system:auto_follow'],
  );
  const [record] = await readAudit(dataRoot, { action: 'listing.auto_follow' });
  // The reason handed to reconcileListings ends up as trigger; reason itself holds the rule that
  // decided.
  const detail = { to: '1.0.0', reason: 'approved_and_prod_deployed', trigger: 'manual_api' };
  assert.deepEqual([record?.target, record?.detail], ['app:pump-a', detail]);
  assert.equal((await following.reconcileListings({ appId: 'none' })).reason, 'app_not_found');

  const edited = JSON.parse(fs.readFileSync(fileOf(dataRoot), 'utf8'));
  // A suspended listing is left alone entirely: neither its version nor its lastReason reacts to
  // production's 0.9.0.
  edited['pump-a'].state = 'suspended';
  fs.writeFileSync(fileOf(dataRoot), JSON.stringify(edited));
  production.version = '0.9.0';
  await following.reconcileListings();
  assert.deepEqual([online(), getListing(dataRoot, 'pump-a')?.lastReason], ['1.0.0', 'approved_and_prod_deployed']);
});

test('a release that finishes meanwhile is never undone', async (t) => {
  const release = { state: 'listed', releasedAt: new Date().toISOString() } as const;
  // Production reports 1.0.0 while a release puts 1.1.0 online, so a decision on the old reading
  // would take it back. Starting from 1.1.0 is the harder round: currentVersion is the same before
  // and after, and just the release time gives the release away.
  for (const before of ['1.0.0', '1.1.0']) {
    const { dataRoot, following, production, online } = await marketWith(t, published('1.0.0'), published('1.1.0'));
    await setListing(dataRoot, 'pump-a', { currentVersion: before, state: 'listed' });
    production.version = '1.0.0';
    production.meanwhile = async () => {
      await setListing(dataRoot, 'pump-a', { ...release, currentVersion: '1.1.0' });
    };
    assert.equal((await following.reconcileListings()).changed, 0);
    assert.equal(online(), '1.1.0');
  }
});

test('while a release is under way, production decides nothing', async (t) => {
  const { dataRoot, following, production, online } = await marketWith(t, published('1.0.0'), published('1.1.0'));
  await setListing(dataRoot, 'pump-a', { currentVersion: '1.0.0', state: 'listed' });
  production.version = '1.1.0'; // tried on the first environment
  // The same state is reconciled twice. 1.1.0 is approved and running, so the release under way is
  // all that holds it back the first time.
  await whileReleasing('pump-a', new Set(), () => following.reconcileListings());
  assert.equal(online(), '1.0.0');
  await following.reconcileListings();
  assert.equal(online(), '1.1.0');
});

test('many readers wait for one run, and the next is due only later', async (t) => {
  const { following, production } = await marketWith(t, published('1.0.0'));
  // All three calls start before any is awaited. They share one result, and the environments are
  // read once.
  const runs = await Promise.all([1, 2, 3].map(() => following.maybeReconcile()));
  assert.deepEqual([runs.map((run) => run?.checked), production.reads], [[1, 1, 1], 1]);
  assert.equal(await following.maybeReconcile(), null);
});

test('a damaged ledger is never written over', async (t) => {
  // Published early enough to go online without production, so a run would have something to write
  // if the ledger could be read.
  const { dataRoot, following } = await marketWith(t, published('1.0.0', '2026-01-01T00:00:00.000Z'));
  // Cut-off JSON, and valid JSON that isn't an object. Reading yields an empty ledger and
  // maybeReconcile gives null, but whatever is asked to change the ledger must fail and leave the
  // text as it was.
  for (const text of ['{"pump-a": {"currentVersion"', '[]', 'null']) {
    fs.writeFileSync(fileOf(dataRoot), text);
    assert.equal(readListings(dataRoot).size, 0);
    assert.equal(await following.maybeReconcile(), null);
    await assert.rejects(following.reconcileListings(), { reason: 'listings_damaged' });
    await assert.rejects(setListing(dataRoot, 'pump-a', {}), { reason: 'listings_damaged' });
    await assert.rejects(writeListings(dataRoot, new Map()), { reason: 'listings_damaged' });
    assert.equal(fs.readFileSync(fileOf(dataRoot), 'utf8'), text);
  }
  // A missing file, unlike a damaged one, is a fresh start and may be written.
  fs.rmSync(fileOf(dataRoot));
  // Changes queue up, so the delete finds b already there and no entry is lost. The id constructor
  // would meet an inherited member if entries were looked up on a plain object instead of a Map.
  const set = ['b', 'constructor', 'c'].map((appId) => setListing(dataRoot, appId, { trialVersion: '1.0.0' }));
  await Promise.all([...set, changeListings(dataRoot, (ledger) => ledger.delete('b'))]);
  assert.deepEqual([...readListings(dataRoot).keys()], ['constructor', 'c']);
});
