/*
 * Drives builds through the administration routes of a running service and checks each reply, the
 * ledger's history and what the public check offers afterwards. The first test is one long story
 * in which every step builds on the state left by the earlier ones, so its lines cannot be
 * reordered; a small server stands in for the website and collects the actions it is told. The
 * second test sends submissions at the same moment to see that their numbers do not collide.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { readJsonBody } from '#server';
import { startReleases } from '#tests/releases';
import { serve, until } from '#tests/support';

const MZ = Buffer.from('MZ setup');
const GATES = ['install', 'security', 'function', 'ux', 'docs'];
const gates = Object.fromEntries(GATES.map((id) => [id, { pass: true, note: `${id} ok` }]));

test('a build goes through review, out to the clients and back', async (t) => {
  const told: unknown[] = [];
  const site = await serve(t, async (req, res) => {
    const body = await readJsonBody(req);
    told.push(body.ok && (body.value as { action: string }).action);
    res.end();
  });
  const service = await startReleases(t, { RELEASE_SITE_HOOK: site, RELEASE_SITE_AUTO: '1' });
  // Gives status, then one telling value, then the whole body. The value is the error code if
  // there is one, else the version the release now has, else the superseded version.
  const step = async (version: string, name: string, body: object = {}) => {
    const reply = await service.send('POST', `/release/api/v1/admin/releases/${version}/${name}`, body);
    return [
      reply.status,
      reply.body.error ?? reply.body.release?.version ?? reply.body.superseded,
      reply.body,
    ] as const;
  };
  const refused = async (version: string, name: string, body: object, status: number, error: string) => {
    const [gotStatus, gotError] = await step(version, name, body);
    assert.deepEqual([gotStatus, gotError], [status, error], `${name} ${JSON.stringify(body)}`);
  };
  const latest = async () => (await service.get('/release/api/v1/check')).body.latest?.version;

  // Blank notes, an empty changelog and an empty build make the three objections counted below.
  await service.upload('0.5.0-dev.1', MZ, { meta: { notes: ' ', changelog: [], build: {} } });
  const [, error, { details }] = await step('0.5.0-dev.1', 'submit');
  assert.deepEqual([error, details.length], ['notes_required', 3]);
  await service.upload('0.5.0-dev.2', MZ);
  assert.deepEqual((await step('0.5.0-dev.2', 'submit', { actor: 'li' })).slice(0, 2), [200, '0.5.0-rc.1']);

  const review = { decision: 'approve', reviewer: 'lead', gates };
  // An unknown version is reported before the bad decision, since the route looks the build up
  // first.
  await refused('0.5.0-rc.9', 'review', { decision: '?' }, 404, 'not_found');
  await refused('0.5.0-rc.1', 'review', { decision: '?' }, 400, 'bad_decision');
  await refused('0.5.0-rc.1', 'review', { decision: 'reject' }, 400, 'reviewer_required');
  // The missing comment is reported before the wrong state: the same build with a comment gets
  // bad_state on the next line.
  await refused('0.5.0-dev.1', 'review', { decision: 'reject', reviewer: 'lead' }, 400, 'comment_required');
  await refused('0.5.0-dev.1', 'review', { decision: 'reject', reviewer: 'lead', comment: 'x' }, 409, 'bad_state');
  // For an approval the missing reviewer is one of the ledger's objections and gives 409, while
  // the rejection above gave 400 for the same code.
  await refused('0.5.0-rc.1', 'review', { ...review, reviewer: '' }, 409, 'reviewer_required');
  // function is the third of the five gates, and the message names it by that place.
  const four = { ...gates, function: { pass: false } };
  const [status, code, incomplete] = await step('0.5.0-rc.1', 'review', { ...review, gates: four });
  assert.deepEqual([status, code, incomplete.message], [409, 'gates_incomplete', '第 3 关「功能回归」未通过']);
  assert.equal(incomplete.details[0].code, 'gate_not_passed');

  const rejection = { decision: 'reject', reviewer: 'lead', comment: '装不上', gates: four };
  const [, , { release: rejected }] = await step('0.5.0-rc.1', 'review', rejection);
  // A rejected build stays in review and keeps the gates as they were sent, the failed one
  // included.
  assert.deepEqual([rejected.status, rejected.review.gates], ['review', four]);
  // dev.2 is free again because submitting renamed it to rc.1. That candidate still exists, so the
  // next submission becomes rc.2.
  await service.upload('0.5.0-dev.2', MZ);
  assert.equal((await step('0.5.0-dev.2', 'submit'))[1], '0.5.0-rc.2');
  const [, version, { release }] = await step('0.5.0-rc.2', 'review', review);
  assert.deepEqual([version, release.status, release.review.gates.ux], ['0.5.0', 'published', gates.ux]);
  // Two renames: from dev.2 to rc.2 on submission and from rc.2 to 0.5.0 on approval.
  assert.deepEqual(
    release.history.map(({ action }: { action: string }) => action),
    ['upload', 'rename', 'submit', 'rename', 'publish'],
  );
  await refused('0.5.0-dev.1', 'submit', {}, 409, 'notes_required');
  // Approving rc.1 would also lead to 0.5.0, which is taken by now.
  await refused('0.5.0-rc.1', 'review', review, 409, 'target_exists');

  await service.publish('0.6.0', MZ);
  await service.publish('0.4.9', MZ);
  assert.equal(await latest(), '0.4.9'); // an approval always counts
  await refused('0.6.0', 'offline', {}, 400, 'reason_required');
  const reason = { reason: '升级失败', actor: 'li' };
  // The reply's current and the version offered by the check differ here, 0.5.0 against 0.4.9, so
  // one cannot stand in for the other.
  assert.equal((await step('0.6.0', 'offline', reason))[2].current, '0.5.0');
  assert.equal(await latest(), '0.4.9');
  assert.equal((await step('0.4.9', 'offline', reason))[2].current, null);
  assert.equal(await latest(), '0.5.0');
  // Putting a release back needs a real name; 'unknown' is refused like none at all. On the next
  // line the reviewer serves as the actor.
  await refused('0.6.0', 'republish', { actor: 'unknown' }, 400, 'actor_required');
  await step('0.4.9', 'republish', { reviewer: 'lead' });
  assert.equal(await latest(), '0.4.9');
  await refused('0.6.0', 'supersede', reason, 409, 'bad_state');
  const [, superseded, { archivedAt, current }] = await step('0.4.9', 'supersede', reason);
  assert.deepEqual([superseded, current, await latest()], ['0.4.9', null, '0.5.0']);
  assert.ok(fs.existsSync(path.join(archivedAt, '0.4.9.json')));
  // Once 0.4.9 is archived, its line accepts new builds again.
  assert.equal((await service.upload('0.4.9-dev.1', MZ)).status, 201);

  const remove = (name: string, headers = {}) =>
    service.send('DELETE', `/release/api/v1/admin/releases/${name}`, undefined, headers);
  assert.equal((await remove('0.5.0')).body.error, 'delete_forbidden');
  // The actor in the query wins over the header; the next removal has the header alone. The audit
  // trail lists the newest first, so this one is items[1].
  await remove(`0.5.0-rc.1?actor=${encodeURIComponent('李工')}`, { 'x-release-actor': 'header' });
  await remove('0.4.9-dev.1', { 'x-release-actor': 'header' });
  const { items } = (await service.send('GET', '/release/api/v1/admin/audit')).body;
  assert.deepEqual([items[1].actor, items[0].actor], ['李工', 'header']);

  // One entry for each step that succeeded: three approvals, two withdrawals, one return and one
  // supersession. Refused steps and rejections are not told.
  const actions = ['publish', 'publish', 'publish', 'offline', 'offline', 'republish', 'supersede'];
  // The routes do not wait for the website, so the calls may still be under way and may arrive in
  // another order, hence the sorting.
  await until('the website to hear of it', () => told.length === actions.length);
  assert.deepEqual(told.toSorted(), actions.toSorted());
  // The file holds a single line, that of the last action.
  assert.match(fs.readFileSync(path.join(service.data, 'site-dirty'), 'utf8'), /^supersede \d{4}-.*Z\n$/);
});

test('submissions of one line that come together get a number each', async (t) => {
  const service = await startReleases(t);
  const numbers = [1, 2, 3, 4, 5];
  for (const n of numbers) await service.upload(`0.5.0-dev.${n}`, Buffer.from(`MZ ${n}`));
  const submit = (n: number) => service.send('POST', `/release/api/v1/admin/releases/0.5.0-dev.${n}/submit`, {});
  // All five are sent before any reply is awaited. Which build gets which number is open, so the
  // versions are sorted before comparing.
  const given = await Promise.all(numbers.map(submit));
  assert.deepEqual(
    given.map(({ body }) => body.release.version).sort(),
    numbers.map((n) => `0.5.0-rc.${n}`),
  );
  // Five entries remain, so no submission has overwritten the installer of another.
  assert.equal(fs.readdirSync(path.join(service.data, 'artifacts')).length, 5);
});
