/*
 * Runs three release plans over five environments of one app and checks the order of work, the
 * record and the return to the old version. First 1.0.0 goes everywhere, then 2.0.0 breaks on the
 * third environment, and last 3.0.0 fails on the canary by simulation. Each plan relies on the
 * state that the one before left, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installDocker } from '#tests/doubles/docker';
import { packApp, startEnvironments } from '#tests/environments';

test('a plan stops at the first environment that fails, and brings back those before it', async (t) => {
  const service = await startEnvironments(t, (await installDocker(t)).env);
  const ids: string[] = [];
  for (let n = 0; n < 5; n++) ids.push((await service.create({ appId: 'pump' })).id);
  // Named in reverse, yet the canary is `ids[0]`: targets follow the store's order, not the
  // request's.
  const all = { appId: 'pump', vmIds: ids.toReversed() };
  const old = await service.ask('POST', '/env/release-plan', { ...all, artifact: packApp(t, '1.0.0'), batchSize: 50 });
  // The batch size of 50 asked for is cut to the upper bound of 20.
  assert.deepEqual([old.status, old.body.data.canaryVmId, old.body.data.batchSize], [200, ids[0], 20]);

  // The canary is stopped beforehand, so its return has to restore the stop as well as the
  // version.
  await service.ask('POST', `/env/vms/${ids[0]}/stop`);
  const artifact = packApp(t, '2.0.0', `if (VM_ID === '${ids[2]}') process.exit(1);`);
  const { status, body } = await service.ask('POST', '/env/release-plan', {
    ...all,
    version: '2.0.0',
    artifact,
    batchSize: 3,
  });
  const { batches, rollbacks, failedVmId } = body.data;
  assert.deepEqual([status, failedVmId], [207, ids[2]]);
  // `ids[3]` belongs to the batch but has no result, since the failure of `ids[2]` ended the plan;
  // `ids[4]` never got a batch.
  assert.deepEqual(batches, [
    {
      vmIds: ids.slice(1, 4),
      results: [
        { vmId: ids[1], ok: true, failedAt: null },
        { vmId: ids[2], ok: false, failedAt: '部署' },
      ],
      ok: false,
    },
  ]);
  assert.deepEqual(
    rollbacks,
    [ids[1], ids[0]].map((vmId) => ({ vmId, ok: true, error: null, appVersion: '1.0.0' })),
  );
  const first = (await service.ask('GET', `/env/vms/${ids[0]}`)).body.data;
  assert.deepEqual([first.status, first.appVersion], ['stopped', '1.0.0'], 'as somebody had wanted it');
  await service.ask('POST', `/env/vms/${ids[0]}/start`);
  const { vms } = (await service.ask('GET', '/env/vms')).body.data;
  for (const [n, { port, deployedBy, snapshots }] of vms.entries()) {
    const running = await (await fetch(`http://127.0.0.1:${port}/`)).json();
    assert.deepEqual(running, { says: '1.0.0', version: '1.0.0' }, `environment ${n}`);
    // The plan brought back the first two. The third returned within its own failed release and
    // keeps `direct`. Two snapshots stand for two releases tried, one for 1.0.0 alone.
    assert.deepEqual(
      [deployedBy, snapshots.length],
      [['rollback:auto', 'rollback:auto', 'direct'][n] ?? 'direct', n < 3 ? 2 : 1],
    );
  }

  const canary = { ...all, version: '3.0.0', artifact, simulateFailVmId: ids[0] };
  const failed = await service.ask('POST', '/env/release-plan', canary);
  assert.deepEqual([failed.status, failed.body.reason, failed.body.data.plan.ok], [502, 'canary_failed', false]);
  assert.deepEqual(failed.body.data.steps, [{ name: '模拟失败', ok: false, ms: 0, error: 'simulateFailVmId' }]);
  const { plans } = (await service.ask('GET', '/env/plans')).body.data;
  assert.deepEqual(
    plans.map((plan: { ok: boolean }) => plan.ok),
    [true, false, false],
  );
});
