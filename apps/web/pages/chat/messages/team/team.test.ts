/*
 * Feeds loose, partial records to the team model and its texts, and compares what comes out with
 * literal values. The cases run from cleaning one record, through merging and reading a stored
 * trace, to ordering a team and putting it into words. Each test builds its own records, so none
 * depends on another or on their order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  clip,
  membersFromEvents,
  membersFromTrace,
  mergeMember,
  mergeMembers,
  normalizeMember,
  orderMembers,
  safeRelPath,
  type TeamMember,
} from './team-model.ts';
import { attributedApprovals, elapsedText, foldedText, progressText, timeText } from './team-texts.ts';

const only = (members: TeamMember[]) => members[0]!;

test('whatever is told of a member becomes a record that can be shown', () => {
  // Something that is no object counts as an empty record, so both give the same defaults.
  assert.deepEqual(normalizeMember('nonsense'), normalizeMember({}));
  const member = normalizeMember({
    agentId: 'a'.repeat(90),
    name: 'line one\r\n line two',
    status: 'pending',
    elapsedMs: '1500',
    t: -3,
    prompt: '𠮷'.repeat(600),
    files: ['a\\b.md', 'a/b.md', '/etc/x', '\\\\host\\x', 'C:\\x', '../x', 'x'.repeat(261), 7],
    approvals: [{ title: 'no number' }, { approvalId: 'ap-1' }],
  });
  assert.equal(member.agentId.length, 80);
  // The character takes two UTF-16 units, so a cut between them would show here as a broken half.
  // 511 whole characters and the ellipsis make 512.
  assert.equal(member.prompt, `${'𠮷'.repeat(511)}…`);
  // Both spellings of a/b.md become one entry and the number turns into text. Absolute, drive and
  // host paths, a step to the parent and a path of 261 characters are dropped.
  assert.deepEqual(member.files, ['a/b.md', '7']);
  assert.deepEqual(member.approvals, [{ approvalId: 'ap-1', title: '写操作', status: '' }]);
  const { name, status, role, elapsedMs, t } = member;
  assert.deepEqual([name, status, role, elapsedMs, t], ['line one line two', 'running', 'subagent', 1500, 0]);
  // A clean record passes unchanged, so cleaning it twice clips nothing further.
  assert.deepEqual(normalizeMember(member), member);
  // A limit of 3 still leaves eight characters, the ellipsis among them.
  assert.equal(clip('0123456789', 3), '0123456…');
  // Two dots are refused as a whole path segment, not at the start of a name.
  assert.equal(safeRelPath(' a/..b '), 'a/..b');
});

test('late and partial records lose nothing that is known of a member', () => {
  const done = { agentId: 'a1', callId: 'c1', status: 'done', name: '水泵', t: 5, elapsedMs: 900, files: ['a.md'] };
  // The later record says running at 9, yet done and 5 stay; only the prompt, unknown until now,
  // is added.
  const again = only(mergeMember([done], { agentId: 'a1', status: 'running', prompt: '看看', t: 9 }));
  assert.deepEqual(
    [again.status, again.name, again.prompt, again.t, again.elapsedMs, again.files],
    ['done', '水泵', '看看', 5, 900, ['a.md']],
  );
  assert.equal(only(mergeMember([done], { agentId: 'a1', status: 'failed' })).status, 'failed');
  // With neither agentId nor callId a record belongs to nobody and adds no member.
  assert.equal(mergeMember([done], { name: 'nobody' }).length, 1);
  assert.equal(mergeMember([{ callId: 'c1' }], { callId: 'c1', agentId: 'a1' }).length, 2);

  const full = mergeMembers(
    [],
    Array.from({ length: 60 }, (_, n) => ({ agentId: `a${n}` })),
  );
  assert.equal(full.length, 50);
  // That a49 stands last shows that the first fifty were kept, and that a full list still takes
  // news of a member it has.
  assert.equal(mergeMember(full, { agentId: 'a49', status: 'done' }).at(-1)?.status, 'done');
});

test('a stored turn tells whom it dispatched', () => {
  const members = membersFromTrace([
    { name: 'read', callId: 'c0' },
    {
      name: 'subagent',
      callId: 'c1',
      input: { description: '水泵', prompt: '看' },
      result: 'started subagent s-123_4.',
    },
    { name: 'subagent_fork', callId: 'c2', input: { name: '风机', task: '看' }, status: 'error', result: 'no room' },
  ]);
  // The id is read out of the result's sentence without its full stop. The call to read is no
  // dispatch and gives no member; the failed fork has no id but is still listed.
  assert.deepEqual(
    members.map(({ agentId, callId, name, role, prompt, status }) => [agentId, callId, name, role, prompt, status]),
    [
      ['s-123_4', 'c1', '水泵', 'subagent', '看', 'done'],
      ['', 'c2', '风机', 'fork', '看', 'failed'],
    ],
  );
});

test('parents stand before those that they dispatched, also where the records go round in a circle', () => {
  // Here t falls as depth grows, so sorting by time alone would put children first. From a6 on
  // depth no longer separates them, and they stand by t: a8 has 1, a7 has 2, a6 has 3.
  const chain = Array.from({ length: 9 }, (_, n) => ({ agentId: `a${n}`, parentId: `a${n - 1}`, t: 9 - n }));
  const ids = orderMembers(chain.toReversed()).map(({ agentId }) => agentId);
  assert.equal(ids.join(), 'a0,a1,a2,a3,a4,a5,a8,a7,a6');
  const circle = [
    { agentId: 'x', parentId: 'y' },
    { agentId: 'y', parentId: 'x' },
    { agentId: 'z', parentId: 'session' },
  ];
  // The parent of z is not in the list, so z counts as a root and comes before the circle, though
  // it was given last.
  assert.equal(only(orderMembers(circle)).agentId, 'z');
});

test('a team in words', () => {
  const team = [
    { agentId: 'a', status: 'done', files: ['a.md', 'b.md'] },
    { agentId: 'b', status: 'failed', files: ['a.md'], approvals: [{ approvalId: 'ap-1' }] },
    { agentId: 'c', status: 'running' },
  ];
  assert.equal(progressText(team), '1 运行 / 1 完成 / 1 失败');
  // Two members name a.md, which counts once: three mentions make two files.
  assert.equal(foldedText(team), '本轮 3 个子智能体，产出 2 个文件，1 个失败');
  assert.equal(progressText([]), '');
  assert.equal(foldedText(null), '本轮 0 个子智能体');
  assert.deepEqual([attributedApprovals(null), orderMembers(null), membersFromEvents([null])], [[], [], []]);
  assert.deepEqual(
    (['running', 'done'] as const).map((status) => timeText({ status, elapsedMs: 300 })),
    ['', '<1s'],
  );
  // 119,600 ms is rounded to 120 seconds before it is split into minutes, which avoids 1m60s.
  assert.deepEqual([0, 999, 1000, 12_340, 60_000, 119_600].map(elapsedText), [
    '',
    '<1s',
    '1.0s',
    '12.3s',
    '1m00s',
    '2m00s',
  ]);
  assert.deepEqual(
    attributedApprovals(team).map(({ approvalId, agentName }) => [approvalId, agentName]),
    [['ap-1', '子智能体']],
  );
});
