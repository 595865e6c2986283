import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { MessageRow } from '#contracts/sessions';
import type { TurnEvent } from '#contracts/turns';
import { setEnv, tempDir } from '../../../../tests/support.ts';
import { createArtifactCollector } from './collector.ts';
import { planDetailBackfill } from './detail-backfill.ts';
import { checkArtifactFile, type InspectedFile } from './file-check.ts';

test('a path is judged by where it really leads', (t) => {
  const folder = tempDir(t);
  const place = (name: string) => path.join(folder, name);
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

test('a file is listed once for each of its contents, under the source that says most', (t) => {
  const workspace = tempDir(t);
  setEnv(t, { DAVUDOV_WORKSPACE: workspace });
  const write = (name: string, text: string) => fs.writeFileSync(path.join(workspace, name), text);
  const tool = (name: string, input: Record<string, unknown>): TurnEvent => ({ kind: 'tool', name, callId: '', input });
  const collector = createArtifactCollector({ messageId: 7 });
  write('a.md', '1');
  write('b.md', '1');
  assert.equal(collector.addSubagent(['a.md', 'missing.md'])[0]!.source, 'subagent');
  assert.equal(collector.observe(tool('write', { file_path: 'a.md' }))!.source, 'write');
  assert.equal(collector.observe(tool('edit', { file_path: 'a.md' })), null);
  write('a.md', '2');
  assert.equal(collector.observe(tool('edit', { file_path: 'a.md' }))!.id, 'a_7_2');
  const files = [{ path: 'b.md', description: 'x'.repeat(300) }, { description: 'no path' }, 3, 'a.md'];
  assert.equal(collector.observePresent(tool('present', { files })).length, 2);
  assert.deepEqual(collector.observePresent(tool('present', { files })), []);
  assert.deepEqual(
    collector.list().map(({ id, relPath, source, description }) => [id, relPath, source, description?.length]),
    [
      ['a_7_1', 'b.md', 'present', 200],
      ['a_7_2', 'a.md', 'present', undefined],
      ['a_7_3', 'a.md', 'write', undefined],
    ],
  );
  collector.observePresent(tool('present', { files: Array(9).fill('/etc/secret.md') }));
  assert.deepEqual(
    collector.warnings(),
    Array(5).fill('present 声明里有一个文件未登记（outside_workspace），工作区外/类型不支持/超限都可能'),
  );
});

test('a saved answer is bound only to the one message that it can belong to', () => {
  const MINUTE = 60_000;
  const message = (minute: number, ...paths: string[]) => {
    const artifacts = paths.map((relPath) => ({ relPath }));
    return { id: minute, role: 'assistant', at: minute * MINUTE, artifacts } as MessageRow;
  };
  const plan = (messages: MessageRow[], ...minutes: number[]) => {
    const files = minutes.map((minute) => ({ at: minute * MINUTE, file: file(minute) }));
    const { bindings, ambiguous } = planDetailBackfill(messages, files);
    return [...bindings.map((binding) => binding.message.id), ...ambiguous.map(({ reason }) => reason)];
  };
  const file = (minute: number) => ({ name: `${minute}.md`, relPath: `${minute}.md` }) as InspectedFile;
  assert.deepEqual(plan([message(100)], 115), [100]);
  assert.deepEqual(plan([message(100)], 116), []);
  assert.deepEqual(plan([message(100), message(110)], 105), ['tie']);
  assert.deepEqual(plan([message(100)], 101, 102), ['multiple_files', 'multiple_files']);
  assert.deepEqual(plan([message(100), message(104, 'other.md')], 103), [], 'its message has its files already');
  assert.deepEqual(plan([message(90, '101.md'), message(100)], 101), [], 'it is bound already');
});
