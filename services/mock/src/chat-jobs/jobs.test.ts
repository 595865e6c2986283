/*
 * Checks chat jobs in memory, without a server. A test creates a job in the registry, feeds it
 * events with `emit` or puts a question on it, then compares the job, its summary or the event
 * kinds a follower recorded. The registry is module state that outlives a test, so jobs left by
 * one are still there in the next, and checks across jobs rely on session ids, messages and ages
 * to tell them apart. The last test runs on a mocked clock.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { ChatStreamEvent, DoneEvent } from '#contracts/chat';
import type { AgentEvent, ToolResultEvent } from '#contracts/turns';
import { type ChatJob, emit } from './job.ts';
import { answerQuestion, askQuestion, skipQuestion, waitForQuestion } from './questions.ts';
import {
  cancelJob,
  cancelJobsForSession,
  createJob,
  findRunningDuplicate,
  getJob,
  latestJobForSession,
  runningBySession,
} from './registry.ts';
import { jobSummary, traceForStore } from './summary.ts';

const DONE: DoneEvent = { kind: 'done', ok: true, answer: '', sessionId: '', error: null };

function follow(job: ChatJob): string[] {
  const seen: string[] = [];
  job.subs.add((event) => seen.push(event.kind));
  return seen;
}

const tool = (name: string, callId = '') => ({ kind: 'tool' as const, name, callId, input: {} });
const result = (callId: string, text: string): ToolResultEvent => ({
  kind: 'tool_result',
  name: '',
  callId,
  status: 'completed',
  result: text,
  resultTruncated: false,
});
/**
 * The defaults look like a sparse later event: running, with empty texts and no files. `emit`
 * replaces the `t` of 0 with the time since the job began.
 */
const member = (agentId: string, rest: Partial<AgentEvent> = {}): AgentEvent => ({
  kind: 'agent',
  agentId,
  parentId: 's',
  name: '',
  role: 'subagent',
  prompt: '',
  status: 'running',
  t: 0,
  elapsedMs: 0,
  resultSummary: '',
  files: [],
  ...rest,
});

test('a job numbers every event, keeps the first 5000 and tells its followers of all', () => {
  const job = createJob({});
  const seen = follow(job);
  // `emit` catches this throw for each event; otherwise the first call in the loop below would
  // fail the test.
  job.subs.add(() => {
    throw new Error('a faulty reader');
  });
  for (let i = 0; i < 5001; i++) emit(job, { kind: 'text', text: 'a' });
  const { lastSeq, firstSeq, events, dropped, chars } = jobSummary(job);
  assert.deepEqual(
    { lastSeq, firstSeq, events, dropped, chars },
    { lastSeq: 5001, firstSeq: 1, events: 5000, dropped: 1, chars: 5001 },
  );
  assert.equal(seen.length, 5001);
});

test('a snapshot is cut where the answer is too long, until a shorter one takes its place', () => {
  const job = createJob({});
  // The limit of 204,800 units is tested before a piece is added. The first two go in whole,
  // taking the text to 150,000 and then 300,000; the third finds it over the limit, is left out
  // and sets the mark.
  for (let i = 0; i < 3; i++) emit(job, { kind: 'text', text: 'a'.repeat(150_000) });
  const shown = () => jobSummary(job, { snapshot: true }).snapshot!;
  assert.deepEqual([shown().text.length, shown().truncated], [300_000, true]);
  emit(job, { kind: 'text_replace', text: '短', mode: 'brief', guard: 'compressed', detailPath: '' });
  assert.deepEqual([shown().text, shown().truncated], ['短', false]);
});

test('a result finds its tool step', () => {
  const job = createJob({});
  for (const event of [tool('read', 'a'), tool('read', 'b'), tool('list')]) emit(job, event);
  emit(job, result('', '最新')); // without an id it belongs to the latest step that runs
  emit(job, result('a', '一'));
  // No step of `a` runs any more, so this replaces the result of its newest ended step.
  emit(job, result('a', '一又'));
  emit(job, result('x', '无主'));
  const steps = jobSummary(job, { snapshot: true }).snapshot!.tools;
  assert.deepEqual(
    steps.map((step) => [step.callId, step.status, step.result]),
    [
      ['a', 'completed', '一又'],
      ['b', 'running', ''],
      ['', 'completed', '最新'],
    ],
  );
  // The counter reaches 3 + 250 = 253, while the timeline stops at 200 and keeps the earliest
  // steps.
  for (let i = 0; i < 250; i++) emit(job, tool('write'));
  assert.deepEqual([job.steps, job.timeline.length, job.phase], [253, 200, 'write']);
  // Sizes of 900 and 2000 would fit the live timeline, which allows 1024 and 2048, so the cut seen
  // here comes from `traceForStore`.
  const [long] = traceForStore([{ ...job.timeline[0]!, input: { text: 'x'.repeat(900) }, result: 'y'.repeat(2000) }]);
  assert.ok(JSON.stringify(long!.input).length <= 512 && long!.result.length === 1024 && long!.resultTruncated);
});

test('a team member keeps its end, its start and whatever later events leave out', () => {
  const job = createJob({});
  // The first path becomes `a/b.md` and so equals the last; the absolute one and the one that
  // leads out are refused.
  emit(job, member('m', { name: '查表', prompt: '查', files: ['a\\b.md', '/etc/x', '../x', 'a/b.md'] }));
  const started = job.agents.get('m')!.t;
  emit(job, member('m', { status: 'done', elapsedMs: 7, resultSummary: '好' }));
  emit(job, member('m'));
  const { name, prompt, status, t, elapsedMs, files } = jobSummary(job, { snapshot: true }).snapshot!.agents[0]!;
  assert.deepEqual([name, prompt, status, t, elapsedMs, files], ['查表', '查', 'done', started, 7, ['a/b.md']]);
  // Beside `m` there is room for 49, `n0` to `n48`; the other eleven are ignored. A full map still
  // takes news of a member it knows, such as `n3`.
  for (let i = 0; i < 60; i++) emit(job, member(`n${i}`));
  emit(job, member('n3', { status: 'failed' }));
  assert.deepEqual([job.agents.size, job.agents.get('n3')!.status], [50, 'failed']);
});

test('only the same message for a new session, sent a moment ago, is a repeat', () => {
  // Longer than the 200 units kept as the key, so an extra character at the end makes no
  // difference.
  const message = `重复${'长'.repeat(300)}`;
  const job = createJob({ message });
  assert.equal(findRunningDuplicate(`${message}尾`), job);
  assert.equal(findRunningDuplicate(message, 'session-1'), null);
  // A window of -1 ms puts the earliest accepted start in the future, so even this job counts as
  // too old.
  assert.equal(findRunningDuplicate(message, '', -1), null);
  assert.equal(runningBySession().size, 0);
  emit(job, { kind: 'session', sessionId: 'session-dup' });
  assert.equal(findRunningDuplicate(message), null);
  const later = createJob({ sessionId: 'session-dup' });
  // Both jobs may have started in the same millisecond; the one created later then wins.
  assert.equal(runningBySession().get('session-dup')!.jobId, later.id);
  assert.equal(cancelJobsForSession('session-dup'), 2);
  assert.equal(runningBySession().size, 0);
  assert.ok(latestJobForSession('session-dup'));
});

test('a question waits for one answer, and the first end of it counts', async () => {
  const job = createJob({});
  const seen = follow(job);
  const options = [{ label: ' ' }, ...Array.from({ length: 12 }, (_, i) => ({ label: `选项${i + 1}` }))];
  const asked = askQuestion(job, { question: ' 开哪台泵？ ', options, timeoutMs: 3000 });
  assert.ok(asked.ok);
  const { question } = asked;
  assert.deepEqual(
    [question.question, question.options.length, question.options[0]!.label, question.deadlineAt - question.createdAt],
    ['开哪台泵？', 9, '选项1', 5000],
  );
  assert.equal(job.phase, 'waiting_user');
  assert.deepEqual(askQuestion(job, { question: '又问' }), { ok: false, code: 'question_already_pending', question });

  // In the first answer every index falls away: 0 and 99 are out of range, `x` is no number and
  // 1.5 no integer. Both refusals leave the question waiting.
  const refused: [object, string][] = [
    [{ text: ' ', optionIndexes: [0, 99, 'x', 1.5] }, 'answer_required'],
    [{ optionIndexes: [1, 2] }, 'single_choice_only'],
  ];
  for (const [answer, code] of refused) {
    assert.equal((answerQuestion(job, '', answer as Record<string, unknown>) as { code: string }).code, code);
  }
  const waiting = waitForQuestion(job, question.id);
  const answered = answerQuestion(job, '', { optionIndexes: [0, 2, 2, 99], text: ' 快 ' });
  assert.deepEqual(answered.question!.selected, [2]);
  assert.deepEqual(await waiting, { qid: question.id, status: 'answered', selected: [2], text: ' 快 ', reason: '' });
  assert.equal((skipQuestion(job, question.id) as { code: string }).code, 'question_already_answered');
  assert.equal((await waitForQuestion(job, 'q_other')).status, 'not_found');
  assert.deepEqual([job.phase, job.pending, seen], ['', null, ['ask', 'ask_done']]);
});

test('every end of a job ends its question, before readers hear of the end', async () => {
  const ends: [(job: ChatJob) => unknown, string, string][] = [
    [(job) => emit(job, DONE), 'done', 'done'],
    [(job) => emit(job, { ...DONE, ok: false }), 'error', 'error'],
    [cancelJob, 'cancelled', 'cancelled'],
  ];
  for (const [end, status, reason] of ends) {
    const job = createJob({});
    askQuestion(job, { question: '？' });
    // Followed after the asking, so `ask` is not recorded. `ask_done` comes first because `emit`
    // runs `endJob` before it tells the followers of `done`, and `cancelJob` expires the question
    // before it emits.
    const seen = follow(job);
    const waiting = waitForQuestion(job, '');
    end(job);
    const { status: settled, reason: why } = await waiting;
    assert.deepEqual([settled, why, job.status, seen], ['expired', reason, status, ['ask_done', 'done']]);
    assert.equal(cancelJob(job), false);
    assert.equal((askQuestion(job, { question: '？' }) as { code: string }).code, 'job_not_running');
  }
});

test('the end of a cancelled turn leaves its job cancelled', () => {
  const job = createJob({ plan: true });
  cancelJob(job);
  assert.equal((job.events[0] as DoneEvent).plan, true, 'a page must not offer to carry it on');
  emit(job, { ...DONE, ok: false, error: 'cancelled' });
  const dones = job.events.filter((event: ChatStreamEvent) => event.kind === 'done');
  assert.deepEqual([job.status, dones.length], ['cancelled', 2]);
});

test('a question that nobody answers expires, and old jobs make room for new ones', () => {
  // Must come before the question is asked, or its deadline would run on the real timer.
  mock.timers.enable({ apis: ['Date', 'setTimeout'], now: Date.now() });
  try {
    const job = createJob({});
    askQuestion(job, { question: '？' });
    mock.timers.tick(10 * 60_000);
    // The id is spelled out because an expired question is no longer pending, and an empty id
    // would find nothing.
    const late = answerQuestion(job, `q_${job.id}_1`, { text: '晚了' });
    assert.deepEqual([late.ok, late.question!.status, late.question!.reason], [false, 'expired', 'timeout']);

    emit(job, DONE);
    const running = createJob({});
    const fresh = Array.from({ length: 45 }, () => createJob({}));
    assert.ok(getJob(job.id), 'a page may still come back to a job that has just ended');
    // An ended job may go only when more than 60,000 ms have passed. The fresh jobs end after this
    // tick, so they are too recent for the pruning that the next `createJob` sets off, while `job`
    // is old enough.
    mock.timers.tick(60_001);
    for (const one of fresh) emit(one, DONE);
    createJob({});
    assert.equal(getJob(job.id), null);
    assert.ok(getJob(running.id) && getJob(fresh[0]!.id));
  } finally {
    mock.timers.reset();
  }
});
