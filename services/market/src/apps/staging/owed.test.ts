/*
 * Follows `catchUp` through a review environment whose host is first offline, then back but
 * failing, and at last through a failure of the version itself. A fake environment service answers
 * the requests and records them, so the test can count the releases. The steps build on each
 * other: the count of releases runs on from start to end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { VersionMeta } from '#contracts/market-apps';
import { startUpstream } from '#tests/doubles/upstream';
import { publish } from '#tests/market/versions';
import { tempDir } from '#tests/support';
import { createEnvironmentClient } from '../../environment-service/client.ts';
import { readMeta } from '../../store.ts';
import { createDeployment } from '../release/deployment.ts';
import { createStaging } from './staging.ts';

const ENV = { id: 'vm_1', name: 'review-pump-a', createdBy: 'market:review', hostId: 'far' };
const RELEASE = 'POST /env/vms/vm_1/release';
const submittedAt = (at: string): Partial<VersionMeta> => ({
  status: 'review',
  reviews: [{ at, by: 'dev', action: 'submit', comment: '' }],
});

test('a version is prepared again while only its host was at fault, and the one submitted last alone', async (t) => {
  // Shared with the reply for `/env/hosts`, which is a function; setting `online` later changes
  // the next answer.
  const far = { id: 'far', online: false };
  const broken = (error: string) => ({
    status: 409,
    body: {
      reason: 'release_failed',
      message: '发布失败于「部署」',
      data: { steps: [{ name: '部署', ok: false, error }] },
    },
  });
  const service = await startUpstream(t, {
    'GET /env/vms': { body: { data: { vms: [ENV] } } },
    'GET /env/hosts': () => ({ body: { data: { hosts: [{ id: 'local', online: true }, far] } } }),
    [RELEASE]: broken('agent_restarted: far'),
  });
  const settings = { dataRoot: tempDir(t), port: 1, publicBase: '' };
  const environments = createEnvironmentClient({ base: service.url, token: '' });
  const staging = createStaging(settings, environments, createDeployment(settings, environments));
  const released = () =>
    service.requests.filter(({ path }) => path.endsWith('/release')).map(({ body }) => body.version);
  const reviewEnv = async (version = '1.0.0') => (await readMeta(settings.dataRoot, 'pump-a', version))?.reviewEnv;

  // An attempt from the day before the current submission, already cleaned up. Its `ok: true` must
  // not pass for a result of this submission.
  const old = { version: '1.0.0', at: '2027-01-01T00:00:00.000Z', ok: true, envId: 'vm_0', cleanedAt: 'then' };
  await publish(settings, { ...submittedAt('2027-01-02T00:00:00.000Z'), reviewEnv: old });
  // The higher version number but the earlier submission, so 1.0.0 is the one to prepare.
  await publish(settings, { ...submittedAt('2027-01-01T00:00:00.000Z'), version: '2.0.0' });
  // False means work is still owed: no release was tried, and the reason is kept in the record.
  assert.equal(await staging.catchUp('pump-a'), false);
  assert.deepEqual([released(), (await reviewEnv())?.error], [[], 'env_unreachable']);

  far.online = true;
  // Nine calls but five releases: `agent_restarted` is tried again, up to a limit.
  for (let n = 0; n < 9; n++) assert.equal(await staging.catchUp('pump-a'), true);
  assert.deepEqual(released(), Array(5).fill('1.0.0'), 'the version itself may end its host');
  assert.equal((await reviewEnv())?.error, '发布失败于「部署」');

  // Now the error points to the version's own code, so two calls must lead to a single release.
  // `slice(5)` below drops the five from before.
  service.replies[RELEASE] = broken('container_not_healthy: SyntaxError');
  await publish(settings, { ...submittedAt('2099-01-01T00:00:00.000Z'), version: '3.0.0' });
  for (let n = 0; n < 2; n++) await staging.catchUp('pump-a');
  assert.deepEqual(released().slice(5), ['3.0.0']);
  // Never prepared, as at each point another version had been submitted later.
  assert.equal(await reviewEnv('2.0.0'), undefined);
});
