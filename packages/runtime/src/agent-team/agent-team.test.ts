/*
 * Exercises the steps that turn sub-agent traces and session files into a team: cutting texts,
 * finding held writes and child ids, summarizing a session, building the tree. The tests up to the
 * tree build their sessions in memory, where session makes the lines and summaryOf feeds them to
 * summarizeSession. The last test writes real files with set modification times and reads them
 * back through readRecentSessions.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { tempDir } from '#tests/support';
import { agentsFromTrace, approvalFromText, childIdFromResult } from './dispatches.ts';
import { readRecentSessions, sessionDirName, sessionDirNameLegacy, summarizeSession } from './sessions.ts';
import { clipText, oneLine } from './text.ts';
import { relPathInside, structureFromSessions } from './tree.ts';

const text = (value: string) => [{ type: 'text', text: value }];

/** A stored session, as its lines. */
function session(id: string, parentSession: string, createdAt: number, events: object[] = []): object[] {
  // The header comes first, because summaryOf takes the first line as header and the rest as
  // events.
  return [{ type: 'session', id, parentSession, createdAt, cwd: '/work' }, ...events];
}

function summaryOf([header, ...events]: object[]) {
  return summarizeSession({ header: header as Record<string, unknown>, events: events as Record<string, unknown>[] });
}

test('texts are cut by characters', () => {
  // The ellipsis counts towards the limit of 512, hence 511 letters and one sign.
  assert.equal(clipText('x'.repeat(600)), `${'x'.repeat(511)}…`);
  // Each emoji takes two UTF-16 units, so the string's length is 1024, yet it has 512 characters
  // and stays whole.
  assert.equal(clipText('😀'.repeat(512)), '😀'.repeat(512));
  // A limit below 16 is raised to 16, which gives 15 letters and the ellipsis.
  assert.equal(clipText('y'.repeat(20), 5).length, 16);
  assert.equal(clipText(' a\r\nb\rc '), 'a\nb\nc');
  assert.equal(oneLine('a\n\t b'), 'a b');
});

test('a held write is found in a result, in JSON or in words', () => {
  const held = { requiresApproval: true, approvalId: 'ap_1', capability: { id: 'device.set' } };
  // Wraps the held write in that many arrays; with 0 it stands bare. The search goes four levels
  // below the outermost value, so it reaches 3 but not 6.
  const nested = (levels: number) => JSON.stringify(Array.from({ length: levels }).reduce((inner) => [inner], held));
  // Outside JSON, an id counts only beside one of the approval phrases. Text in braces is treated
  // as JSON alone, so the phrase inside the last row isn't considered.
  const cases: [string, string | undefined][] = [
    [nested(3), 'ap_1'],
    [nested(6), undefined],
    [JSON.stringify({ ...held, requiresApproval: false }), undefined],
    ['写操作已进入审批ap_12ab34。', 'ap_12ab34'],
    ['ap_12ab34', undefined],
    ['{ 需要审批 ap_12ab34 }', undefined],
  ];
  for (const [result, approvalId] of cases) assert.equal(approvalFromText(result)?.approvalId, approvalId, result);
  assert.equal(approvalFromText(nested(0))?.title, 'device.set');
});

test('a sub-agent is known by the id in the result of its call', () => {
  // The id needs at least four characters, and "abc" has three.
  assert.equal(childIdFromResult('started subagent abc'), '');
  assert.equal(childIdFromResult({ text: 'started subagent s1-x_9 now' }), 's1-x_9');
  // The read step is dropped, and name and task stand in for the absent description and prompt.
  const trace = [
    { name: 'read', input: {} },
    { name: 'subagent_fork', callId: 'c', t: 5, input: { name: 'N', task: 'T' }, result: 'started subagent abcd' },
  ];
  assert.deepEqual(agentsFromTrace(trace), [
    { callId: 'c', tool: 'subagent_fork', role: 'fork', name: 'N', prompt: 'T', agentId: 'abcd', t: 5 },
  ]);
  assert.deepEqual(agentsFromTrace('none'), []);
});

test('a session file tells what its sub-agent did and how it ended', () => {
  const call = (name: string, given: object) => ({ type: 'tool/call', time: 20, data: { name, arguments: given } });
  // An error with neither message nor code gets the stock failure text.
  const failed = { type: 'turn/end', time: 30, data: { reason: { kind: 'error', error: {} } } };
  const summary = summaryOf(
    session('s-1', 'root', 10, [
      { type: 'subagent/descriptor', time: 5, data: { label: '查水泵', provider: 'fork' } },
      call('write', { file_path: 'a.txt' }),
      call('present', { files: ['b.png', { path: 'c.png' }, {}] }),
      { type: 'tool/result', data: { message: { content: text('需要审批 ap_1234') } } },
      { type: 'assistant/message', data: { message: { content: text('done') } } },
      failed,
      { type: 'turn/end', time: 40, data: { reason: { kind: 'completed' } } },
    ]),
  );
  // The completed turn that follows doesn't undo the earlier failure.
  assert.deepEqual([summary.status, summary.error], ['failed', '子智能体执行失败']);
  assert.deepEqual(summary.files, ['a.txt', 'b.png', 'c.png']);
  // The descriptor's time 5 lies before the header's 10, and the start is the earliest time found
  // anywhere in the session.
  assert.deepEqual([summary.startedAt, summary.lastTime, summary.approvals.length], [5, 40, 1]);
  assert.equal(summaryOf(session('s', 'root', 1)).status, 'running');
});

test('a team is a bounded tree, and shows no path outside the workspace', () => {
  // Eight sessions, each the parent of the next, with c0 directly below the root; the tree keeps
  // the first six levels.
  const chain = Array.from({ length: 8 }, (_, i) => summaryOf(session(`c${i}`, i ? `c${i - 1}` : 'root', 10)));
  const tree = (sessions: typeof chain) =>
    structureFromSessions({ sessions, rootSessionId: 'root', workspace: '/work' });
  assert.equal(tree(chain).length, 6);
  const [older, newer] = [summaryOf(session('old', 'root', 5)), summaryOf(session('new', 'root', 20))];
  // Siblings sort by creation time (5, 10, 20), but c1 follows its parent c0 before new gets its
  // turn. The digit at the end of each string is the depth.
  assert.deepEqual(
    tree([newer, ...chain.slice(0, 2), older]).map(({ agentId, depth }) => `${agentId}${depth}`),
    ['old1', 'c01', 'c12', 'new1'],
  );
  assert.equal(tree(Array.from({ length: 60 }, (_, i) => summaryOf(session(`m${i}`, 'root', i)))).length, 50);

  // Three of these 29 paths lie outside /work; the other 26 are cut to 20.
  const files = ['/etc/passwd', '../x', '/ws/sub/a', 'sub/a', ...Array.from({ length: 25 }, (_, i) => `f${i}`)];
  assert.deepEqual(tree([{ ...older, files }])[0]!.files.slice(0, 2), ['sub/a', 'f0']);
  assert.equal(tree([{ ...older, files }])[0]!.files.length, 20);
  // The workspace itself has an empty relative path, and /workshop merely shares its first
  // letters.
  for (const outside of ['/work', '', '/workshop/a']) assert.equal(relPathInside('/work', outside), '', outside);
});

test('of many sessions those written last are read, damaged ones left out', (t) => {
  const sessionsRoot = tempDir(t);
  const cwd = 'D:\\work\\site';
  assert.deepEqual([sessionDirName(cwd), sessionDirNameLegacy(cwd)], ['--D-work-site--', '--D--work-site--']);
  const add = (id: string, name: string, content: string, changedAt: number) => {
    const file = path.join(sessionsRoot, sessionDirNameLegacy(cwd), id, name);
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(file, content);
    // utimes takes seconds while the reader compares milliseconds, so 1004 here is 1_004_000
    // there.
    fs.utimesSync(file, changedAt, changedAt);
  };
  const lines = (id: string) => JSON.stringify({ type: 'session', id });
  for (let i = 0; i < 5; i++) add(`s${i}`, 'session.v4.jsonl', lines(`s${i}`), 1000 + i);
  // An older file beside the newer one in s4: only the newest of a session is read, so this id
  // must not appear.
  add('s4', 'session.v3.jsonl', lines('older release'), 900);
  // Newest of all, but its name isn't that of a session file, so it must not move s3 ahead of s4.
  add('s3', 'notes.txt', '', 2000);
  const ids = (options: object) => readRecentSessions({ sessionsRoot, cwd, ...options }).map(({ id }) => id);
  assert.deepEqual(ids({ max: 2 }), ['s4', 's3']);
  // The bound is 1_004_500 - 1000 = 1_003_500, which s4 at 1_004_000 passes and s3 at 1_003_000
  // doesn't.
  assert.deepEqual(ids({ sinceMs: 1_004_500, windowMs: 1000 }), ['s4']);
  assert.deepEqual(ids({ cwd: '/elsewhere' }), []);
  if (process.platform === 'win32') return; // few users may make links there
  const work = tempDir(t);
  fs.symlinkSync(work, path.join(sessionsRoot, 'link'));
  // The copy is stored under the name of the link's target, so asking by the link finds it only
  // once the path is resolved.
  fs.cpSync(path.join(sessionsRoot, sessionDirNameLegacy(cwd)), path.join(sessionsRoot, sessionDirName(work)), {
    recursive: true,
  });
  assert.equal(ids({ cwd: path.join(sessionsRoot, 'link') }).length, 5);
});
