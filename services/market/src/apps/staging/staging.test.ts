/*
 * Runs a market and an environment service together through uploads, submissions and decisions,
 * and checks what ends up in the stored versions and in the list of environments. Preparation and
 * removal go on behind the answer to a request, so the tests wait with `until` for the record to
 * show an outcome before they look further. The later tests kill and restart either side in the
 * middle of a deployment, to see that the work still owed is done afterwards.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PublicVm } from '#contracts/environments';
import { packApp, type TestEnvironments } from '#tests/environments';
import { API, admin } from '#tests/market/market';
import { slowApp } from '#tests/market/people';
import { startReviews } from '#tests/market/reviews';
import { until } from '#tests/support';
import { readAudit } from '../../audit.ts';

const ENV = `${API}/apps/pump-a/review-env`;

test('an app has one environment for its reviews, which goes with the decision however early that comes', async (t) => {
  const { market, environments, upload, submit, review, stored } = await startReviews(t);
  const vms = async (): Promise<PublicVm[]> => (await environments.ask('GET', '/env/vms')).body.data.vms;
  const requested = { name: 'review-pump-a', appId: 'pump-a', createdBy: 'env-request:envreq-1' };
  // This one has the very name the market would use, but a developer asked for it. It has to
  // outlast everything below, and the market must make a second one beside it.
  const { id: theirs } = await environments.create(requested);
  assert.equal((await market.get(ENV, admin)).body.error, 'app_not_found');
  await upload();
  assert.equal((await market.get(ENV, admin)).body.error, 'no_review_env');
  await upload({ version: '1.1.0' }, { 'index.html': 'new' });
  // Which of the two is prepared first is left open. Both share one environment, so the removal
  // for 1.0.0 may also take away what 1.1.0 was put into.
  await Promise.all([submit('1.0.0'), submit('1.1.0')]);
  await review('reject', { comment: '重复' });
  await until('the removal', async () => (await stored())?.reviewEnv?.cleanedAt);
  await until('the other version', async () => (await stored('1.1.0'))?.reviewEnv);
  assert.equal((await stored())?.reviewEnv?.envId === theirs, false);

  // A rebuild always replaces the environment, so the id it returns is compared with the list:
  // exactly the developer's and the new one, with no leftover of the old.
  const rebuilt = await market.send('POST', `${ENV}/rebuild`, {}, admin);
  const { ok, version, status, envId, consoleUrl } = rebuilt.body;
  assert.deepEqual([ok, version, status, consoleUrl], [true, '1.1.0', 'running', '/env/admin/#/env']);
  const all = await vms();
  assert.deepEqual(
    all.map(({ id }) => id),
    [theirs, envId],
  );
  const { name, envType, appId, appVersion, createdBy } = all[1]!;
  assert.deepEqual(
    [name, envType, appId, appVersion, createdBy],
    ['review-pump-a', 'staging', 'pump-a', '1.1.0', 'market:review'],
  );
  const [noted] = await readAudit(market.dataRoot, { action: 'app.review_env.rebuild' });
  assert.deepEqual([noted?.target, noted?.detail?.envId], ['app:pump-a@1.1.0', envId]);
  // Deleted without the market's knowledge: the record still names it, but the status becomes
  // null. The removal after the approval is answered with 404, which counts as done, so
  // `cleanedAt` is still written.
  await environments.ask('DELETE', `/env/vms/${envId}`);
  assert.equal((await market.get(ENV, admin)).body.status, null);
  await review('approve', { version: '1.1.0' });
  await until('the end', async () => (await stored('1.1.0'))?.reviewEnv?.cleanedAt);
  // Both versions are decided by now, so none is left to rebuild for.
  assert.equal((await market.send('POST', `${ENV}/rebuild`, {}, admin)).body.error, 'no_review_version');
  assert.equal((await market.send('POST', ENV, {}, admin)).status, 405);
});

test('reviewers are told which version runs, whatever was submitted or decided since', async (t) => {
  const { market, upload, submit, review, stored } = await startReviews(t);
  await upload();
  await upload({ version: '1.1.0' }, { 'index.html': 'new' });
  // The lower version goes last on purpose. Both records then name the same environment, where
  // 1.0.0 has replaced 1.1.0, and the view has to report what runs there, not what a record was
  // written for.
  for (const version of ['1.1.0', '1.0.0']) {
    await submit(version);
    await until('its environment', async () => (await stored(version))?.reviewEnv);
  }
  const { version, status } = (await market.get(ENV, admin)).body;
  assert.deepEqual([version, status], ['1.0.0', 'running']);
  // The shared environment goes with 1.0.0, while 1.1.0 still waits. Its record now names an
  // environment that was cleaned up, which makes `owedTo` ask for a new one.
  await review('reject', { comment: '用新的' });
  await until('the environment of the other version', async () => {
    const { version, status } = (await market.get(ENV, admin)).body;
    return version === '1.1.0' && status === 'running';
  });
});

test('a review goes on whatever becomes of its environment', async (t) => {
  const { market, environments, upload, submit, review, stored } = await startReviews(t);
  const outcome = async () => {
    assert.equal((await submit()).status, 200);
    // `at` differs from run to run and is dropped, so that the rest can be compared whole.
    const { at, ...found } = await until('an outcome', async () => (await stored())?.reviewEnv);
    return found;
  };
  await upload({ artifactFormat: 'webzip' });
  const { envId, ...skipped } = await outcome();
  // A package with nothing to deploy is a success with a reason, and it still keeps the id, which
  // the removal needs.
  assert.deepEqual([typeof envId, skipped], ['string', { version: '1.0.0', ok: true, skipped: 'web_artifact' }]);
  await environments.kill();
  assert.equal((await review('reject', { comment: '再改' })).status, 200);
  // The decision is answered with 200 all the same; the failed removal shows up only in the
  // record.
  assert.equal(await until('the removal', async () => (await stored())?.reviewEnv?.cleanupError), 'env_unreachable');

  await upload();
  assert.deepEqual(await outcome(), {
    version: '1.0.0',
    ok: false,
    error: 'env_unreachable',
    detail: 'env_unreachable',
    brokenOff: 1,
  });
  assert.equal((await market.get(ENV, admin)).body.error, 'env_unreachable');
  assert.equal((await review('approve')).status, 200);
  // Without a base address the error is a different one, as the service is not asked at all.
  const alone = await market.restart({ MARKET_ENV_BASE: '' });
  await upload();
  assert.equal((await outcome()).error, 'env_not_configured');
  assert.equal((await alone.get(ENV, admin)).body.error, 'env_not_configured');
  for (const [path, who, status] of [
    [ENV.replace('pump-a', 'Pump'), {}, 400],
    [ENV, {}, 401],
    [ENV, (await market.person('li@example.com')).headers, 403],
  ] as const) {
    assert.equal((await alone.get(path, who)).status, status);
  }
});

const vmsOf = async ({ ask }: TestEnvironments): Promise<PublicVm[]> => (await ask('GET', '/env/vms')).body.data.vms;

/** What lies in the package of a back end that runs `code` first. */
const backEnd = (code: string) => ({
  'index.mjs': `import http from 'node:http';
    ${code}
    http.createServer((req, res) => res.end()).listen(process.env.PORT, process.env.HOST);`,
});

// Two interruptions in one test: the first cuts off a preparation, the second a removal.
test('a market that was killed prepares what it still owes a review, and removes what is over', async (t) => {
  const { market, environments, upload, submit, review, stored } = await startReviews(t);
  const slow = await slowApp(t);
  await upload({}, backEnd(slow.code));
  await upload({ version: '1.1.0' });
  await submit('1.0.0');
  // The back end holds up its own start, so the market is killed while 1.0.0 is being deployed and
  // 1.1.0 waits for its turn behind it.
  await slow.begun();
  await submit('1.1.0');
  await market.kill();
  slow.go();
  const again = await market.restart();
  await until('the environment', async () => (await stored('1.1.0'))?.reviewEnv?.ok);
  // Only the version submitted last is prepared after the restart, and it reuses the environment
  // made for 1.0.0 instead of adding another.
  assert.deepEqual(
    (await vmsOf(environments)).map(({ appVersion }) => appVersion),
    ['1.1.0'],
  );
  await review('reject', { comment: '用新的' });

  // A slow release of another app keeps the service busy, so the removal is still outstanding when
  // the market is killed. The count of two below confirms that.
  const busy = await slowApp(t);
  const other = await environments.create({ appId: 'pump' });
  const artifact = packApp(t, '1.0.0', busy.code);
  const release = environments.ask('POST', `/env/vms/${other.id}/release`, { version: '1.0.0', artifact });
  await busy.begun();
  await review('reject', { version: '1.1.0', comment: '再改' });
  await again.kill();
  busy.go();
  await release;
  assert.equal((await vmsOf(environments)).length, 2);
  await market.restart();
  // What survives the kill is the `isOver` mark in the record, from which `owedTo` lists the
  // environment for removal.
  await until('the removal', async () => (await stored('1.1.0'))?.reviewEnv?.cleanedAt);
  assert.deepEqual(
    (await vmsOf(environments)).map(({ id }) => id),
    [other.id],
  );
});

test('a version gets its environment though the environment service was killed meanwhile', async (t) => {
  const { market, environments, upload, submit, stored } = await startReviews(t);
  const slow = await slowApp(t);
  await upload({}, backEnd(slow.code));
  await submit();
  await slow.begun();
  await environments.kill();
  // This outcome carries `brokenOff`, so the version stays owed and gets another try once the
  // service is back.
  await until('the failure', async () => (await stored())?.reviewEnv);
  assert.equal((await market.get(ENV, admin)).body.error, 'env_unreachable');
  slow.go();
  await environments.restart();
  await until('the environment', async () => (await stored())?.reviewEnv?.ok);
  assert.equal((await market.get(ENV, admin)).body.status, 'running');
});
