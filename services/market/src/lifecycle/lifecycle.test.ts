import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startUpstream } from '#tests/doubles/upstream';
import { setEnv, tempDir } from '#tests/support';
import { createEnvironmentClient } from '../environments/client.ts';
import { readSettings } from '../settings.ts';
import {
  changeEnvRequests,
  type EnvRequest,
  envRequestNewId,
  envRequestVisibleTo,
  loadEnvRequests,
} from './env-requests.ts';
import { findReviewEnv, reviewConsoleUrl, reviewEnvKeep, reviewEnvStatusOf } from './review-environments.ts';
import { pipeAuthorized } from './runner.ts';

/**
 * Only the fields that sorting and visibility read. Owner and requester differ on purpose, so that
 * each way of seeing a request is tested by itself.
 */
const request = (id: string, updatedAt: string) =>
  ({ id, updatedAt, ownerId: 'dev_a', requestedBy: 'dev:b' }) as EnvRequest;

test('the environment requests that changed last are kept, and none is lost to another change', async (t) => {
  // This folder doesn't exist yet, so the first read shows that a missing file counts as an empty
  // ledger.
  const folder = path.join(tempDir(t), 'new');
  assert.deepEqual(loadEnvRequests(folder), []);
  // One second apart from 1970 on, which makes `r0` the oldest and fills the ledger to its limit
  // exactly.
  const made = Array.from({ length: 500 }, (_, n) => request(`r${n}`, new Date(n * 1000).toISOString()));
  const add = (...more: EnvRequest[]) => changeEnvRequests(folder, (all) => all.push(...more));
  // Three changes at once: were they not queued, one would write over another's additions.
  await Promise.all([add(...made), add(request('a', '2027-01-01')), add(request('b', '2027-01-02'))]);
  const kept = loadEnvRequests(folder);
  // 502 requests for 500 places: the two oldest, `r0` and `r1`, drop out, and `r2` becomes the
  // last.
  assert.deepEqual([kept.length, kept[0]?.id, kept[1]?.id, kept.at(-1)?.id], [500, 'b', 'a', 'r2']);
  assert.match(envRequestNewId(), /^envreq-[\da-f]{12}$/);
});

test('a damaged file of requests reads as empty and is never written', async (t) => {
  const folder = tempDir(t);
  t.mock.method(console, 'error', () => {});
  // JSON of the wrong kind twice, a record whose `requests` is no list, and a text cut short.
  for (const text of ['null', '5', '{"requests": 1}', '{"requ']) {
    fs.writeFileSync(path.join(folder, 'env-requests.json'), text);
    assert.deepEqual(loadEnvRequests(folder), []);
    await assert.rejects(changeEnvRequests(folder, (all) => all.push(request('r', ''))));
    // Compared after the failed change, to prove that the damaged text is still there for somebody
    // to repair.
    assert.equal(fs.readFileSync(path.join(folder, 'env-requests.json'), 'utf8'), text);
  }
});

test('a developer sees requests for their own apps and those that they filed', () => {
  const seen = (scope: 'all' | 'own', devId?: string) => envRequestVisibleTo({ scope, devId }, request('r', ''));
  // `dev_a` sees it as the owner, `b` because `dev:b` filed it.
  assert.deepEqual([seen('all'), seen('own', 'dev_a'), seen('own', 'b')], [true, true, true]);
  // Without a `devId` nothing is seen, whatever the request holds.
  assert.deepEqual([seen('own', 'c'), seen('own')], [false, false]);
});

test('the review environment of an app is found by its name, and nobody else’s is taken for it', async (t) => {
  // All three share the name and differ in `createdBy`. Only the one made by `market` may be
  // taken, although it is neither the first nor running.
  const vms = [
    { id: 'vm_1', name: 'review-pump', createdBy: 'env-request:envreq-1', status: 'running' },
    { id: 'vm_2', name: 'review-pump', createdBy: 'market', status: 'stopped' },
    { id: 'vm_3', name: 'review-pump', createdBy: null, status: 'running' },
  ];
  const service = await startUpstream(t, { 'GET /env/vms': { body: { code: 0, data: { vms } } } });
  const environments = createEnvironmentClient({ base: service.url, token: 'env-token' });
  assert.deepEqual(await findReviewEnv(environments, 'pump'), { ok: true, vm: vms[1] });
  // Finding nothing is still ok, with a null; callers can tell it from a service that failed.
  assert.deepEqual(await findReviewEnv(environments, 'fan'), { ok: true, vm: null });
  assert.equal(service.requests[0]?.headers['x-env-token'], 'env-token');
  assert.equal(await reviewEnvStatusOf(environments, { envId: 'vm_2' }), 'stopped');
  assert.equal(await reviewEnvStatusOf(environments, { envId: 'vm_9' }), null);

  service.replies = { 'GET /env/vms': { status: 500, body: { reason: 'store_damaged' } } };
  assert.deepEqual(await findReviewEnv(environments, 'pump'), { ok: false, error: 'store_damaged' });
  // Here a failure and an unknown id look alike: both give null.
  assert.equal(await reviewEnvStatusOf(environments, { envId: 'vm_2' }), null);
  const none = createEnvironmentClient({ base: '', token: '' });
  assert.deepEqual(await findReviewEnv(none, 'pump'), { ok: false, error: 'env_not_configured' });

  assert.equal(reviewConsoleUrl({ publicBase: 'https://m.example' }), 'https://m.example/env/admin/#/env');
  setEnv(t, { MARKET_REVIEW_ENV_KEEP: '1' });
  assert.equal(reviewEnvKeep(), true);
});

test('the CI runner is known by its token, and by none while there is none', () => {
  const known = (token: string, expected: string) =>
    pipeAuthorized({ headers: { 'x-pipeline-token': token } }, readSettings({ MARKET_PIPELINE_TOKEN: expected }));
  // Spaces around the token are forgiven, but a longer token that merely begins with the right one
  // isn't. With no token expected, an empty one doesn't match either.
  assert.deepEqual(
    [known(' run ', 'run'), known('run2', 'run'), known('', 'run'), known('', '')],
    [true, false, false, false],
  );
});
