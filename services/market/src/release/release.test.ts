/*
 * Takes one app through its releases in three production environments and checks the market's
 * answers as well as what the environments themselves then serve. A single deployment comes first,
 * then two gradual ones, two that break, a broken single one and a rollback. Each step starts from
 * the state that the one before has left, so the order can't be changed freely.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startProduction } from '../environments/production.fixture.ts';
import { admin } from '../market.fixture.ts';

const PUMP = '/market/api/v1/apps/pump';

test('a version goes online once production runs it, and a broken one leaves everything as it was', async (t) => {
  const { market, produce, publish, answers } = await startProduction(t);
  const ids = [await produce('东'), await produce('西'), await produce('北')];
  const release = (body: object, path = '') => market.send('POST', `${PUMP}/release${path}`, body, admin);
  const online = async () => (await market.get(`${PUMP}/release`)).body.version;
  for (const version of ['1.0.0', '1.1.0']) await publish(version);
  // This version exits in the second environment alone, so it gets past the first and fails later.
  // 2.1.0 below exits wherever it is started.
  await publish('2.0.0', `if (VM_ID === '${ids[1]}') process.exit(1);`);
  await publish('2.1.0', 'process.exit(1);');

  const first = await release({ version: '1.0.0', note: '首发' });
  assert.equal(first.status, 200, JSON.stringify(first.body));
  const { mode, prodEnvCount, deploy } = first.body;
  assert.deepEqual([mode, prodEnvCount, deploy.ok, deploy.vmId], ['single', 3, true, ids[0]]);
  const { body: drifting } = await market.get(`${PUMP}/release/status`);
  // Without gray the release reached ids[0] alone, so two of the three environments still differ
  // from the online 1.0.0.
  assert.deepEqual([drifting.driftCount, drifting.prodEnvCount, drifting.online.version], [2, 3, '1.0.0']);

  for (const version of ['1.0.0', '1.1.0']) {
    const all = await release({ version, gray: true, batchSize: 2 });
    assert.equal(all.status, 200, JSON.stringify(all.body));
    assert.deepEqual([all.body.mode, all.body.deploy.canaryVmId], ['gray', ids[0]]);
    assert.deepEqual(await answers(), [version, version, version]);
  }

  for (const [version, failedVmId] of [
    ['2.0.0', ids[1]],
    ['2.1.0', ids[0]],
  ] as const) {
    const { status, body } = await release({ version, gray: true });
    assert.deepEqual([status, body.error, body.failedVmId], [502, 'plan_failed', failedVmId], JSON.stringify(body));
    assert.match(body.planId, /^plan_/);
    assert.match(body.message, /^灰度发布失败：(发布计划未成功|灰度实例发布失败，已停止扩散)；线上指针未变$/);
    // The online pointer and the three answers are compared together. For 2.0.0 this covers ids[0]
    // too, which comes before the environment that failed and must answer 1.1.0 again.
    assert.deepEqual([await online(), ...(await answers())], ['1.1.0', '1.1.0', '1.1.0', '1.1.0']);
  }
  const alone = await release({ version: '2.1.0' });
  assert.equal(alone.body.message, '部署到 prod 失败：发布失败于「部署」，已自动回滚；线上指针未变');

  const back = await release({ version: '1.0.0' }, '/rollback');
  assert.equal(back.status, 200, JSON.stringify(back.body));
  assert.deepEqual([await online(), ...(await answers())], ['1.0.0', '1.0.0', '1.0.0', '1.0.0']);
  // That 东 comes from 1.1.0 also shows that the failed single deployment of 2.1.0 left nothing
  // behind there.
  assert.deepEqual(
    back.body.deploy.envResults.map(({ name, from }: { name: string; from: string }) => `${name} ${from}`),
    ['东 1.1.0', '西 1.1.0', '北 1.1.0'],
  );
});
