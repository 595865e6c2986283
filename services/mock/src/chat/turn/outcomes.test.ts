/*
 * Checks which files a turn claims as its own when turns share a workspace, when the workspace is
 * very large and when a turn had to queue. The first two tests feed made-up events to
 * `watchOutcomes` while really writing the files, since both the events and the comparison of
 * snapshots decide the result. The last one goes through a gateway with a scripted model.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { TurnEvent } from '#contracts/turns';
import { read, startChat } from '#tests/chat';
import { modelScript } from '#tests/doubles/model';
import { setEnv, tempDir } from '#tests/support';
import { readTurnRecord } from '../../chat-change-snapshots.ts';
import { closeChatStore } from '../../store/index.ts';
import { watchOutcomes } from './outcomes.ts';

/** A workspace, and a turn in it whose events the test makes up. */
function bench(t: TestContext) {
  const folder = tempDir(t);
  const workspace = path.join(folder, 'workspace');
  fs.mkdirSync(path.join(workspace, 'sub'), { recursive: true });
  setEnv(t, { DAVUDOV_WORKSPACE: workspace, DAVUDOV_CHAT_DB: path.join(folder, 'chat.db') });
  t.after(closeChatStore);
  const write = (name: string, text = name) => fs.writeFileSync(path.join(workspace, name), text);
  // The ids must not be 0, because `saveChanges` records nothing for a turn without a stored
  // answer.
  const startTurn = (turnId: number) => {
    const outcomes = watchOutcomes(turnId, workspace, () => {});
    return {
      outcomes,
      /** As the agent's own tool does. */
      write(name: string, text?: string) {
        write(name, text);
        // The file is written first and the result event comes last: `observe` holds a call back
        // until its result with the same `callId` arrives.
        const call = { name: 'write', callId: name };
        outcomes.observe({ kind: 'tool', ...call, input: { file_path: path.join(workspace, name) } });
        outcomes.observe({ kind: 'tool_result', ...call, status: 'completed', result: '', resultTruncated: false });
      },
      /** The files of the turn, and those that it changed. */
      async end() {
        // `sweep` has to come first, as it fills the list of changed files that `saveChanges`
        // compares.
        await outcomes.sweep();
        await outcomes.saveChanges('s');
        const changed = readTurnRecord({ sessionId: 's', turnId })?.files ?? [];
        return [outcomes.artifacts(), changed].map((files) => files.map(({ relPath }) => relPath).sort());
      },
    };
  };
  return { write, startTurn };
}

test('turns at work in one workspace leave each other their files', async (t) => {
  const { write, startTurn } = bench(t);
  write('shared.md', 'before');
  const [one, two] = [startTurn(1), startTurn(2)];
  // Both must have begun before the first write: a turn learns of foreign files only while it is
  // registered as at work.
  await Promise.all([one.outcomes.begin(), two.outcomes.begin()]);
  one.write('one.md');
  one.write('shared.md', 'by one');
  two.write('shared.md', 'by two');
  // No event names this file, so neither turn can rule it out and both list it.
  write('chart.csv', 'by a script of either');
  write('found.txt');
  two.outcomes.observe({ kind: 'agent', files: ['found.txt'] } as TurnEvent);
  // `found.txt` is missing here because the event of turn two claims it; `shared.md` stays with
  // both, since each wrote it.
  const ofOne = ['chart.csv', 'one.md', 'shared.md'];
  const ofTwo = ['chart.csv', 'found.txt', 'shared.md'];
  assert.deepEqual(await one.end(), [ofOne, ofOne]);
  assert.deepEqual(await two.end(), [ofTwo, ofTwo]);
});

test('a file that a tool has written is listed as changed however large the workspace is', async (t) => {
  const { write, startTurn } = bench(t);
  for (let i = 0; i < 5001; i++) write(`${i}.log`, '');
  const turn = startTurn(1);
  await turn.outcomes.begin();
  turn.write('sub/new.md'); // folders are looked into last
  // The second list is the point: `allChanged` adds files written by the turn's tools that the
  // snapshots lack.
  assert.deepEqual(await turn.end(), [['sub/new.md'], ['sub/new.md']]);
});

test('a new chat that had to wait does not show what the one before it wrote', async (t) => {
  const { gateway, model } = await startChat(t);
  const file = { file_path: 'one.md', content: 'one' };
  const first = read(gateway, '/chat/stream', {
    message: modelScript([{ held: 'the second waits' }, { tool: 'write', input: file }], '好'),
  });
  await first.see('start');
  const second = read(gateway, '/chat/stream', { message: modelScript('只说话') });
  await second.see('thinking'); // it is told that another one is at work
  model.release('the second waits');
  assert.equal((await first.see('done')).changeCount, 1);
  // The second turn notes the workspace only when its run begins; by then `one.md` exists and
  // counts as old.
  const { artifacts, changeCount } = await second.see('done');
  assert.deepEqual([artifacts, changeCount], [[], 0]);
});
