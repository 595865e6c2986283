/*
 * Checks the rules for a session's goal: when it may be created, changed, counted on or replaced,
 * and what a damaged record still yields. Most tests write a prepared goal straight into a
 * temporary chat database with `writeGoal`, which applies no rules, then act through `createGoal`,
 * `updateGoal` or `recordRound` and read the result back. The last test goes through a running
 * gateway instead, and compares its replies and its audit log.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { readLines } from '#common';
import type { SessionGoal } from '#contracts/goals';
import { startGateway } from '#tests/gateway';
import { setEnv, tempDir } from '#tests/support';
import {
  clearGoal,
  createGoal,
  goalKey,
  goalView,
  normalizeGoal,
  readGoal,
  recordRound,
  updateGoal,
  writeGoal,
} from './goal-store.ts';
import { ChatStore, closeChatStore, openChatStore } from './store/index.ts';

const S = 'session-1';
/**
 * The id is `g3` so that a successor shows up as `g4`, and 8 is the default number of rounds,
 * which a goal created without a usable number also gets.
 */
const GOAL: SessionGoal = {
  id: 'g3',
  objective: '补全巡检报告',
  acceptance: '',
  maxRounds: 8,
  status: 'active',
  rounds: [],
  createdAt: 1,
  updatedAt: 1,
  lastRoundAt: 0,
};

/** An active goal after so many rounds. */
function goalAfter(count: number, changes: Partial<SessionGoal> = {}): SessionGoal {
  // Rounds are numbered from 1, so `goalAfter(8)` has used up the 8 rounds of `GOAL`.
  const rounds = Array.from({ length: count }, (_, i) => ({ n: i + 1, at: 1, done: false, reason: '', summary: '' }));
  return { ...GOAL, rounds, ...changes };
}

/**
 * Must run before the first access to the store, which would otherwise open another database.
 * Closing it afterwards lets the next test open its own.
 */
function useStore(t: TestContext): void {
  setEnv(t, { DAVUDOV_CHAT_DB: path.join(tempDir(t), 'chat.db') });
  t.after(closeChatStore);
}

test('a new goal follows a finished one and never replaces one that goes on', async (t) => {
  useStore(t);
  // The text is trimmed and then cut from 600 to 500 characters, and a `maxRounds` that is no
  // number falls back to 8.
  const first = await createGoal(S, { objective: ` ${'长'.repeat(600)} `, maxRounds: 'x' }, 5);
  assert.deepEqual(first, { ...GOAL, id: 'g1', objective: '长'.repeat(500), createdAt: 5, updatedAt: 5 });
  for (const status of ['active', 'paused'] as const) {
    const goal = await writeGoal(S, { ...GOAL, status });
    // The refusal carries the goal that stands in the way, so that a page can show it.
    const refusal = { message: 'goal_exists', detail: { goal: goalView(goal) } };
    await assert.rejects(createGoal(S, { objective: '新' }), refusal);
  }
  await writeGoal(S, goalAfter(2, { status: 'completed' }));
  const next = await createGoal(S, { objective: '新', acceptance: null, maxRounds: 25 });
  // The id goes on from the finished `g3`, the two old rounds are gone, and 25 is lowered to 20.
  assert.deepEqual([next.id, next.rounds, next.maxRounds], ['g4', [], 20]);
  // A record cut off in the middle counts as no goal at all, so creating one succeeds and
  // numbering starts again at `g1`.
  await (await openChatStore()).setMeta(goalKey(S), '{"objective":');
  assert.equal((await createGoal(S, { objective: '新', maxRounds: -3 })).id, 'g1');
  // Creation moves a number below the range up to 1 instead of refusing it, unlike an edit.
  assert.equal((await readGoal(S))?.maxRounds, 1);
  await assert.rejects(createGoal('s2', { objective: ' ' }), { reason: 'objective_required' });
  assert.equal(await clearGoal(S), true);
  assert.equal(await readGoal(S), null);
});

test('a goal that could not be read is not replaced', async (t) => {
  useStore(t);
  await writeGoal(S, GOAL);
  // Patched on the prototype, so it reaches whichever store instance is open. Writing still works,
  // so a `createGoal` that took the failure for "no goal" would overwrite the stored one.
  const broken = t.mock.method(ChatStore.prototype, 'getMeta', async () => {
    throw new Error('disk I/O error');
  });
  await assert.rejects(createGoal(S, { objective: '新' }), /disk I\/O error/);
  // The same failure looks different here: `readGoal` turns it into null so that a chat can go on,
  // while `createGoal` passes it on.
  assert.equal(await readGoal(S), null);
  broken.mock.restore();
  assert.deepEqual(await readGoal(S), GOAL);
});

test('actions change a goal by its state', async (t) => {
  useStore(t);
  const paused = goalAfter(3, { status: 'paused' });
  const completed = goalAfter(3, { status: 'completed' });
  // The last entry is either the reason of a refusal or the fields that change. Resuming after 8
  // of 8 rounds allows 8 + 1 = 9; after 20 of 20 the sum 21 is lowered to 20, so nothing but the
  // time changes. An edit refuses numbers out of range and sets a paused goal going again.
  // `toString` exists on every object, so it proves that only the table's own actions count.
  const cases: [SessionGoal, string, object, Partial<SessionGoal> | string][] = [
    [goalAfter(3), 'pause', {}, { status: 'paused' }],
    [paused, 'pause', {}, 'goal_not_active'],
    [paused, 'resume', {}, { status: 'active' }],
    [goalAfter(3), 'resume', {}, 'goal_not_pausable'],
    [completed, 'resume', {}, 'goal_not_pausable'],
    [goalAfter(8), 'resume', {}, { maxRounds: 9 }],
    [goalAfter(20, { maxRounds: 20 }), 'resume', {}, {}],
    [completed, 'abandon', {}, { status: 'abandoned' }],
    [goalAfter(3, { status: 'abandoned' }), 'complete', {}, { status: 'completed' }],
    [paused, 'edit', { maxRounds: '5' }, { maxRounds: 5, status: 'active' }],
    [completed, 'edit', { objective: '改', acceptance: null }, { objective: '改' }],
    [paused, 'edit', { objective: null }, 'objective_required'],
    [paused, 'edit', { maxRounds: 2.5 }, 'bad_max_rounds'],
    [paused, 'edit', { maxRounds: 0 }, 'bad_max_rounds'],
    [paused, 'edit', { maxRounds: 21 }, 'bad_max_rounds'],
    [paused, 'edit', { maxRounds: null }, 'bad_max_rounds'],
    [paused, 'toString', {}, 'bad_action'],
  ];
  for (const [goal, action, patch, expected] of cases) {
    await writeGoal(S, goal);
    // Not awaited yet, because a row may expect a rejection. The same promise is awaited again
    // below to compare it with what was stored.
    const change = updateGoal(S, action, patch, 9);
    const what = `${action} ${JSON.stringify(patch)}`;
    if (typeof expected === 'string') await assert.rejects(change, { reason: expected }, what);
    else assert.deepEqual(await change, { ...goal, ...expected, updatedAt: 9 }, what);
    // A refused action must leave the stored goal exactly as it was, `updatedAt` included.
    assert.deepEqual(await readGoal(S), typeof expected === 'string' ? goal : await change, what);
  }
});

test('rounds are counted in every state, and a pause that arrives meanwhile is kept', async (t) => {
  useStore(t);
  await writeGoal(S, goalAfter(7));
  // The three calls start together but run one after the other in this order, because they queue
  // under the session's key. Without that queue each could read the same 7 rounds, and the last
  // write would lose the others.
  const [eighth, , ninth] = await Promise.all([
    recordRound(S, { done: 'true', reason: 'r'.repeat(600), summary: 's'.repeat(1200) }, 9),
    updateGoal(S, 'pause'),
    recordRound(S, {}),
  ]);
  // The text `'true'` does not count as done; only the boolean does. The reason is cut to 500
  // characters and the summary to 1000.
  assert.deepEqual(eighth.round, { n: 8, at: 9, done: false, reason: 'r'.repeat(500), summary: 's'.repeat(1000) });
  assert.deepEqual([eighth.limitReached, eighth.goal.lastRoundAt], [true, 9]);
  // The ninth round is past the limit of 8, yet `limitReached` is false, because it is reported
  // for an active goal alone and the pause came first.
  assert.deepEqual([ninth.round.n, ninth.goal.status, ninth.limitReached], [9, 'paused', false]);
  // A round that is done completes the goal even while it is paused.
  const last = await recordRound(S, { done: true });
  assert.deepEqual([last.goal.status, last.goal.rounds.length], ['completed', 10]);
  await assert.rejects(recordRound('s2', {}), { reason: 'goal_not_found' });
});

test('a damaged record loses only what is damaged', () => {
  // The 7 is no round and is dropped. The second keeps its number 4, but `done: 1` becomes false.
  // The third has no number and gets 2, its place among the rounds that are left.
  const rounds = [7, { n: 4, done: 1 }, { reason: 'x' }];
  const read = normalizeGoal({ objective: 'o', maxRounds: 99, status: 'odd', rounds, updatedAt: '5' });
  assert.deepEqual([read?.id, read?.maxRounds, read?.status, read?.updatedAt], ['g1', 20, 'active', 5]);
  assert.deepEqual(
    read?.rounds.map(({ n, done, reason }) => [n, done, reason]),
    [
      [4, false, ''],
      [2, false, 'x'],
    ],
  );
  // Without an objective there is nothing to save, so the whole record counts as missing.
  for (const raw of [null, [], 'text', { objective: ' ' }]) assert.equal(normalizeGoal(raw), null);
  const viewOf = (goal: SessionGoal) => {
    const { round, limitReached, canContinue } = goalView(goal)!;
    return [round, limitReached, canContinue];
  };
  assert.deepEqual(viewOf(goalAfter(8)), [8, true, false]);
  assert.deepEqual(viewOf(goalAfter(3)), [3, false, true]);
  // A paused goal has rounds left but can't continue until it is resumed.
  assert.deepEqual(viewOf(goalAfter(3, { status: 'paused' })), [3, false, false]);
});

test('pages create a goal, report its rounds and learn why something is refused', async (t) => {
  const gateway = await startGateway(t);
  const target = `/sessions/${S}/goal`;
  // Also checks that each refusal gives its reason as the `code`.
  const refused = async (method: string, body: object, at = target) => {
    const reply = await gateway.send(method, at, body);
    assert.equal(reply.body.code, reply.body.reason);
    return [reply.status, reply.body.reason, reply.body.message];
  };
  const limits = { min: 1, max: 20, default: 8 };
  assert.deepEqual((await gateway.get(target)).body.data, { goal: null, limits });
  assert.deepEqual(await refused('POST', {}), [400, 'objective_required', '先写一句"要达成什么"']);
  // The missing goal is reported before the missing action; once a goal exists, the same empty
  // body gets `bad_action`.
  assert.deepEqual(await refused('PATCH', {}), [404, 'goal_not_found', '这个会话还没有目标']);
  assert.equal((await gateway.send('POST', target, { objective: '省电' })).body.data.goal.id, 'g1');
  // The existing goal comes beside the error in the body, not under `data`.
  assert.equal((await gateway.send('POST', target, { objective: '新' })).body.goal.objective, '省电');
  assert.deepEqual(await refused('PATCH', {}), [400, 'bad_action', '不认识的动作']);
  const edit = { action: 'edit', objective: '' };
  // The reason is the same as for an empty creation, but the message is worded for an edit.
  assert.deepEqual(await refused('PATCH', edit), [400, 'objective_required', '目标不能为空']);
  assert.equal((await gateway.send('PATCH', target, { action: 'pause' })).body.data.goal.status, 'paused');
  const { data } = (await gateway.send('POST', `${target}/round`, { done: true, reason: '好了' })).body;
  assert.deepEqual([data.goal.status, data.limitReached, data.round.reason], ['completed', false, '好了']);
  assert.equal((await refused('POST', {}, '/sessions/other/goal/round'))[0], 404);
  const verdict = await gateway.get(`/goal/verdict?text=${encodeURIComponent('目标状态：{"done":true}')}`);
  assert.equal(verdict.body.data.source, 'prefix');

  const entries = readLines<{ params: object }>(path.join(gateway.install, 'var/audit/audit.jsonl'));
  const about = { keys: ['goalId', 'sessionId', 'action'], codes: [], goalId: 'g1', sessionId: S };
  const round = { round: 1, done: true, limitReached: false, goalRoundId: 'g1#1', prevGoalId: 'g1' };
  // The comparison is exact, so it also shows that the refused requests above left no entry: just
  // the creation, the pause and the round, in that order.
  assert.deepEqual(
    entries.map(({ params }) => params),
    [
      { ...about, action: 'create' },
      { ...about, action: 'pause' },
      { ...about, action: 'round', ...round },
    ],
  );
});
