/*
 * Exercises the change snapshots in layers: pure diffs of strings, then two watchers over a
 * temporary workspace, then saved turn records, and last the replies of a gateway that reads such
 * records. The watchers depend on each other's results: what the workspace watcher's start returns
 * feeds the text watcher's start, and the same holds for stop, so files may only be changed
 * between the two pairs. The record tests share one sample change and point the snapshot folder at
 * a temporary directory through an environment variable.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startGateway } from '#tests/gateway';
import { setEnv, tempDir } from '#tests/support';
import {
  buildTurnRecord,
  type ChangeEntry,
  countChanges,
  createChangeWatcher,
  readTurnRecord,
  saveTurnRecord,
  unifiedDiff,
} from '../chat-change-snapshots.ts';
import { createWorkspaceWatcher } from '../chat-workspace-diff.ts';
import { openChatStore } from '../store/index.ts';

/** Enough for any machine: within its usual time, a busy one would leave files out. */
const budgetMs = 600_000;
/**
 * Both ends are included: from 1 to 3 gives "1\n2\n3\n".
 */
const lines = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => `${from + i}\n`).join('');

test('a diff shows the changed lines with their context', () => {
  const cases: [name: string, before: string, after: string, hunks: string][] = [
    ['equal', 'a\n', 'a\n', ''],
    ['only the last line feed', 'a', 'a\n', ''],
    ['new', '', 'a\nb\n', '@@ -0,0 +1,2 @@\n+a\n+b\n'],
    ['emptied', 'a\nb\n', '', '@@ -1,2 +0,0 @@\n-a\n-b\n'],
    ['inserted', lines(1, 10), `${lines(1, 5)}x\n${lines(6, 10)}`, '@@ -3,6 +3,7 @@\n 3\n 4\n 5\n+x\n 6\n 7\n 8\n'],
    ['other line ends', 'a\r\n', 'a\n', '@@ -1,1 +1,1 @@\n-a\r\n+a\n'],
    ['moved', 'a\nb\nc\n', 'b\nc\na\n', '@@ -1,3 +1,3 @@\n-a\n b\n c\n+a\n'],
    ['replaced', 'a\nb\n', 'x\ny\n', '@@ -1,2 +1,2 @@\n-a\n-b\n+x\n+y\n'],
  ];
  for (const [name, before, after, hunks] of cases) {
    const { unified, add, del } = unifiedDiff(before, after);
    assert.equal(unified, `--- 改前\n+++ 改后\n${hunks}`, name);
    // The counts come from the table's first cell here and from the script's rows in unifiedDiff,
    // so the two ways must agree.
    assert.deepEqual(countChanges(before, after), { add, del }, name);
  }
});

test('near changes share a hunk', () => {
  const withTwo = (between: number) => `x\n${lines(1, between)}x\n`;
  const headers = (between: number) => unifiedDiff(lines(1, between), withTwo(between)).unified.match(/^@@.*$/gm);
  // The first hunk ends at row 4 and the second x is row 10. The gap of 6 is just twice the
  // context, so the hunks merge; with ten lines between, the gap is 7 and they stay apart.
  assert.deepEqual(headers(9), ['@@ -1,9 +1,11 @@']);
  assert.deepEqual(headers(10), ['@@ -1,3 +1,4 @@', '@@ -8,3 +9,4 @@']);
});

test('a diff of large texts stays small and keeps its counts', () => {
  const block = unifiedDiff(lines(1, 2001), `${lines(3001, 4000)}5\n${lines(4001, 4999)}`);
  assert.deepEqual([block.add, block.del], [2000, 2001]);
  // Header and both rows come to 15 + 2 × 262,146 = 524,307 characters, above the 524,288 allowed.
  // The added row is left out whole, while the counts still include it.
  const long = unifiedDiff('a'.repeat(262_144), 'b'.repeat(262_144));
  assert.deepEqual([long.add, long.del, long.truncated], [1, 1, true]);
  assert.match(long.unified, /\n-a+\n…（diff 太长，已截断；完整内容请看文件本身）\n$/);
});

test('the texts of changed files are kept as far as they can be compared', async (t) => {
  const workspace = tempDir(t);
  const write = (name: string, text: string | Buffer) => fs.writeFileSync(path.join(workspace, name), text);
  // 307,200 bytes, above the 262,144 up to which a text is kept.
  const large = 'x'.repeat(300 << 10);
  write('touched.md', 'same');
  write('shrinks.md', large);
  write('grows.md', 'small');
  write('valves.csv', Buffer.from('V1,\xbf\xaa\n', 'latin1')); // 开 and then 关, as Chinese spreadsheets save them
  const files = createWorkspaceWatcher({ workspace, budgetMs });
  const texts = createChangeWatcher({ workspace, budgetMs });
  await texts.start(await files.start());
  // Only the time changes; the equal digest must keep this file out of the result.
  fs.utimesSync(path.join(workspace, 'touched.md'), 1, 1);
  write('shrinks.md', 'a\nb\n');
  write('grows.md', large);
  write('valves.csv', Buffer.from('V1,\xb9\xd8\n', 'latin1'));
  write('new.md', '');
  write('new.log', 'no type that is compared');
  const found = (await texts.stop(await files.stop())).files;
  const told = ({ status, add, del, sizeBefore, before }: ChangeEntry) => [status, add, del, sizeBefore, before];
  const named = (name: string) => found.filter(({ relPath }) => relPath === name).map(told);
  assert.deepEqual(named('touched.md'), []);
  assert.deepEqual(named('new.log'), []);
  // At the start only the size was kept, so the status is "modified", yet the missing text
  // compares as empty and both lines count as new.
  assert.deepEqual(named('shrinks.md'), [['modified', 2, 0, large.length, null]]);
  assert.deepEqual(named('grows.md'), [['too_large', 0, 0, 5, null]]);
  // The size counts the bytes on disk; the decoded text would take 7 in UTF-8.
  assert.equal(found.find(({ relPath }) => relPath === 'valves.csv')?.sizeAfter, 6);
  assert.deepEqual(named('valves.csv'), [['modified', 1, 1, 6, 'V1,开\n']]);
  // An empty new file has no lines to count but is still reported.
  assert.deepEqual(named('new.md'), [['added', 0, 0, null, null]]);
});

test('of the files beyond the most that are kept all lines are new', async (t) => {
  const workspace = tempDir(t);
  const names = Array.from({ length: 202 }, (_, i) => `${i}.txt`);
  const writeAll = (text: string) => {
    for (const name of names) fs.writeFileSync(path.join(workspace, name), text);
  };
  writeAll('old\n');
  const files = createWorkspaceWatcher({ workspace, budgetMs });
  const texts = createChangeWatcher({ workspace, budgetMs });
  const before = await files.start();
  assert.partialDeepStrictEqual(await texts.start(before), { count: 200, truncated: true });
  writeAll('new text\n');
  const found = (await texts.stop(await files.stop())).files;
  const added = found.filter(({ status }) => status === 'added');
  // The two files past the limit of 200 have no entry from the start, so they pass for added ones:
  // no size before and no deleted line, although they held "old".
  assert.deepEqual(
    added.map(({ relPath, add, del, sizeBefore }) => [relPath, add, del, sizeBefore]),
    [...before.entries.keys()].slice(200).map((relPath) => [relPath, 1, 0, null]),
  );
  assert.equal(found.filter(({ status, del }) => status === 'modified' && del === 1).length, 200);
});

const CHANGE: ChangeEntry = {
  relPath: 'a.md',
  kind: 'markdown',
  status: 'modified',
  add: 1,
  del: 1,
  sizeBefore: 2,
  sizeAfter: 2,
  before: 'a\n',
  after: 'b\n',
};

test('a session keeps the records of its last three turns', (t) => {
  const folder = tempDir(t);
  setEnv(t, { DAVUDOV_CHANGE_SNAPSHOT_DIR: folder });
  // An id with path separators must still end up in a folder directly below the snapshot folder.
  const sessionId = '../a/b';
  fs.mkdirSync(path.join(folder, '__a_b'));
  fs.writeFileSync(path.join(folder, '__a_b/notes.json'), '{}');
  // Going from 9 to 10 shows that age is judged by number: sorted as text, "9.json" would come
  // last and outlive "10.json".
  for (const turnId of [9, 10, 11, 12]) {
    const record = buildTurnRecord({ sessionId, turnId, files: [CHANGE] });
    const { ok, file, pruned } = saveTurnRecord({ sessionId, turnId, record });
    assert.deepEqual([ok, pruned.removed], [true, turnId === 12 ? 1 : 0]);
    assert.equal(fs.statSync(file).mode & 0o777, 0o600, 'it may repeat a private text');
  }
  assert.deepEqual(fs.readdirSync(path.join(folder, '__a_b')).sort(), ['10.json', '11.json', '12.json', 'notes.json']);
  assert.deepEqual(readTurnRecord({ sessionId, turnId: 12 })!.files, [{ changeId: 'c_12_1', ...CHANGE }]);
  // A record cut off in the middle reads as null instead of throwing.
  fs.writeFileSync(path.join(folder, '__a_b/12.json'), '{"files":');
  assert.equal(readTurnRecord({ sessionId, turnId: 12 }), null);
});

test('changes are read by ids alone, and only while their file may be looked at', async (t) => {
  const folder = tempDir(t);
  setEnv(t, { DAVUDOV_CHANGE_SNAPSHOT_DIR: folder });
  const gateway = await startGateway(t, { DAVUDOV_CHANGE_SNAPSHOT_DIR: folder });
  // Opens the gateway's own database, so that the ids appended here are the ones it looks up.
  const store = await openChatStore({ file: path.join(gateway.userData, 'chat/davudov-chat.db') });
  const sessionId = 'session-1';
  const question = (await store.appendMessage({ sessionId, role: 'user' })).id;
  const turnId = (await store.appendMessage({ sessionId, role: 'assistant' })).id;
  const idle = (await store.appendMessage({ sessionId, role: 'assistant' })).id;
  const place = (name: string) => path.join(gateway.workspace, name);
  fs.mkdirSync(gateway.workspace, { recursive: true });
  for (const name of ['a.md', 'grown.md']) fs.writeFileSync(place(name), 'b\n');
  // Extends the file to 307,200 bytes, past the size limit, after its change was supposedly
  // recorded.
  fs.truncateSync(place('grown.md'), 300 << 10);
  fs.symlinkSync(place('a.md'), place('link.md'));
  // The order matters: a change id ends in the position counted from 1, so "gone.md" is number 2.
  const paths = ['a.md', 'gone.md', 'grown.md', 'link.md', '../a.md', 'C:/a.md'];
  const files = paths.map((relPath) => ({ ...CHANGE, relPath }));
  saveTurnRecord({ sessionId, turnId, record: buildTurnRecord({ sessionId, turnId, files }) });

  const diffs = await Promise.all(paths.map((_, i) => gateway.get(`/changes/c_${turnId}_${i + 1}/diff`)));
  // A deleted file still shows its recorded change, marked as gone, whereas one that has grown too
  // large loses its recorded status and texts.
  assert.deepEqual(
    diffs.map(({ status, body }) => [status, body.code ?? body.status, body.gone]),
    [
      [200, 'modified', false],
      [200, 'modified', true],
      [200, 'too_large', undefined],
      [403, 'symlink_rejected', undefined],
      [400, 'bad_change_record', undefined],
      [400, 'bad_change_record', undefined],
    ],
  );
  assert.equal(diffs[2]!.body.after, null);
  const empty = (await gateway.get(`/sessions/${sessionId}/turns/${idle}/changes`)).body;
  assert.deepEqual([empty.files, empty.note], [[], '这一轮没有可对比的改动（快照只保留最近 3 轮）']);
  // The user's message is no turn, "1x" is not read as 1, and "_01" does not stand for "_1".
  for (const [target, status, code] of [
    [`/sessions/session-2/turns/${turnId}/changes`, 404, 'turn_not_found'],
    [`/sessions/${sessionId}/turns/${question}/changes`, 404, 'turn_not_found'],
    [`/sessions/${sessionId}/turns/1x/changes`, 400, 'bad_turn_id'],
    [`/changes/c_${turnId}_7/diff`, 404, 'change_not_found'],
    [`/changes/c_${turnId}_01/diff`, 404, 'change_not_found'],
    [`/changes/c_${idle}_1/diff`, 404, 'change_not_found'],
    ['/changes/c_0_1/diff', 400, 'bad_change_id'],
  ] as const) {
    const reply = await gateway.get(target);
    assert.deepEqual([reply.status, reply.body.code], [status, code], target);
  }
});
