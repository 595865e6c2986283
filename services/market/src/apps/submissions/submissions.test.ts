/*
 * Drives submitting, reviewing and taking offline through the market's HTTP interface, with a
 * market started anew for each test, and compares the replies with the stored record and the
 * audit. The first test follows one version through its whole life, including its review
 * environment. The others deal with gates that a person may let pass, with the rights of each
 * person and a revoked data key, and with packages that the market signs itself.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { generateKeyPair, loadPublicKeys, verifyAny } from '#artifact';
import { developerOf } from '#tests/market/data';
import { API, admin } from '#tests/market/market';
import { manifest, startReviews } from '#tests/market/reviews';
import { tempDir, until } from '#tests/support';
import { readAudit } from '../../audit.ts';
import { setListing } from '../../listings.ts';

const ENV = `${API}/apps/pump-a/review-env`;

test('a version is submitted, tried out where it really runs, published once and taken offline', async (t) => {
  const { market, environments, upload, submit, review, stored } = await startReviews(t);
  await upload({}, { 'index.html': '<h1>水泵</h1>' });
  // An uploaded version starts in dev, so it can't be approved before somebody submits it.
  assert.equal((await review('approve')).body.message, '只有 review 状态可审核，当前 dev');
  const submitted = await submit();
  assert.deepEqual(
    [submitted.status, submitted.body],
    [200, { ok: true, appId: 'pump-a', version: '1.0.0', status: 'review', statusLabel: '送审中' }],
  );
  assert.equal((await submit()).body.message, 'review 不能直接进入 review（合法：dev→review、offline→review）');
  // The environment is prepared apart from the reply to the submission, so the test waits until
  // the record mentions it.
  await until('the environment', async () => (await stored())?.reviewEnv);
  const { body: env } = await market.get(ENV, admin);
  assert.deepEqual([env.ok, env.version, env.status, env.error], [true, '1.0.0', 'running', null]);
  assert.equal((await environments.ask('GET', '/apps/pump-a/api/index.html')).body, '<h1>水泵</h1>');

  // The dry run reports that the gates pass and leaves the version in review, so the real
  // decisions can follow.
  const tried = await review('approve', { dryRun: true });
  assert.deepEqual([tried.body.dryRun, tried.body.status, tried.body.summary.pass], [true, 'review', true]);
  // Opposite decisions at the same moment: both may find the version in review at first, but the
  // second look inside the move lets only one through. Which one wins is open, so the replies are
  // sorted by their status before they are compared.
  const both = await Promise.all([review('approve', { comment: '可以' }), review('reject', { comment: '不行' })]);
  const [won, lost] = both[0].status === 200 ? both : both.toReversed();
  assert.deepEqual([won!.status, lost!.status, lost!.body.error], [200, 409, 'illegal_transition']);
  const { status, reviews = [] } = (await stored())!;
  // Two entries are the submission and the winning decision; the loser leaves none.
  assert.deepEqual([status, reviews.length], [won!.body.status, 2]);
  // The decision doesn't wait for the clean-up, so asking for the machines at once might still
  // find one.
  await until('the environment’s end', async () => (await stored())?.reviewEnv?.cleanedAt);
  assert.deepEqual((await environments.ask('GET', '/env/vms')).body.data.vms, []);

  // If the rejection won, the version is back in dev. It is submitted and approved again, so that
  // the rest starts from a published version whoever won.
  if (status === 'dev') for (const step of [submit, () => review('approve')]) assert.equal((await step()).status, 200);
  const published = (await stored())!;
  assert.equal(published.status, 'published');
  const offline = (version: string) => market.send('POST', `${API}/offline`, { appId: 'pump-a', version }, admin);
  await setListing(market.dataRoot, 'pump-a', { currentVersion: '1.0.0', state: 'listed' });
  assert.equal((await offline('1.0.0')).body.error, 'release_pinned');
  // Once another version is the current one, 1.0.0 is no longer pinned and the same request
  // succeeds.
  await setListing(market.dataRoot, 'pump-a', { currentVersion: '0.9.0' });
  assert.equal((await offline('1.0.0')).body.status, 'offline');
  assert.equal((await offline('1.0.0')).body.message, 'offline → offline 不合法（只有 published 可下架）');
  const { body } = await market.get(`${API}/reviews?version=1.0.0`);
  assert.deepEqual(
    [body.count, body.reviews[0].action, body.reviews[0].status],
    [body.reviews.length, 'offline', 'offline'],
  );
  const listed = await market.get(`${API}/versions?appId=pump-a&status=offline`);
  assert.deepEqual([listed.body.count, listed.body.versions[0].version], [1, '1.0.0']);
});

test('what a machine can’t confirm a reviewer may let pass, and says why', async (t) => {
  const { market, upload, submit, review, stored } = await startReviews(t, { MARKET_ENV_BASE: '' });
  // Nothing is expected to answer on port 1, so the gate can't confirm the back end and asks for
  // an acknowledgement.
  const backend = { entry: 'back.mjs', healthUrl: 'http://127.0.0.1:1/health' };
  const served = { type: 'cs', manifest: { ...manifest, type: 'cs', backend } } as const;
  const files = { 'back.mjs': '', 'a.html': '', 'b.html': '' };
  await upload(served, files);
  await submit();
  const refused = await review('approve');
  assert.deepEqual(
    [refused.status, refused.body.error, refused.body.needsAck, refused.body.message],
    [422, 'gate_required_ack', ['backend'], '还有 1 关需要管理员确认后才能发布：后台可达性'],
  );
  // A list is not an object, data_key is no gate that a person may let pass, and ' 12345 ' has 7
  // characters but only 5 without its blanks, one short of the 6 required.
  for (const [ack, message] of [
    [[], 'ack 必须是对象：{ backend: { reason } }'],
    [{ data_key: { reason: '没有关系的' } }, 'ack 里出现未知的关：data_key（只接受 backend）'],
    [{ backend: { reason: ' 12345 ' } }, 'ack.backend.reason 至少 6 个字（写清楚为什么可以放行，会写进审计）'],
  ]) {
    const reply = await review('approve', { ack });
    assert.deepEqual([reply.status, reply.body], [400, { error: 'bad_ack', message }]);
  }
  // The one entry is the submission: none of the refused approvals left a trace in the history.
  assert.equal((await stored())?.reviews?.length, 1);
  const passed = await review('approve', { ack: { backend: { reason: '现场内网可达' } } });
  // Approved and published, yet not released: in this setup that takes a step of its own.
  assert.deepEqual([passed.status, passed.body.deploy], [200, { skipped: true, reason: 'explicit_release_required' }]);
  const { checks = [], acknowledgements = [] } = (await stored())!.reviews!.at(-1)!;
  const check = checks.find(({ id }) => id === 'backend')!;
  assert.match(check.detail, /（管理员已确认：现场内网可达）$/);
  assert.deepEqual([check.acknowledged, check.ackBy, acknowledgements[0]?.reason], [true, 'token', '现场内网可达']);
  // The acknowledged reason has to be in the audit as well as in the history, together with who
  // gave it.
  const [noted] = await readAudit(market.dataRoot, { action: 'app.review' });
  assert.deepEqual([noted?.detail?.ack, noted?.detail?.ackBy], [['backend: 现场内网可达'], 'token']);

  // The same version again, now unsigned, with a single page and without the back end's entry
  // file. An acknowledgement is no longer what is missing, so the refusal says that gates failed.
  await upload({ ...served, signature: 'none', trusted: false }, { 'a.html': '' });
  await submit();
  const { body } = await review('approve');
  assert.equal(body.message, '审核关未通过：签名完整性、CS 结构（后端入口 + 多页）、后台可达性');
  assert.equal((await review('reject')).body.error, 'comment_required');
  // The acknowledgement is well-formed, so it isn't refused, but a rejection doesn't use it and
  // the list stays empty.
  const back = await review('reject', { comment: '缺后端', ack: { backend: { reason: '现场内网可达' } } });
  assert.deepEqual([back.body.status, back.body.acknowledgements], ['dev', []]);
});

test('an app’s data key counts at each step, and each person does what is theirs', async (t) => {
  const { market, upload, submit, review, keyId, stored } = await startReviews(t, { MARKET_ENV_BASE: '' });
  const developer = await developerOf(market, 'dev@example.com');
  const other = await developerOf(market, 'other@example.com');
  const { body: me } = await market.get(`${API}/dev/me`, developer);
  // Ties the version to the first developer; the second one exists to be refused.
  await upload({ ownerId: me.dev.id });
  const place = { appId: 'pump-a', version: '1.0.0' };
  // Shortens a reply to its status and error, such as '403 not_owner', or '200 ok' when there is
  // no error.
  const said = async (path: string, body: object, who = {}) => {
    const reply = await market.send('POST', API + path, body, who);
    return `${reply.status} ${reply.body.error ?? 'ok'}`;
  };
  assert.equal(await said('/submissions', place, other), '403 not_owner');
  assert.equal(await said('/submissions', place), '401 unauthorized');
  assert.equal(await said('/submissions', place, developer), '200 ok');
  assert.equal((await stored())?.reviews?.[0]?.by, me.dev.id);
  const decision = { ...place, decision: 'approve' };
  assert.equal(await said('/review', decision), '401 unauthorized');
  // A developer is signed in, so the answer is 403 and not 401. The offline route makes no such
  // difference and answers 401.
  assert.equal(await said('/review', decision, developer), '403 review_required');
  assert.equal(await said('/offline', place, developer), '401 unauthorized');

  // Revoked after the submission went through: the key is asked about again at the approval, so
  // the earlier result doesn't count.
  assert.equal((await market.send('POST', `${API}/app-keys/${keyId}/revoke`, {}, admin)).status, 200);
  const refused = await review('approve');
  const failed = refused.body.failed.map(({ id }: { id: string }) => id);
  assert.deepEqual([refused.status, failed.includes('data_key')], [422, true]);
  const reviewer = (await market.person('rev@example.com', { market: 'reviewer' })).headers;
  // A rejection needs no passing gates, so the reviewer can send the version back although its key
  // is revoked.
  assert.equal(await said('/review', { ...place, decision: 'reject', comment: 'KEY 已吊销' }, reviewer), '200 ok');
  assert.equal((await stored())?.reviews?.at(-1)?.actorRole, 'reviewer');
  // The key is checked at the submission too, so the version can't return to review and stays in
  // dev.
  assert.equal((await submit()).body.error, 'data_key_invalid');
  assert.equal((await stored())?.status, 'dev');
});

test('what nobody has signed the market signs before it is published', async (t) => {
  const folder = tempDir(t);
  const { publicPem, privatePem } = generateKeyPair();
  const [MARKET_TRUST_PUB, MARKET_SIGN_KEY] = ['trust.pem', 'key.pem'].map((name) => path.join(folder, name)) as [
    string,
    string,
  ];
  // The market signs with the private key and trusts the matching public one, so its own signature
  // can pass the gate.
  fs.writeFileSync(MARKET_TRUST_PUB, publicPem);
  fs.writeFileSync(MARKET_SIGN_KEY, privatePem);
  const keys = { MARKET_TRUST_PUB, MARKET_SIGN_KEY, MARKET_ENV_BASE: '' };
  const { market, upload, submit, review, stored } = await startReviews(t, keys);
  await upload({ trusted: false, signature: 'none', signatureB64: '' });
  await submit();
  assert.equal((await review('approve', { dryRun: true })).body.summary.pass, true);
  const { status, trusted, signedBy, reviews = [] } = (await stored())!;
  // The dry run has already signed the version: the record is trusted and names the market, while
  // the status is unchanged and the history holds only the submission.
  assert.deepEqual([status, trusted, signedBy, reviews.length], ['review', true, 'market', 1]);
  assert.equal((await review('approve')).status, 200);
  // Package and signature are fetched as a client would fetch them, which shows that the signature
  // fits the very bytes that are handed out.
  const bytes = await (await fetch(`${market.url}/market/dl/pump-a/1.0.0`)).bytes();
  const signature = (await market.get('/market/sig/pump-a/1.0.0')).body.trim();
  assert.ok(verifyAny(loadPublicKeys(MARKET_TRUST_PUB), bytes, signature));
});
