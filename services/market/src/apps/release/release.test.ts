/*
 * Sends releases and rollbacks to a market with production environments, and compares the version
 * shown as online with what those environments run. The first test uses versions whose program
 * exits at the start, the second sends two requests at once, the third collects refusals.
 * Environments and versions have to exist before a release can use them, and each request starts
 * from the state that the one before has left, so the order of steps matters.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { test } from 'node:test';
import type { RollbackEnvRow } from '#contracts/market-releases';
import { admin } from '#tests/market/market';
import { startProduction } from '#tests/market/production';
import { readAudit } from '../../audit.ts';
import { fileOf, getListing, setListing } from '../../listings.ts';

const PUMP = '/market/api/v1/apps/pump';

test('a version goes online once production runs it, and a broken one leaves everything as it was', async (t) => {
  const { market, produce, publish, answers } = await startProduction(t);
  // The order of creation counts: the first environment is the one a single release goes to and
  // the one a gray release tries first.
  const ids = [await produce('东'), await produce('西'), await produce('北')];
  const release = (body: object, path = '') => market.send('POST', `${PUMP}/release${path}`, body, admin);
  const online = async () => (await market.get(`${PUMP}/release`)).body.version;
  for (const version of ['1.0.0', '1.1.0']) await publish(version);
  // These exit only in the second environment, so the first has already taken the version when the
  // failure comes and has to be brought back.
  for (const version of ['0.9.0', '2.0.0']) await publish(version, `if (VM_ID === '${ids[1]}') process.exit(1);`);
  // Exits everywhere, so it fails in the very first environment.
  await publish('2.1.0', 'process.exit(1);');

  const first = await release({ version: '1.0.0', note: '首发' });
  assert.equal(first.status, 200, JSON.stringify(first.body));
  const { mode, prodEnvCount, deploy } = first.body;
  assert.deepEqual([mode, prodEnvCount, deploy.ok, deploy.vmId], ['single', 3, true, ids[0]]);
  const { body: drifting } = await market.get(`${PUMP}/release/status`);
  // The single release reached one of three environments, so the other two drift.
  assert.deepEqual([drifting.driftCount, drifting.prodEnvCount, drifting.online.version], [2, 3, '1.0.0']);

  // One environment is tried first, and the batch of two covers the rest: 1 + 2 = 3.
  const all = await release({ version: '1.1.0', gray: true, batchSize: 2 });
  assert.equal(all.status, 200, JSON.stringify(all.body));
  assert.deepEqual([all.body.mode, all.body.deploy.canaryVmId], ['gray', ids[0]]);
  assert.deepEqual(await answers(), ['1.1.0', '1.1.0', '1.1.0']);

  // 2.0.0 passes the first environment and fails in the second; 2.1.0 fails in the first, so the
  // others never get it. The message tells the two cases apart.
  for (const [version, failedVmId, reason] of [
    ['2.0.0', ids[1], '发布计划未成功（西'],
    ['2.1.0', ids[0], '灰度实例发布失败，已停止扩散（东'],
  ] as const) {
    const { status, body } = await release({ version, gray: true });
    assert.deepEqual([status, body.error, body.failedVmId], [502, 'plan_failed', failedVmId], JSON.stringify(body));
    assert.match(body.planId, /^plan_/);
    assert.equal(body.message, `灰度发布失败：${reason}：失败于「部署」）；线上指针未变`);
    assert.deepEqual([await online(), ...(await answers())], ['1.1.0', '1.1.0', '1.1.0', '1.1.0']);
  }
  // Without `gray` no plan is made, so the message is that of a single deployment.
  const alone = await release({ version: '2.1.0' });
  assert.equal(alone.body.message, '部署到 prod 失败：发布失败于「部署」，已自动回滚；线上指针未变');

  const half = await release({ version: '0.9.0' }, '/rollback');
  assert.deepEqual([half.status, half.body.error, half.body.failedEnvId], [502, 'rollback_partial', ids[1]]);
  assert.equal(half.body.message, '回退部署到 prod 失败：发布失败于「部署」，已自动回滚；线上指针未变');
  // The rollback goes through the environments in turn: the first took 0.9.0 and was put back, the
  // second failed, the third was never attempted.
  assert.deepEqual(
    half.body.envs.map(({ ok, attempted, compensated }: RollbackEnvRow) => [ok, attempted, compensated]),
    [
      [true, undefined, true],
      [false, undefined, false],
      [false, false, false],
    ],
  );
  assert.deepEqual([await online(), ...(await answers())], ['1.1.0', '1.1.0', '1.1.0', '1.1.0']);

  const back = await release({ version: '1.0.0' }, '/rollback');
  assert.equal(back.status, 200, JSON.stringify(back.body));
  assert.deepEqual([await online(), ...(await answers())], ['1.0.0', '1.0.0', '1.0.0', '1.0.0']);
  assert.deepEqual(
    back.body.deploy.envResults.map(({ name, from }: RollbackEnvRow) => `${name} ${from}`),
    ['东 1.1.0', '西 1.1.0', '北 1.1.0'],
  );
  // The newest entry comes first: the rollback that worked, then the one that failed halfway.
  const [last, failed] = await readAudit(market.dataRoot, { action: 'app.release' });
  assert.deepEqual([last?.actor, last?.detail?.mode, last?.detail?.deployOk], ['token', 'rollback', true]);
  // An environment that was never attempted also reads as failed here, since the text only looks
  // at `ok`. Just the first one carries the mark of having been put back.
  assert.deepEqual(failed?.detail?.envResults, [
    `${ids[0]}:1.1.0->0.9.0:ok:compensated`,
    `${ids[1]}:1.1.0->0.9.0:failed`,
    `${ids[2]}:1.1.0->0.9.0:failed`,
  ]);
});

test('of two releases at once the later one reaches every environment', async (t) => {
  const { market, produce, publish } = await startProduction(t, { simulated: true });
  for (const name of ['东', '西', '北']) await produce(name);
  for (const version of ['1.0.0', '1.1.0', '1.2.0']) await publish(version);
  const release = (version: string, path = '') =>
    market.send('POST', `${PUMP}/release${path}`, { version, gray: true }, admin);
  // Starting from 1.1.0 makes both requests below valid: 1.0.0 is earlier, 1.2.0 is later.
  await release('1.1.0');
  const replies = await Promise.all([release('1.0.0', '/rollback'), release('1.2.0')]);
  const { driftCount, online, envs } = (await market.get(`${PUMP}/release/status`)).body;
  assert.equal(driftCount, 0, JSON.stringify([online, envs]));
  // Which request comes last isn't fixed, so no version is named. The online one has to belong to
  // a successful reply, and no environment may run another.
  assert.ok(replies.some(({ status, body }) => status === 200 && body.version === online.version));
});

test('whatever stands in the way of a release is named, and changes nothing', async (t) => {
  const { market, environments, produce, publish } = await startProduction(t, { simulated: true });
  const { dataRoot } = market;
  // By number 1.2.0 comes before 1.10.0, as text it comes after. The rollbacks below need the
  // order by number.
  for (const version of ['1.2.0', '1.10.0', '1.11.0']) await publish(version);
  await publish('2.0.0', '', { status: 'review' });
  // Shortens a reply to its status and error, or to its mode where it succeeded, as in "200
  // pointer".
  const refusal = async (body: object | string, path = '', headers = admin, app = PUMP) => {
    const reply = await market.send('POST', `${app}/release${path}`, body, headers);
    return `${reply.status} ${reply.body.error ?? reply.body.mode}`;
  };
  const nobody = { 'x-market-token': 'wrong' };
  // The rows run in this order against one market: `no_release` needs an app that was never
  // released, and `not_earlier` needs the 1.10.0 that the row before puts online.
  const early: [string, object | string, string?, typeof admin?, string?][] = [
    ['401 unauthorized', { version: '1.2.0' }, '', nobody],
    ['400 bad_request', { version: '1.2.0' }, '', admin, '/market/api/v1/apps/Pump!'],
    ['400 version_required', 'no JSON'],
    ['409 version_not_published', { version: '2.0.0' }],
    ['409 version_not_published', { version: '3.0.0' }],
    ['400 deploy_required', { version: '1.2.0', deploy: false }, '/rollback'],
    ['409 no_release', { version: '1.2.0' }, '/rollback'],
    ['409 no_prod_env', { version: '1.2.0' }],
    ['200 pointer', { version: '1.10.0', deploy: false }],
    ['409 not_earlier', { version: '1.10.0' }, '/rollback'],
    ['409 not_earlier', { version: '1.11.0' }, '/rollback'],
  ];
  for (const [expected, ...asked] of early) assert.equal(await refusal(...asked), expected, JSON.stringify(asked));

  const [first, second] = [await produce('东'), await produce('西')];
  // The same kind of request passed above, while the app had no production environment. Now that
  // it has two, the version must be deployed.
  assert.equal(await refusal({ version: '1.11.0', deploy: false }), '409 deploy_required');
  // One stopped environment is enough to refuse a rollback, although the other still runs.
  await environments.ask('POST', `/env/vms/${first}/stop`);
  const stopped = await market.send('POST', `${PUMP}/release/rollback`, { version: '1.2.0' }, admin);
  assert.equal(stopped.body.message, 'prod 环境未全部运行，无法回退：东；线上指针未变');
  await environments.ask('POST', `/env/vms/${second}/stop`);
  assert.equal(await refusal({ version: '1.11.0' }), '409 prod_not_running');
  assert.equal((await market.send('PUT', `${PUMP}/release`, {}, admin)).body.message, '该路径不支持 PUT');

  // Changes just this field: 1.10.0 is still the online version at the end.
  await setListing(dataRoot, 'pump', { trialVersion: '1.2.0' });
  // With a wrong token the environments can't be read. A release is refused then, but the status
  // still answers, with a drift of 0 because nothing is known to differ.
  const distrusted = await market.restart({ MARKET_ENV_TOKEN: 'wrong' });
  const unreachable = await distrusted.send('POST', `${PUMP}/release`, { version: '1.11.0' }, admin);
  assert.deepEqual([unreachable.status, unreachable.body.error], [502, 'env_unreachable']);
  const { status, body } = await distrusted.get(`${PUMP}/release/status`);
  assert.deepEqual([status, body.envUnavailable, body.driftCount, body.trial.version], [200, true, 0, '1.2.0']);
  assert.equal((await distrusted.get(`${PUMP}/release`)).body.prodUnavailable, true);
  assert.equal(getListing(dataRoot, 'pump')?.currentVersion, '1.10.0');

  // A ledger that can't be parsed has to stop the release before anything is written. Treating it
  // as empty would overwrite what is left of the listings, so the file must still hold the same
  // single character.
  fs.writeFileSync(fileOf(dataRoot), '{');
  const damaged = await distrusted.send('POST', `${PUMP}/release`, { version: '1.11.0' }, admin);
  assert.deepEqual([damaged.status, damaged.body.error], [500, 'listings_damaged']);
  assert.equal(fs.readFileSync(fileOf(dataRoot), 'utf8'), '{');
});
