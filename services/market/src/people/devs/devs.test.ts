/*
 * Calls the functions of `devs.ts` directly on a temporary directory, with no server in between.
 * One test follows how a person is matched to a profile by phone, email or owner; the other takes
 * applications through each way of being closed. Both carry state from step to step, so moving a
 * line changes what later ones find.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { PublicUser } from '#contracts/market-people';
import { hashPassword } from '#identity';
import { tempDir } from '#tests/support';
import * as devs from '../../devs.ts';

/**
 * The cast lets a test name only the fields it cares about; `more` is spread last, so it can
 * replace the default email or phone.
 */
const person = (id: string, more: Partial<PublicUser> = {}) =>
  ({ id, email: `${id}@example.com`, phone: '', name: id, ...more }) as PublicUser;

test('a person keeps one profile, and nobody gets somebody else’s', async (t) => {
  const root = tempDir(t);
  const password = 'pass word 1';
  // Li shares this phone number with `dev-1` but has another email, so the match below rests on
  // the phone alone.
  const own = { ...(await hashPassword(password)), source: 'register', quota: 4, phone: '13800000000' };
  const older = [
    { ...own, id: 'dev-1', email: 'old@example.com', status: 'active' },
    { ...own, id: 'dev-2', email: 'waiting@example.com', status: 'pending', phone: '' },
  ];
  fs.writeFileSync(path.join(root, 'devs.json'), JSON.stringify({ devs: older }));
  const li = person('li', { phone: '13800000000' });
  // `sso` finds the profile without claiming it: both owners are still null afterwards.
  // `ensureForUser` is what writes the owner.
  assert.deepEqual((await devs.sso(root, li)).dev.id, 'dev-1');
  assert.deepEqual(
    (await devs.listDevs(root)).map(({ ownerUserId }) => ownerUserId),
    [null, null],
  );
  const linked = await devs.ensureForUser(root, li);
  assert.deepEqual([linked.dev.id, linked.dev.ownerUserId, linked.created], ['dev-1', 'li', false]);
  // Han shows both the phone and the email of `dev-1`, but that one belongs to Li by now. So a new
  // profile is made, with the starting quota of 1 instead of the older one's 4.
  const han = await devs.ensureForUser(root, person('han', { phone: li.phone, email: 'old@example.com' }));
  assert.deepEqual([han.created, han.dev.quota], [true, 1]);
  // From here on the owner's id decides, so a changed email and an empty phone still lead to the
  // same profile.
  assert.equal((await devs.ensureForUser(root, person('han', { email: 'moved@example.com' }))).dev.id, han.dev.id);

  // Spaces and capitals in the address make no difference.
  assert.equal((await devs.login(root, { email: ' OLD@example.com', password })).dev.id, 'dev-1');
  // An unknown address gets the same reason as a wrong password.
  const refusals: [email: string, password: string, reason: string][] = [
    ['old@example.com', 'wrong', 'bad_credentials'],
    ['waiting@example.com', 'wrong', 'pending_approval'],
    ['nobody@example.com', password, 'bad_credentials'],
  ];
  for (const [email, password, reason] of refusals)
    await assert.rejects(devs.login(root, { email, password }), { reason });
  await assert.rejects(devs.sso(root, person('x', { email: 'x' })), { reason: 'bad_email' });
});

test('applications for more apps are decided, covered by a quota, or settle themselves', async (t) => {
  const root = tempDir(t);
  const profile = async (name: string) => (await devs.ensureForUser(root, person(name))).dev.id;
  const [li, han] = [await profile('li'), await profile('han')];
  const apply = async (id: string, wantApps: unknown) => (await devs.createApply(root, id, { wantApps })).apply.id;
  // One value for each way to fail: below the minimum of 2, above the maximum of 50, not whole,
  // and not a number.
  for (const count of [1, 51, 2.5, 'many']) await assert.rejects(apply(li, count), { reason: 'bad_want' });
  // Han's application stays open through all of Li's steps and is settled only by the cleanup at
  // the end.
  const gone = await apply(han, 2);
  const first = await apply(li, '3');
  await assert.rejects(apply(li, 5), { reason: 'apply_pending' });

  for (const quota of [0, 51, 2.5, 'many'])
    await assert.rejects(devs.setQuota(root, li, { quota }), { reason: 'bad_quota' });
  // A quota of 2 doesn't cover the 3 asked for, so nothing closes. The next call sets 3, which
  // does, and leaves out `envId`, so the trimmed `vm_1` has to survive.
  assert.deepEqual((await devs.setQuota(root, li, { quota: 2, envId: ' vm_1 ' })).closed, []);
  const { dev, closed } = await devs.setQuota(root, li, { quota: 3 });
  assert.deepEqual([closed, dev.envId, await devs.quotaOf(root, li)], [[first], 'vm_1', 3]);
  const covered = (await devs.listApplies(root)).find(({ id }) => id === first);
  assert.deepEqual([covered?.status, covered?.decidedBy, covered?.grantedQuota], ['approved', 'system', 3]);

  const second = await apply(li, 9);
  // The refused quota must leave the application pending, or the next line couldn't decide it.
  // That decision then lowers the quota from 3 to 1.
  await assert.rejects(devs.decideApply(root, second, { decision: 'approve', quota: 99 }), { reason: 'bad_quota' });
  await devs.decideApply(root, second, { decision: 'approve', quota: 1 });
  assert.equal(await devs.quotaOf(root, li), 1);
  await assert.rejects(devs.decideApply(root, second, { decision: 'approve' }), { reason: 'already_decided' });
  // Unlike `decideApply` one line up, `closeApply` doesn't refuse a decided application but
  // reports that nothing changed.
  assert.equal((await devs.closeApply(root, second, { decision: 'reject' })).changed, false);

  // An application may ask for less than the quota already held. Approving 4 by hand keeps the 8,
  // where `decideApply` would have set 4.
  await devs.setQuota(root, li, { quota: 8 });
  await devs.closeApply(root, await apply(li, 4), { decision: 'approve', by: 'ops' });
  assert.equal(await devs.quotaOf(root, li), 8);
  // Disabling Han doesn't close the application by itself; the first cleanup rejects it, and the
  // second finds nothing pending.
  await devs.setStatus(root, han, { status: 'disabled' });
  assert.deepEqual(await devs.reconcileApplies(root), { changed: 1, approved: [], rejected: [gone] });
  assert.deepEqual(await devs.reconcileApplies(root), { changed: 0, approved: [], rejected: [] });
  assert.match(
    (await devs.listApplies(root)).find(({ id }) => id === gone)!.comment!,
    /当前状态是 disabled，申请不成立$/,
  );
});
