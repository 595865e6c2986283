/*
 * Pins down which tool results count as a held write and what the card made from one says. A
 * single sample record, as an object and as JSON text, runs through the first three tests, which
 * go from one result, through plain sentences, to a list of steps. The last test stands apart and
 * checks how settings become the workbench link.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { approvalAdminBase, approvalsFromSteps, approvalUrl, parseApproval } from './chat-approval.ts';

const held = {
  requiresApproval: true,
  approvalId: 'ap_12ab34cd',
  message: '已进入审批',
  requested: { deviceCode: 'P-01', code: 'PumpRun', value: 1 },
  capability: { id: 'device.set_property', title: '写属性' },
};
const json = JSON.stringify(held);

test('a held write is found in a tool result however it is wrapped', () => {
  // Each wrapping must give the same four fields; the target joins deviceCode, code and value.
  const wrapped = [json, held, [held], [{ type: 'text', text: json }], { content: [{ text: json }] }, { text: json }];
  for (const result of wrapped) {
    const { approvalId, title, target, message } = parseApproval(result) ?? {};
    assert.deepEqual(
      [approvalId, title, target, message],
      ['ap_12ab34cd', '写属性', 'P-01 · PumpRun · 1', '已进入审批'],
    );
  }
  // A blank ticket, the string 'true' instead of the boolean and JSON that breaks off before a
  // ticket all give null.
  const others = [
    null,
    '',
    7,
    { ...held, approvalId: ' ' },
    { ...held, requiresApproval: 'true' },
    '{"requiresApproval":',
  ];
  for (const result of others) assert.equal(parseApproval(result), null, JSON.stringify(result));
  // Without the usual fields the target falls back to key=value pairs, three at most: the nested
  // `more` is passed over and z comes too late.
  const requested = { mode: 'auto', step: 3, more: { a: 1 }, x: 'y', z: 'last' };
  assert.equal(parseApproval({ ...held, requested })?.target, 'mode=auto · step=3 · x=y');
});

test('a sentence tells of a held write only when it names the ticket', () => {
  // null means no card, while '' means a card whose target could not be read, as when the device
  // and the property stand too far apart.
  const cases: [text: string, target: string | null][] = [
    ['设备 P-01 的属性 PumpRun，目标值 1。需要审批，单号 ap_12ab34cd', 'P-01 · PumpRun · 1'],
    [`设备 P-01 ${'很远'.repeat(30)}属性 PumpRun 已进入审批 ap_12ab34cd`, ''],
    [json.slice(0, 70), ''], // cut off on its way
    ['这个操作需要审批', null],
    ['需要审批 xap_12ab34cd', null],
    ['需要审批 ap_12ab_34cd', null],
    ['ap_12ab34cd 已执行', null],
  ];
  for (const [text, target] of cases) assert.equal(parseApproval(text)?.target ?? null, target, text);
  const long = `需要审批 ap_12ab34cd ${'长'.repeat(200)}`;
  assert.equal(parseApproval(long)?.message, `${long.slice(0, 160)}…`);
});

test('a ticket has one card, of the step that named it first', () => {
  // Both steps hold the same ticket, so the second adds nothing; the null step and the ordinary
  // result are passed over.
  const steps = [{ name: 'a', seq: 1, result: json }, { name: 'b', seq: 4, result: [held] }, null, { result: '好' }];
  assert.deepEqual(
    approvalsFromSteps(steps).map(({ approvalId, name, seq }) => [approvalId, name, seq]),
    [['ap_12ab34cd', 'a', 1]],
  );
});

test('the workbench is linked to under a web address only', () => {
  assert.equal(
    approvalAdminBase({ center: { base: ' http://market.example/app/?x=1#y ' } }),
    'http://market.example/app',
  );
  assert.equal(
    approvalUrl({ data: { center: { base: 'https://market.example/' } } }),
    'https://market.example/data/admin/',
  );
  // Whatever is not a full http or https address falls back to the path on the page's own host.
  for (const base of ['', '/market', 'ftp://market.example', 'javascript:alert(1)', 'http://']) {
    assert.equal(approvalUrl({ center: { base } }), '/data/admin/', base);
  }
});
