/*
 * Runs one scripted chat turn against a started gateway and follows its files from the live stream
 * to the stored session, the change list and the diff. The script pauses at a held step, which
 * lets the test open one file and write another while the turn is still open. The two helpers
 * reduce artifact records to short rows that can be compared.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { ArtifactRecord, ChatStreamEvent } from '#contracts/chat';
import { read, startChat } from '#tests/chat';
import { modelScript } from '#tests/doubles/model';

/**
 * The message id inside the id is not known in advance, so it is cut off: `a_17_2` becomes `2`.
 */
const named = (artifacts: ArtifactRecord[]) =>
  artifacts.map(({ id, relPath, source, description }) => [id.replace(/^a_\d+_/, ''), relPath, source, description]);
/**
 * Repeats stay in, so a file whose record is upgraded from `write` to `present` shows up twice.
 */
const shown = (events: ChatStreamEvent[]) =>
  named(events.flatMap((event) => (event.kind === 'artifact' ? [event.artifact] : [])));

test('a turn hands over its files and what it changed in them', async (t) => {
  const { gateway, model } = await startChat(t);
  const place = (name: string) => path.join(gateway.workspace, name);
  fs.mkdirSync(gateway.workspace, { recursive: true });
  fs.writeFileSync(place('plan.md'), '一\n二\n三\n');
  fs.writeFileSync(place('old.txt'), 'untouched');
  const edit = { file_path: 'plan.md', old_string: '二', new_string: '两' };
  // The first edit looks for text that plan.md does not contain. It must leave no record, which is
  // why plan.md appears just once below; the declared path outside the workspace must leave none
  // either.
  const turn = read(gateway, '/chat/stream', {
    message: modelScript(
      { tool: 'edit', input: { ...edit, old_string: '四' } },
      { tool: 'edit', input: edit },
      { tool: 'write', input: { file_path: 'out/data.csv', content: 'a,b\n1,2\n' } },
      [
        { held: 'looked at' },
        { tool: 'present', input: { files: [{ path: 'out/data.csv', description: '数据' }, '/etc/x.md'] } },
      ],
      '好了',
    ),
  });
  const { artifact } = await turn.see('artifact');
  const early = await gateway.get(`/artifacts/${artifact.id}/content`);
  assert.equal(early.body, '一\n两\n三\n', 'a file can be opened while its turn still runs');
  // Written before the release, so that the file is there when the end of the turn is compared
  // with its start.
  fs.writeFileSync(place('chart.png'), 'not told by any event');
  model.release('looked at');
  const { sessionId, turnId, changeCount, artifacts } = await turn.see('done');
  await turn.ended;
  assert.deepEqual(shown(turn.events), [
    ['1', 'plan.md', 'write', undefined],
    ['2', 'out/data.csv', 'write', undefined],
    ['2', 'out/data.csv', 'present', '数据'],
    ['3', 'chart.png', 'workspace', undefined],
  ]);
  assert.deepEqual(named(artifacts!), [
    ['1', 'out/data.csv', 'present', '数据'],
    ['2', 'plan.md', 'write', undefined],
    ['3', 'chart.png', 'workspace', undefined],
  ]);
  const replay = await gateway.get(`/sessions/${sessionId}`);
  assert.deepEqual(replay.body.data.messages[1].artifacts, artifacts);
  const file = await fetch(`${gateway.url}/artifacts/${artifacts![0]!.id}/content`);
  assert.equal(await file.text(), 'a,b\n1,2\n');

  // The untouched old.txt does not count. The kind goes by the path, so chart.png is `binary` with
  // 0 lines although it holds text.
  assert.equal(changeCount, 3);
  const changes = (await gateway.get(`/sessions/${sessionId}/turns/${turnId}/changes`)).body;
  const rows = changes.files.map((row: Record<string, unknown>) => [row.relPath, row.status, row.add, row.del]);
  assert.deepEqual(rows.sort(), [
    ['chart.png', 'binary', 0, 0],
    ['out/data.csv', 'added', 2, 0],
    ['plan.md', 'modified', 1, 1],
  ]);
  const { changeId } = changes.files.find((row: { relPath: string }) => row.relPath === 'plan.md');
  const diff = (await gateway.get(`/changes/${changeId}/diff`)).body;
  assert.equal(diff.unified, '--- 改前\n+++ 改后\n@@ -1,3 +1,3 @@\n 一\n-二\n+两\n 三\n');
});
