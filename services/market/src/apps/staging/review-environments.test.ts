/*
 * Pins down how an app's review environment is found by name and how its status is read, against a
 * fake HTTP service whose replies are swapped halfway through. The same client sees first a good
 * list and then an error, and a second client without a base address covers the unconfigured case.
 * A separate test compares pipeline tokens.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startUpstream } from '#tests/doubles/upstream';
import { setEnv } from '#tests/support';
import { createEnvironmentClient } from '../../environment-service/client.ts';
import { readSettings } from '../../settings.ts';
import { pipeAuthorized } from '../pipeline/runner.ts';
import { findReviewEnv, reviewConsoleUrl, reviewEnvKeep, reviewEnvStatusOf } from './review-environments.ts';

test('the review environment of an app is found by its name, and nobody else’s is taken for it', async (t) => {
  // All three bear the right name. The first is passed over for its `env-request:` prefix, and of
  // the two that remain `find` takes the earlier, so the answer is `vm_2`.
  const vms = [
    { id: 'vm_1', name: 'review-pump', createdBy: 'env-request:envreq-1', status: 'running' },
    { id: 'vm_2', name: 'review-pump', createdBy: 'market', status: 'stopped' },
    { id: 'vm_3', name: 'review-pump', createdBy: null, status: 'running' },
  ];
  const service = await startUpstream(t, { 'GET /env/vms': { body: { code: 0, data: { vms } } } });
  const environments = createEnvironmentClient({ base: service.url, token: 'env-token' });
  assert.deepEqual(await findReviewEnv(environments, 'pump'), { ok: true, vm: vms[1] });
  assert.deepEqual(await findReviewEnv(environments, 'fan'), { ok: true, vm: null });
  assert.equal(service.requests[0]?.headers['x-env-token'], 'env-token');
  assert.equal(await reviewEnvStatusOf(environments, { envId: 'vm_2' }), 'stopped');
  assert.equal(await reviewEnvStatusOf(environments, { envId: 'vm_9' }), null);

  // The lookup hands the service's reason on, while the status folds a failure into null, just as
  // for the unknown `vm_9` above.
  service.replies = { 'GET /env/vms': { status: 500, body: { reason: 'store_damaged' } } };
  assert.deepEqual(await findReviewEnv(environments, 'pump'), { ok: false, error: 'store_damaged' });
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
  // Spaces around the token are ignored, a longer one fails, and two empty ones must not count as
  // a match.
  assert.deepEqual(
    [known(' run ', 'run'), known('run2', 'run'), known('', 'run'), known('', '')],
    [true, false, false, false],
  );
});
