/*
 * Tests the path check, the collector of a turn's files and the plan that binds saved files to
 * older answers, each called directly without a gateway. The first two work on real files in a
 * temporary folder, since links, sizes and missing files matter to them. The plan gets plain
 * objects with times in minutes and touches no file.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { ArtifactRecord } from '#contracts/chat';
import type { MessageRow } from '#contracts/sessions';
import type { TurnEvent } from '#contracts/turns';
import { setEnv, tempDir } from '#tests/support';
import { createArtifactCollector } from './collector.ts';
import { planDetailBackfill } from './detail-backfill.ts';
import { type CheckedFile, checkArtifactFile } from './file-check.ts';

test('a path is judged by where it really leads', (t) => {
  const folder = tempDir(t);
  const place = (name: string) => path.join(folder, name);
  // `ws-evil` begins with the name of the workspace, so comparing the paths as mere strings would
  // let it in.
  for (const name of ['ws/docs/..x.md', 'ws/..notes.md', 'ws/.md', 'ws/REPORT.PDF', 'ws-evil/x.md']) {
    fs.mkdirSync(path.dirname(place(name)), { recursive: true });
    fs.writeFileSync(place(name), 'x');
  }
  // One link leads to a folder inside the workspace, the other to the workspace itself.
  fs.symlinkSync(place('ws/docs'), place('ws/linked'));
  fs.symlinkSync(place('ws'), place('elsewhere'));
  const ask = (candidate: string, workspace = place('ws')) => {
    const check = checkArtifactFile({ workspace, candidate });
    return check.ok ? `${check.file.relPath} ${check.file.kind}` : check.code;
  };
  // Blanks around a path are dropped, and a path through a link is given as the real one. A
  // leading `..` in a name is accepted below `docs` but refused at the top.
  for (const [candidate, answer] of [
    [' REPORT.PDF ', 'REPORT.PDF pdf'],
    [place('ws/REPORT.PDF'), 'REPORT.PDF pdf'],
    ['docs/..x.md', 'docs/..x.md markdown'],
    ['linked/..x.md', 'docs/..x.md markdown'],
    ['..notes.md', 'outside_workspace'],
    ['../ws-evil/x.md', 'outside_workspace'],
    ['.md', 'unsupported_type'],
    ['.', 'not_a_file'],
    ['a\0.md', 'bad_path'],
  ] as const) {
    assert.equal(ask(candidate), answer, candidate);
  }
  for (const candidate of ['REPORT.PDF', place('elsewhere/REPORT.PDF'), place('ws/REPORT.PDF')]) {
    assert.equal(ask(candidate, place('elsewhere')), 'REPORT.PDF pdf', 'a workspace may itself be a link');
  }
});

test('a file is listed once, with its latest contents, under the source that says most', async (t) => {
  const workspace = tempDir(t);
  setEnv(t, { DAVUDOV_WORKSPACE: workspace });
  const write = (name: string, text: string) => fs.writeFileSync(path.join(workspace, name), text);
  const collector = createArtifactCollector({ messageId: 7 });
  // Fills in the call id that the events below omit, and keeps only the fields compared here.
  const observe = async (event: object) => {
    const records = await collector.observe({ callId: '', ...event } as TurnEvent);
    return records.map(({ id, size, source }) => [id, size, source]);
  };
  const edit = { kind: 'tool', name: 'edit', input: { file_path: 'a.md' } };
  write('a.md', '1');
  write('b.md', '1');
  // The missing file takes up no number: `b.md` becomes a_7_2 later.
  assert.deepEqual(await observe({ kind: 'agent', files: ['a.md', 'missing.md'] }), [['a_7_1', 1, 'subagent']]);
  // The contents are the same, but `write` replaces `subagent`, so the record is reported again. A
  // repeat that changes nothing reports nothing.
  assert.deepEqual(await observe(edit), [['a_7_1', 1, 'write']]);
  assert.deepEqual(await observe(edit), []);
  // Only the first and last entries name a file; the last shows that a bare string is enough.
  const files = [{ path: 'b.md', description: 'x'.repeat(300) }, { description: 'no path' }, 3, 'a.md'];
  const present = { kind: 'tool', name: 'present', input: { files } };
  assert.equal((await observe(present)).length, 2);
  assert.deepEqual(await observe(present), []);
  write('a.md', '22');
  // New contents are reported with the new size, while the stronger source `present` outlasts the
  // later edit.
  assert.deepEqual(await observe(edit), [['a_7_1', 2, 'present']]);
  assert.deepEqual(
    collector.list().map(({ id, relPath, size, description }) => [id, relPath, size, description?.length]),
    [
      ['a_7_2', 'b.md', 1, 200],
      ['a_7_1', 'a.md', 2, undefined],
    ],
  );
  // Nine refused files leave five warnings. The entries without a path above left none, or they
  // would be in the list too.
  await observe({ ...present, input: { files: Array(9).fill('/etc/secret.md') } });
  assert.deepEqual(
    collector.warnings(),
    Array(5).fill('present 声明里有一个文件未登记（outside_workspace），工作区外/类型不支持/超限都可能'),
  );
});

test('a saved answer is bound to the turn in which it was saved, when it can be no other', () => {
  const MINUTE = 60_000;
  // The id equals the minute, so a result such as [100, 1] reads as one file for the answer of
  // minute 100.
  const message = (minute: number, changes: Partial<MessageRow> = {}) =>
    ({ id: minute, role: 'assistant', at: minute * MINUTE, status: 'ok', artifacts: [], ...changes }) as MessageRow;
  const holding = (...paths: string[]) => ({ artifacts: paths.map((relPath) => ({ relPath }) as ArtifactRecord) });
  const plan = (messages: MessageRow[], ...minutes: number[]) => {
    const files = minutes.map((minute) => ({ at: minute * MINUTE, file: { relPath: `${minute}.md` } as CheckedFile }));
    return [...planDetailBackfill(messages, files)].map(([id, found]) => [id, found.length]);
  };
  // A file saved 15 minutes after its answer is still bound to it, one saved after 16 is not.
  assert.deepEqual(plan([message(100)], 115), [[100, 1]]);
  assert.deepEqual(plan([message(100)], 116), []);
  // Nearness doesn't decide: minute 109 is one before the second answer and nine after the first,
  // yet the file goes to the first.
  assert.deepEqual(plan([message(100), message(110)], 109), [[100, 1]], 'the next turn is nearer');
  assert.deepEqual(plan([message(100)], 101, 102), [[100, 2]]);
  // The file isn't passed on to the earlier answer of minute 100 either.
  assert.deepEqual(
    plan([message(100), message(102, holding('other.md'))], 103),
    [],
    'its message has its files already',
  );
  assert.deepEqual(plan([message(90, holding('101.md')), message(100)], 101), [], 'it is bound already');
  assert.deepEqual(plan([message(100, { status: 'running' })], 101), [], 'the turn will store its files itself');
});
