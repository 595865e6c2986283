/*
 * Exercises the approval ledger on disk and in memory: one decision per ticket, expiry, concurrent
 * processes, a damaged file, size, and the choice of folder. The first test runs on a mocked
 * clock, so its steps depend on their order. Sharing and folder choice are tested in child
 * processes, because approvalLedger keeps one ledger per process and picks its folder on first
 * use. The last test covers what a tool returns for a held write.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { test } from 'node:test';
import { approvalToolPayload, createApprovalLedger } from '#capability';
import { codeRoot, runChild } from '#common';
import { setEnv, tempDir } from '#tests/support';

const operation = { appId: 'demo-app', capabilityId: 'device.set_property', params: { value: 1 } };

for (const place of ['file', 'memory'] as const) {
  test(`a ticket is decided once and in time (${place})`, (t) => {
    t.mock.timers.enable({ apis: ['Date'], now: Date.parse('2026-12-01T10:00:00Z') });
    // Without the variable a ticket lives 30 minutes, hence 10:30 for the first.
    setEnv(t, { APPROVAL_TTL_MIN: undefined });
    const ledger = createApprovalLedger(place === 'file' ? tempDir(t) : null);
    const first = ledger.create(operation);
    assert.match(first.id, /^ap_[0-9a-f]{8}$/);
    assert.equal(first.expiresAt, '2026-12-01T10:30:00.000Z');
    t.mock.timers.tick(1000);
    // The lifetime is fixed when a ticket is created: the first still ends at 10:30:00, the next
    // two at 11:00:01.
    setEnv(t, { APPROVAL_TTL_MIN: '60' });
    const [second, third] = [ledger.create(operation), ledger.create(operation)];
    const approved = ledger.approve(second.id, { by: 'li', comment: '好' });
    assert.ok(approved.ok);
    assert.deepEqual([approved.record.approvedBy, approved.record.comment], ['li', '好']);
    // The clock now reads 10:30:01, one second past the end of the first ticket and well before
    // that of the other two.
    t.mock.timers.tick(30 * 60_000);

    const late = ledger.approve(first.id); // nobody has looked at the tickets since
    assert.equal(late.ok || late.reason, 'not_pending:expired');
    const expired = ledger.get(first.id)!;
    // expiredAt is the moment at which the expiry was noticed, one second after expiresAt.
    assert.deepEqual([expired.status, expired.expiredAt], ['expired', '2026-12-01T10:30:01.000Z']);
    assert.equal(ledger.reject(third.id, { by: 'wu', comment: '不' }).ok, true);
    assert.equal(ledger.markExecuted(second.id, { result: { ok: true } })?.status, 'executed');
    const again = [first, second, third].map(({ id }) => ledger.approve(id));
    assert.deepEqual(
      [...again, ledger.approve('ap_0')].map((answer) => answer.ok || answer.reason),
      ['not_pending:expired', 'not_pending:executed', 'not_pending:rejected', 'not_found'],
    );
    // The second and third share a creation time, and of such a pair the one added later comes
    // first.
    assert.deepEqual(
      ledger.list().map(({ id }) => id),
      [third.id, second.id, first.id],
    );
    assert.deepEqual(ledger.list({ status: 'pending' }), []);
    const { byStatus, ttlMin, storage } = ledger.stats();
    assert.deepEqual([byStatus, ttlMin, storage], [{ expired: 1, executed: 1, rejected: 1 }, 60, place]);
  });
}

test('of many processes that approve a ticket, one succeeds, and none loses another one’s change', async (t) => {
  const folder = tempDir(t);
  const ledger = createApprovalLedger(folder);
  const tickets = Array.from({ length: 20 }, () => ledger.create(operation).id);
  // Each child tries to approve the same 20 tickets and marks as executed those it won.
  const script = `const { approvalLedger } = await import('#capability');
    const ledger = approvalLedger();
    const won = ${JSON.stringify(tickets)}.filter((id) => ledger.approve(id).ok);
    for (const id of won) ledger.markExecuted(id);
    console.log(JSON.stringify(won));`;
  const env = { ...process.env, APPROVAL_DIR: folder };
  const runs = await Promise.all(
    [1, 2, 3].map(() => runChild(process.execPath, ['--input-type=module', '-e', script], { env, cwd: codeRoot })),
  );
  // If a child prints nothing, its stderr is parsed instead, so the test fails on the error text.
  const won = runs.flatMap((run) => JSON.parse(run.stdout || run.stderr) as string[]);
  // A ticket approved by two children would appear twice here, and one approved by none would be
  // missing.
  assert.deepEqual(won.sort(), tickets.sort());
  // A write that undid another process's change would leave some ticket pending or approved.
  assert.deepEqual(ledger.stats().byStatus, { executed: 20 });
});

test('a damaged ledger is kept beside the new one', (t) => {
  const folder = tempDir(t);
  fs.writeFileSync(path.join(folder, 'approvals.json'), '{"approvals":[{"id":"ap_1"');
  const ledger = createApprovalLedger(folder);
  assert.deepEqual(ledger.list(), []);
  ledger.create(operation);
  assert.equal(ledger.list().length, 1);
  assert.ok(fs.readdirSync(folder).some((name) => name.startsWith('approvals.json.damaged-')));
});

test('the ledger keeps every ticket, however many there are', (t) => {
  const folder = tempDir(t);
  const ids = Array.from({ length: 2000 }, (_, n) => `ap_${n}`);
  // Borrows a valid expiresAt from a ledger in memory, leaving the folder untouched.
  const { expiresAt } = createApprovalLedger(null).create(operation);
  const approvals = ids.map((id) => ({ ...operation, id, status: 'executed', approvedBy: 'li', expiresAt }));
  fs.writeFileSync(path.join(folder, 'approvals.json'), JSON.stringify({ approvals }));
  const ledger = createApprovalLedger(folder);
  // Adding a ticket stores the whole list again, which is where older ones could be dropped.
  ledger.create(operation);
  assert.deepEqual(ledger.stats().byStatus, { pending: 1, executed: 2000 });
  assert.equal(ledger.get('ap_0')?.approvedBy, 'li');
});

test('the ledger goes to the first folder that can be written', async (t) => {
  const folder = tempDir(t);
  // A plain file in the place of a folder: creating a folder at or below it fails.
  const blocked = path.join(folder, 'file');
  fs.writeFileSync(blocked, '');
  const script = `const { approvalLedger } = await import('#capability'); console.log(approvalLedger().dir());`;
  const places = { DAVUDOV_INSTALL_DIR: blocked, HOME: blocked };
  // The second column is what the child prints; 'null' means the ledger in memory. Each row is
  // laid over the two blocked places.
  const cases: [Record<string, string>, string][] = [
    [{ APPROVAL_DIR: path.join(folder, 'a') }, path.join(folder, 'a')],
    // never the workspace, where the agent writes
    [
      { APPROVAL_DIR: blocked, DAVUDOV_WORKSPACE: os.tmpdir(), DAVUDOV_INSTALL_DIR: folder },
      path.join(folder, 'var', 'approvals'),
    ],
    [{ HOME: folder }, path.join(folder, '.davudov', 'approvals')],
    [{}, 'null'],
  ];
  const check = async ([given, expected]: (typeof cases)[number]) => {
    // Built afresh and not from process.env, so that an APPROVAL_DIR of the test run cannot leak
    // in.
    const env = { PATH: process.env.PATH, ...places, ...given };
    const run = await runChild(process.execPath, ['--input-type=module', '-e', script], { env, cwd: codeRoot });
    assert.equal(run.stdout.trim(), expected);
    assert.equal(run.stderr.includes('改用内存台账'), expected === 'null');
  };
  await Promise.all(cases.map(check));
});

test('what a tool answers for a held write', () => {
  const args = { deviceCode: 'D', code: 'c', value: 0 };
  assert.deepEqual(approvalToolPayload({ data: null, args, capabilityId: 'device.set_property', appId: 'demo-app' }), {
    requiresApproval: true,
    reason: 'approval_required',
    approvalId: '',
    message: '该操作需要审批，未下发。',
    requested: args,
    currentValue: null,
    capability: { id: 'device.set_property', title: '' },
    appId: 'demo-app',
  });
  const capability = { id: 'x', title: '写' };
  const data = { approvalId: 'ap_1', message: '等', requested: { code: 'd' }, capability, appId: 'other' };
  const payload = approvalToolPayload({ data, args, appId: 'demo-app' });
  // Fields in `data` win over `args` and the given appId; the remaining fields are not compared.
  assert.deepEqual(payload, { ...payload, ...data });
});
