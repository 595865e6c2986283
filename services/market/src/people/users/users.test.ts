/*
 * Runs the account functions against a users.json in a temporary directory: decisions on
 * registrations, the giving of rights, and the reading of older records. Refusals are matched by
 * reason, and by message where the wording carries a value. Steps within a test build on each
 * other, so their order matters.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { tempDir } from '#tests/support';
import * as users from '../../users.ts';

/**
 * Eleven characters, enough for the minimum of eight, with blanks inside.
 */
const password = 'pass word 1';

test('registrations are decided once, with a reason where they are refused', async (t) => {
  const root = tempDir(t);
  const register = async (email: string) => (await users.register(root, { email, password })).user.id;
  // Registered one after the other, because the order decides who is found under the shared name
  // li.
  const [li, han] = [await register('li@a.example'), await register('li@b.example')];
  // Every plain object inherits a property called constructor; a lookup by id must not take it for
  // an account.
  await assert.rejects(users.decide(root, 'constructor', { decision: 'approve' }), { reason: 'not_found' });
  // This refusal and the next must leave the account pending, or the approval after them would
  // fail.
  await assert.rejects(users.decide(root, li, { decision: 'reject', comment: ' ' }), { reason: 'comment_required' });
  await assert.rejects(users.decide(root, li, { decision: 'maybe' }), { reason: 'bad_decision' });
  // The role token isn't ops, so adminAt is stamped and approve copies the time to opsAt. That is
  // why the two are expected to be equal.
  const { user } = await users.decide(root, li, { decision: 'approve', actor: 'token', role: 'token' });
  assert.deepEqual([user.status, user.decidedBy, user.approvals.opsAt], ['active', 'token', user.approvals.adminAt]);
  await assert.rejects(users.decide(root, li, { decision: 'approve' }), {
    reason: 'not_pending',
    message: '当前状态 active，不是待审批',
  });
  const refused = await users.decide(root, han, { decision: 'reject', comment: '不认识' });
  assert.deepEqual([refused.user.status, refused.user.rejectReason], ['rejected', '不认识']);
  // both have the same user name: it is the earlier one's, the other signs in by address
  assert.equal((await users.authenticatePassword(root, { identifier: 'li', password })).user.id, li);
  // The password is right, so the answer tells the standing; a rejected account is reported as
  // disabled.
  await assert.rejects(users.authenticatePassword(root, { email: 'li@b.example', password }), {
    reason: 'user_disabled',
  });
});

test('rights are given one by one, and not to built-in accounts', async (t) => {
  const root = tempDir(t);
  // Without adminPass the admin seed is dropped, so created[0] is the ops account.
  const { created } = await users.ensureBuiltins(root, { opsPass: password });
  const { user } = await users.register(root, { email: 'li@example.com', password });
  const give = (services: unknown, id = user.id) => users.setServices(root, id, { services });
  // Given in a call of its own, to show that the next call leaves env at viewer.
  await give({ env: 'viewer' });
  assert.deepEqual((await give({ market: 'developer' })).user.services, {
    market: 'developer',
    env: 'viewer',
    data: 'none',
    release: 'none',
  });
  // An empty list is no record, an empty record names nothing, constructor is inherited but no
  // service, and viewer is a right that env has and release lacks.
  const refusals: [unknown, string][] = [
    [[], 'services 必须是对象'],
    [{}, 'services 不能为空'],
    [{ constructor: 'admin' }, '未知服务：constructor'],
    [{ release: 'viewer' }, 'release 只能是 none / admin'],
  ];
  for (const [services, message] of refusals) await assert.rejects(give(services), { reason: 'bad_services', message });
  await assert.rejects(give({ env: 'none' }, created[0]!.id), { reason: 'builtin_immutable' });
  const disabled = users.setStatus(root, created[0]!.id, { status: 'disabled' });
  await assert.rejects(disabled, { reason: 'builtin_immutable' });
  // ' a' and 'a' are the same once trimmed, and the empty entry drops out.
  const { user: granted } = await users.setGrants(root, user.id, { appIds: [' a', 'a', '', 'b'] });
  assert.deepEqual(granted.appIds, ['a', 'b']);
  await assert.rejects(users.setGrants(root, user.id, { appIds: 'a' }), { reason: 'bad_grants' });
});

test('older records are read in today’s form, and written so with the next change', async (t) => {
  const root = tempDir(t);
  const file = path.join(root, 'users.json');
  const at = '2026-01-01T00:00:00.000Z';
  // The first has one of two stamps and an unknown right, the second is built in without a user
  // name or stamps, and the third has little more than an address.
  const stored = [
    { id: 'a', email: 'Old.Name@example.com', status: 'pending', approvals: { opsAt: at }, services: { env: 'owner' } },
    { id: 'b', builtin: true, role: 'ops', status: 'active', createdAt: at, services: { env: 'none' } },
    { id: 'c', email: 'c@example.com' },
  ];
  fs.writeFileSync(file, JSON.stringify({ users: stored }));
  const [a, b, c] = await users.listUsers(root);
  const both = { opsAt: at, adminAt: at };
  // One stamp is enough: the account opens as of that time, and the empty stamp takes it over.
  assert.deepEqual([a?.username, a?.status, a?.approvedAt, a?.approvals], ['old.name', 'active', at, both]);
  // The name comes from the role, the stamps from createdAt for want of approvedAt, and the stored
  // none gives way to full rights.
  assert.deepEqual([b?.username, b?.services.env, b?.approvals], ['ops', 'admin', both]);
  assert.deepEqual([c?.status, c?.role, c?.appIds, c?.services.env], ['pending', 'user', [], 'none']);
  // Reading alone leaves the file in its old form.
  assert.equal(JSON.parse(fs.readFileSync(file, 'utf8')).users[0].status, 'pending');
  // A change to c writes the whole document, and so brings a into the new form as well.
  await users.setStatus(root, 'c', { status: 'active' });
  assert.equal(JSON.parse(fs.readFileSync(file, 'utf8')).users[0].status, 'active');
});
