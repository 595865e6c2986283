/*
 * Runs the file check, the per-turn collector and the planning of backfills against small
 * fixtures. The first two tests work on real files in a temporary folder, because the check asks
 * the disk about links and file types. The collector test is one continuous story: its steps share
 * one collector, so ids, counts and limits asserted late depend on the calls before them. The
 * backfill test touches no disk and feeds made-up messages and files to the planner.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { ArtifactRecord } from '#contracts/chat';
import type { MessageRow } from '#contracts/sessions';
import type { TurnEvent } from '#contracts/turns';
import { setEnv, tempDir } from '#tests/support';
import { planDetailBackfill } from '../chat-artifacts-backfill.ts';
import { createArtifactCollector } from './collector.ts';
import { checkArtifactFile, type InspectedFile } from './file-check.ts';

test('a path is judged by where it really leads', (t) => {
  const folder = tempDir(t);
  const place = (name: string) => path.join(folder, name);
  // The leading dots matter: "..x.md" passes below docs, but "..notes.md" at the top gives a
  // relative path that starts with "..", so it counts as outside. "ws-evil" shares the prefix "ws"
  // and would fool a plain string comparison.
  for (const name of ['ws/docs/..x.md', 'ws/..notes.md', 'ws/.md', 'ws/REPORT.PDF', 'ws-evil/x.md']) {
    fs.mkdirSync(path.dirname(place(name)), { recursive: true });
    fs.writeFileSync(place(name), 'x');
  }
  fs.symlinkSync(place('ws/docs'), place('ws/linked'));
  fs.symlinkSync(place('ws'), place('elsewhere'));
  const ask = (candidate: string, workspace = place('ws')) => {
    const check = checkArtifactFile({ workspace, candidate });
    return check.ok ? `${check.file.relPath} ${check.file.kind}` : check.code;
  };
  // ".md" has no extension for path.extname, hence no kind, and "." resolves to the root, which is
  // a folder. "linked/..x.md" passes because lstat looks only at the last part of the path, and
  // the answer carries the real path.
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
  // With a linked workspace, the last candidate lies outside the folder as named and inside the
  // resolved one; either is enough to get past the first boundary check.
  for (const candidate of ['REPORT.PDF', place('elsewhere/REPORT.PDF'), place('ws/REPORT.PDF')]) {
    assert.equal(ask(candidate, place('elsewhere')), 'REPORT.PDF pdf', 'a workspace may itself be a link');
  }
});

test('a file is listed once for each of its contents, under the source that says most', async (t) => {
  const workspace = tempDir(t);
  setEnv(t, { DAVUDOV_WORKSPACE: workspace });
  const write = (name: string, text: string) => fs.writeFileSync(path.join(workspace, name), text);
  const collector = createArtifactCollector({ messageId: 7 });
  const told = (records: (ArtifactRecord | null)[]) => records.map((file) => file && [file.id, file.size, file.source]);
  const tool = (name: string, input: object) => ({ kind: 'tool', callId: '', name, input }) as TurnEvent;
  const edit = tool('edit', { file_path: 'a.md' });
  const observe = async () => told([await collector.observe(edit)])[0];
  write('a.md', '1');
  write('b.md', '1');
  assert.deepEqual(told(await collector.addSubagent(['a.md', 'missing.md'])), [['a_7_1', 1, 'subagent']]);
  // "write" outranks "subagent", so the known item is upgraded and keeps arrival number 1. The
  // repeat has equal rank and yields nothing.
  assert.deepEqual(await observe(), ['a_7_1', 1, 'write']);
  assert.equal(await observe(), null);
  // Only two of these four entries name a path; the others are dropped before any check and leave
  // no rejection.
  const files = [{ path: 'b.md', description: 'x'.repeat(300) }, { description: 'no path' }, 3, 'a.md'];
  const present = tool('present', { files });
  assert.equal(await collector.observe(present), null);
  assert.equal((await collector.observePresent(present)).length, 2);
  assert.deepEqual(await collector.observePresent(present), []);
  write('a.md', '22');
  // New contents change the digest and so the key: two items exist, so this one arrives as number
  // 3.
  assert.deepEqual(await observe(), ['a_7_3', 2, 'write']);
  assert.deepEqual(
    collector.list().map(({ id, relPath, size, description }) => [id, relPath, size, description?.length]),
    [
      ['a_7_1', 'b.md', 1, 200],
      ['a_7_2', 'a.md', 1, undefined],
      ['a_7_3', 'a.md', 2, undefined],
    ],
    'declared files come first and are numbered anew',
  );
  // The earlier missing.md already takes one of the 20 rejection places, so 19 of these 30 are
  // kept, and 5 warnings.
  await collector.observePresent(tool('present', { files: Array(30).fill('/etc/secret.md') }));
  assert.deepEqual(
    collector.warnings(),
    Array(5).fill('present 声明里有一个文件未登记（outside_workspace），工作区外/类型不支持/超限都可能'),
  );
  assert.equal(collector.rejected().length, 20);
  assert.ok(!JSON.stringify(collector.rejected()).includes('secret'), 'a declared path is nothing for a log');
  // Zero is ignored and id 7 stays, so the order of these two calls matters.
  assert.deepEqual([collector.finalize(0)[0]!.id, collector.finalize(57)[0]!.id], ['a_7_1', 'a_57_1']);
});

test('a saved answer is bound to the turn in which it was saved, when it can be no other', () => {
  const MINUTE = 60_000;
  // Id and minute are the same number, so an expected 100 below means the message of minute 100.
  const message = (minute: number, changes: Partial<MessageRow> = {}) =>
    ({ id: minute, role: 'assistant', at: minute * MINUTE, status: 'ok', artifacts: [], ...changes }) as MessageRow;
  const holding = (...paths: string[]) => ({ artifacts: paths.map((relPath) => ({ relPath }) as ArtifactRecord) });
  const plan = (messages: MessageRow[], ...minutes: number[]) => {
    const files = minutes.map((minute) => {
      const [name, relPath] = [`${minute}.md`, `${minute}.md`];
      return { name, relPath, at: minute * MINUTE, suffix: 'ion-a1', artifact: { name, relPath } as InspectedFile };
    });
    const { bindings, ambiguous, skipped } = planDetailBackfill({ sessionId: 'Session-A1', messages, files });
    // Successes come out as message ids and failures as reasons, whichever of the two lists held
    // them.
    return [...bindings.map(({ messageId }) => messageId), ...[...ambiguous, ...skipped].map(({ reason }) => reason)];
  };
  assert.deepEqual(plan([message(100)], 115), [100]);
  assert.deepEqual(plan([message(100)], 116), ['out_of_window']);
  assert.deepEqual(plan([message(100), message(110)], 109), [100], 'the next turn is nearer');
  // Minute 105 is five minutes from both messages.
  assert.deepEqual(plan([message(100), message(110)], 105), ['tie']);
  assert.deepEqual(plan([message(100), message(110, holding('other.md'))], 109), ['nearest_has_artifacts']);
  assert.deepEqual(plan([message(110)], 105), ['out_of_window'], 'no turn had begun');
  assert.deepEqual(plan([message(100)], 101, 102), ['multiple_files', 'multiple_files']);
  assert.deepEqual(
    plan([message(100), message(102, holding('other.md'))], 103),
    ['nearest_has_artifacts'],
    'its message has its files already',
  );
  // Message 100 is free and nearer, yet the path already stands on message 90.
  assert.deepEqual(plan([message(90, holding('101.md')), message(100)], 101), ['already_bound']);
  assert.deepEqual(
    plan([message(100, { status: 'running' })], 101),
    ['nearest_has_artifacts'],
    'it will store them itself',
  );
});
