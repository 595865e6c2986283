/*
 * Walks two tickets through their decisions on one ledger made for this test: the first is
 * approved and its work run, the second is rejected. The refusals at the end depend on the states
 * that these steps leave behind, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { approveTicket, carryOut, createApprovalLedger, rejectTicket } from '#capability';

test('an approved ticket is run once, also when that fails', async () => {
  const ledger = createApprovalLedger(null);
  const held = () => ledger.create({ appId: 'pump-card', capabilityId: 'connector:bas:start' }).id;
  const first = approveTicket(held(), 'wu', '', ledger);
  assert.deepEqual(await carryOut(first, async () => 'started'), {
    approvalId: first.id,
    status: 'executed',
    result: 'started',
  });
  // `carryOut` reads only the ticket's id and asks no ledger, so the approved ticket serves again
  // to show how a failure of the work is wrapped.
  const failing = carryOut(first, () => Promise.reject(new Error('no answer')));
  await assert.rejects(failing, {
    reason: 'execute_failed',
    message: '已批准但执行失败：no answer',
    detail: { approvalId: first.id },
  });

  const rejected = rejectTicket(held(), 'wu', '不行', ledger);
  assert.deepEqual([rejected.status, rejected.approvedBy, rejected.comment], ['rejected', 'wu', '不行']);
  // An empty comment is refused before the ledger is asked, so the third case gives
  // `comment_required` although that ticket is already approved.
  const refusals: [() => unknown, string][] = [
    [() => approveTicket(first.id, 'wu', '', ledger), 'not_pending'],
    [() => approveTicket('ap_0', 'wu', '', ledger), 'not_found'],
    [() => rejectTicket(first.id, 'wu', '', ledger), 'comment_required'],
    [() => rejectTicket(rejected.id, 'wu', '不', ledger), 'not_pending:rejected'],
  ];
  for (const [decide, reason] of refusals) assert.throws(decide, { name: 'Refusal', reason });
});
