/*
 * Sends whole turns through askStream with a scripted agent and looks at how an answer too long
 * for its reply mode ends up. The agent runs once for the answer and, when the guard steps in,
 * once more for a shorter one; the script tells the two runs apart by how the prompt begins. The
 * checks cover the final answer, the events a listener sees and the file that keeps the full text.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { TurnEvent, TurnResult } from '#contracts/turns';
import { runtimeBench } from '../bench.fixture.ts';
import type { ModeId } from '../modes.ts';
import { askStream } from './ask.ts';

const VERDICT = '目标状态：{"done":true,"reason":"ok"}';

/** Turns whose agent gives the one answer, and the other when it is told to shorten it. */
function guarded(t: TestContext) {
  const { agent, write, workspace } = runtimeBench(t);
  const answers = write('answers.json', []);
  // The script reads the answers anew at each run, so one agent serves several calls of guard with
  // different texts.
  agent(`
    const [answer, shorter] = JSON.parse(fs.readFileSync(${JSON.stringify(answers)}, 'utf8'));
    say({ type: 'session', sessionId: 'session-1' });
    say({ type: 'text', text: process.argv.at(-1).startsWith('system-reminder') ? shorter : answer });`);
  const guard = async (answer: string, shorter: string, mode: ModeId = 'standard') => {
    write('answers.json', [answer, shorter]);
    const events: TurnEvent[] = [];
    const result: TurnResult = await askStream({ message: 'x', mode, onEvent: (event) => events.push(event) });
    assert.ok(result.ok);
    // the answer itself comes first, as it was given
    return { result, events: events.slice(2) };
  };
  return { guard, workspace };
}

test('an answer within its mode, or in a mode that is never shortened, stays as it is', async (t) => {
  const { guard } = guarded(t);
  // In the last case the verdict is set aside before counting, so only the 290 characters are
  // measured.
  const cases: [string, ModeId][] = [
    ['字'.repeat(300), 'standard'],
    ['字'.repeat(3000), 'plan'],
    ['字'.repeat(900), 'build'],
    [`${'字'.repeat(290)}\n${VERDICT}`, 'standard'],
  ];
  for (const [answer, mode] of cases) {
    const { result, events } = await guard(answer, 'never asked for', mode);
    assert.deepEqual([result.answer, result.modeGuard, events], [answer, undefined, []]);
  }
});

test('a long answer gives way to the shorter one of the model, and keeps its verdict', async (t) => {
  const { guard } = guarded(t);
  // The shorter answer carries no verdict; the one from the first answer is put back, and
  // charsBefore counts the 500 characters without it.
  const { result, events } = await guard(`${'字'.repeat(500)}\n${VERDICT}`, '短'.repeat(200));
  const text = `${'短'.repeat(200)}\n${VERDICT}`;
  assert.deepEqual([result.answer, result.modeGuard, result.charsBefore], [text, 'compressed', 500]);
  assert.deepEqual(events, [{ kind: 'text_replace', text, mode: 'standard', guard: 'compressed', detailPath: '' }]);
  // Four lines of one character are already too much for brief, while a single character fits.
  assert.equal((await guard('一\n二\n三\n四', '短', 'brief')).result.modeGuard, 'compressed');
});

test('what the model cannot shorten is cut, and the whole answer is saved first', async (t) => {
  const { guard, workspace } = guarded(t);
  // A shorter answer of 350 is still too long and is cut itself; an empty one leaves the original
  // to be cut.
  for (const shorter of ['短'.repeat(350), '']) {
    const { result, events } = await guard('字'.repeat(500), shorter);
    // The closing note takes 8 characters, so 292 and the note make 300.
    assert.equal(result.answer, `${(shorter[0] ?? '字').repeat(292)}（已按标准压缩）`);
    assert.deepEqual(
      events.map((event) => event.kind),
      ['detail_saved', 'text_replace'],
    );
    // The name ends in the last six characters of session-1.
    assert.match(result.detailPath!, /^详细回答\/\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-sion-1\.md$/);
    assert.equal(fs.readFileSync(path.join(workspace, result.detailPath!), 'utf8'), `${'字'.repeat(500)}\n`);
  }
});

test('the model is asked within the same session, without tools, and a failed run is not taken for an answer', async (t) => {
  const { agent } = runtimeBench(t);
  // The second run would answer 'with tools' if it had been given any. The app id chooses which
  // run exits with code 1: the second for 'fails', the first for 'half'.
  agent(`
    const asked = process.argv.at(-1);
    const again = asked.startsWith('system-reminder');
    say({ type: 'session', sessionId: 's-1' });
    if (!again) say({ type: 'text', text: '字'.repeat(500) });
    else say({ type: 'text', text: process.argv.join(' ').includes('tool-present') ? 'with tools' : 'short' });
    if (process.env.DAVUDOV_APP === (again ? 'fails' : 'half')) process.exitCode = 1;`);
  const kinds: string[] = [];
  const result = await askStream({ message: 'x', onEvent: (event) => kinds.push(event.kind) });
  assert.equal(result.answer, 'short');
  // The second run has no listener, so its session and text events don't show up here.
  assert.deepEqual(kinds, ['session', 'text', 'text_replace']);
  // The shortening run did say 'short', but its exit code discards that and the original is cut.
  assert.match((await askStream({ message: 'x', appId: 'fails' })).answer, /^字{292}（/);
  const half = await askStream({ message: 'x', appId: 'half' });
  assert.deepEqual([half.ok && half.code, half.answer], [1, 'short'], 'what a failed turn has said is an answer');
  for (const unguarded of [{ plan: true }, { skipGuard: true }]) {
    assert.equal((await askStream({ message: 'x', ...unguarded })).answer.length, 500);
  }
});
