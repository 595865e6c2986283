/*
 * Drives the center's HTTP endpoints against a started market with simulated environments and
 * checks what an admin, a reviewer, a developer and an anonymous caller get back. The first test
 * builds up one state step by step: two versions of one app, a second app in review, then a
 * deployment and two audit records, so later assertions depend on the writes before them. The
 * second test stops the environment service and restarts the market twice to check that unreadable
 * environments are reported as unknown and stale.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Blocker, CenterAppRow } from '#contracts/market-center';
import { admin, cookieOf } from '#tests/market/market';
import { startProduction } from '#tests/market/production';
import { newVersion } from '#tests/market/versions';
import type { TestService } from '#tests/service';
import { audit } from '../audit.ts';
import { putArtifact } from '../store.ts';

const CENTER = '/market/api/v1/center';
/**
 * Entries share one timestamp, so time cannot tell a submission from the decision after it. The
 * empty `by` matters too: the last decision on 0.0.4 is expected further down to be attributed to
 * plain 'reviewer'.
 */
const review = (action: 'submit' | 'approve' | 'reject', comment = '') => {
  return { action, at: '2027-01-01T00:00:00.000Z', by: '', comment };
};

test('the center shows everybody what is theirs, from the session to one review', async (t) => {
  const { market, environments, publish, produce } = await startProduction(t, { simulated: true });
  const anna = await market.person('anna@example.com', { market: 'developer' });
  const carl = await market.person('carl@example.com', { market: 'reviewer' });
  // The developer's id is known only after this sign-in, and both versions of pump must be
  // published under it for the ownership checks to pass.
  const signedIn = await market.send('POST', '/market/api/v1/dev/sso', undefined, anna.headers);
  const dev = cookieOf(signedIn);
  const ownerId = signedIn.body.dev.id;
  await publish('0.0.3', '', { ownerId, reviews: [review('submit', '首版'), review('approve')] });
  // The rejection holds a space, a line break and a space, while the blocker message expected
  // below has a single space there. With status 'dev' and a rejection as its last review, the
  // version is expected to read as rejected.
  await publish('0.0.4', '', { ownerId, status: 'dev', reviews: [review('submit'), review('reject', '少 \n 图标')] });
  // This is the one version waiting for review. No owner is given, and the list is expected to
  // name the platform as the owner, which also makes the app foreign to the signed-in developer.
  await putArtifact(market.dataRoot, newVersion({ appId: 'pump-2', status: 'review' }), Buffer.from('package'));
  // Refusals pass through here as well, so the no-store rule is checked for errors and not just
  // for successful replies.
  const look = async (path: string, headers: Record<string, string> = admin) => {
    const reply = await market.get(CENTER + path, headers);
    assert.equal(reply.headers.get('cache-control'), 'no-store', path);
    return reply;
  };

  // Promise.all keeps the order of its input, so the replies line up with the four callers
  // although they run at once.
  const sessions = await Promise.all([admin, carl.headers, dev, {}].map((headers) => look('/session', headers)));
  assert.deepEqual(
    sessions.map(({ status, body }) => `${status} ${body.role} ${body.actor ?? body.error}`),
    ['200 admin token', '200 reviewer carl', '200 dev anna@example.com', '401 anonymous login_required'],
  );
  // The expected code depends on who asks: /my-apps answers an admin with 403 and a reviewer with
  // 401. An id with a character like '!' is simply not found, and reading the reconcile path gives
  // 404 although posting to it works at the end of this test.
  const refusals: [string, string, Record<string, string>][] = [
    ['/overview', '403 review_required', dev],
    ['/apps', '401 admin_required', carl.headers],
    ['/my-apps', '403 dev_required', admin],
    ['/my-apps', '401 login_required', carl.headers],
    ['/my-apps/pump-2', '403 not_owner', dev],
    ['/my-apps/none', '404 app_not_found', dev],
    ['/apps/No!/blockers', '404 app_not_found', admin],
    ['/reviews/pump/9.0.0', '404 version_not_found', carl.headers],
    ['/listings/reconcile', '404 not_found', admin],
  ];
  for (const [path, expected, headers] of refusals) {
    const { status, body } = await look(path, headers);
    assert.equal(`${status} ${body.error}`, expected, path);
  }
  assert.equal((await market.send('POST', `${CENTER}/overview`, {}, admin)).body.error, 'method_not_allowed');

  // The older version is deployed while 0.0.4 is the newest, which produces the version drift and
  // the prod_not_deployed blocker. It has to happen before the blockers are read.
  const vm = await produce('东');
  await environments.ask('POST', `/env/vms/${vm}/deploy`, { appId: 'pump', version: '0.0.3' });
  const { body: blocked } = await look('/apps/pump/blockers');
  // The order counts as well as the content: the first blocker is the one that returns as the
  // developer's next action below.
  assert.deepEqual(
    blocked.blockers.map(({ code, message }: Blocker) => `${code} ${message}`),
    [
      'review_rejected v0.0.4 被驳回：少 图标',
      'prod_not_deployed 生产环境没有在跑最新版本 v0.0.4（当前 prod: 0.0.3）',
      'listing_incomplete 市场信息缺 2 项：tags、changelog',
    ],
  );

  const { body: list } = await look('/apps?deploy=deployed');
  const [row] = list.apps as [CenterAppRow];
  const { deploy, version } = row.states;
  assert.deepEqual([list.count, row.appId, row.owner.id, row.owner.source], [1, 'pump', ownerId, 'dev']);
  // No running environment has 0.0.4, so matchedVersion falls back to the one that runs, 0.0.3,
  // and drift is true.
  assert.deepEqual([version.state, deploy.matchedVersion, deploy.versionDrift], ['rejected', '0.0.3', true]);
  const { body: waiting } = await look('/apps?status=in_review');
  assert.deepEqual([waiting.count, waiting.apps[0].owner.name], [1, '平台代传']);

  const { body: mine } = await look('/my-apps', dev);
  assert.deepEqual([mine.count, mine.groups.todo[0].nextAction.code], [1, 'review_rejected']);
  // The target of this record also begins with 'app:pump' but belongs to another app. Of the two
  // records only the second may reach pump's page, hence the audit length of 1.
  audit(market.dataRoot, { action: 'app.release', target: 'app:pump-2@1.0.0' });
  audit(market.dataRoot, { action: 'app.trial', target: 'app:pump@0.0.3' });
  const { body: own } = await look('/my-apps/pump', dev);
  // Versions come newest first, so index 1 is 0.0.3, whose submission carries the changelog.
  // Submitting is possible because 0.0.4 was rejected and no version of pump is in review.
  assert.deepEqual(
    [own.audit.length, own.review.canSubmit, own.versions[1].changelog, own.listing.gateReason],
    [1, true, '首版', 'prod_not_deployed'],
  );

  const { body: whole } = await look('/apps/pump/aggregate');
  assert.deepEqual([whole.deploy.envType, whole.deploy.prod.envId, whole.review.latest.action], ['prod', vm, 'reject']);
  const { body: env } = await look(`/envs/${vm}`);
  // The state is 'unknown' even though the app runs here, because the page of one environment does
  // not look up where else the app is deployed.
  assert.deepEqual([env.env.appVersion, env.app.appId, env.app.states.deploy.state], ['0.0.3', 'pump', 'unknown']);
  const { body: envs } = await look('/envs');
  assert.deepEqual([envs.vms.length, envs.unclassified, envs.stale], [1, 0, false]);
  const { body: overview } = await look('/overview', carl.headers);
  assert.deepEqual([overview.counts.reviewVersions, overview.counts.deployUnknown, overview.env.running], [1, 0, 1]);
  assert.equal(overview.todos[0].href, '#/reviews?open=pump-2@1.0.0');
  const { body: detail } = await look('/reviews/pump/0.0.4', carl.headers);
  assert.deepEqual([detail.state, detail.lastDecision.by, detail.manifest.name], ['rejected', 'reviewer', '泵']);

  // Both apps are checked, pump and pump-2, and a null reason means that nothing prevented the
  // run.
  const reconciled = await market.send('POST', `${CENTER}/listings/reconcile`, {}, admin);
  assert.deepEqual([reconciled.body.checked, reconciled.body.reason], [2, null]);
});

test('environments that can’t be read are unknown, not missing', async (t) => {
  const { market, environments, publish } = await startProduction(t, { simulated: true });
  await publish('1.0.0');
  // The app is published first and the service stopped afterwards, so the market still has an app
  // whose deployment it can't determine.
  await environments.kill();
  let current: TestService = market;
  for (const [base, reason] of [
    [environments.url, 'env_unreachable'],
    ['', 'env_not_configured'],
  ] as const) {
    // A restart returns a new service handle, so the next round has to continue from that one and
    // not from the stopped market.
    current = await current.restart({ MARKET_ENV_BASE: base });
    const look = async (path: string) => (await current.get(CENTER + path, admin)).body;
    const { env, apps } = await look('/apps');
    const { state, label, stale } = apps[0].states.deploy;
    assert.deepEqual([env.stale, env.reason, state, label, stale], [true, reason, 'unknown', '状态未知', true]);
    assert.equal((await look('/apps/pump/blockers')).blockers[0].code, 'deploy_unknown');
    const { counts, env: usage } = await look('/overview');
    // The unknown count is null while the total is 0, so a client needs `stale` to tell an unread
    // list from an empty one.
    assert.deepEqual([counts.deployUnknown, usage.total, usage.stale], [null, 0, true]);
    const envs = await look('/envs');
    assert.deepEqual([envs.ok, envs.error, envs.vms], [false, reason, []]);
    assert.equal((await look('/envs/vm_1')).error, reason);
  }
});
