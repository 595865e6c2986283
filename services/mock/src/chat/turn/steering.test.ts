/*
 * Drives a gateway over HTTP to check how a turn is refused, questioned, cancelled and shared
 * while it runs. The model follows a script carried in the message, so a test can hold it at a
 * named point, act on the live job, and then release it. Events are awaited by kind on the open
 * stream, and the job id from the start event addresses the job's other routes. Each test starts
 * its own gateway, so job and request counts begin from nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { read, startChat, storedMessages } from '#tests/chat';
import { modelScript } from '#tests/doubles/model';
import { startGateway } from '#tests/gateway';

test('a request is refused by its first fault, before anything is stored', async (t) => {
  const { gateway } = await startChat(t);
  const message = '你好';
  // Each case gives a body, the code and the detail expected. Some bodies carry two faults to pin
  // the order: mode 'loud' with quote 1 must answer bad_mode, because the mode is checked before
  // the quote. The pasted log is 22 characters repeated 100,000 times, and it still reaches the
  // mode check. Quotes are trimmed and counted by code point, so 2000 emoji between spaces pass
  // and the fault falls to skills, while 2001 are refused.
  const cases: [object, string, string | undefined][] = [
    [{ message: '  ' }, 'message_required', undefined],
    [{ message, mode: 'loud', quote: 1 }, 'bad_mode', '未知模式：loud'],
    [{ message: 'a log that was pasted '.repeat(100_000), mode: 'loud' }, 'bad_mode', '未知模式：loud'],
    [{ message, plugins: null }, 'bad_plugins', 'plugins 必须是插件 id 字符串数组'],
    [{ message, plugins: ['x1', 'x2'] }, 'bad_plugins', '未知插件：x1,x2'],
    [{ message, plan: 'true' }, 'bad_plan', 'plan 只接受 true / false'],
    [{ message, planContext: 1 }, 'bad_plan_context', 'planContext 必须是字符串'],
    [{ message, resume: true }, 'nothing_to_continue', '没有可续跑的上下文：continueFrom 与 continuePaths 都为空'],
    [{ message, quote: 1 }, 'bad_quote', 'quote 必须是字符串'],
    [{ message, quote: '😀'.repeat(2001) }, 'quote_too_long', 'quote 不能超过 2000 字'],
    [{ message, quote: ` ${'😀'.repeat(2000)} `, skills: null }, 'bad_skills', 'skills 必须是技能 id 字符串数组'],
    [{ message, skills: [''] }, 'bad_skills', '未知技能：（空）'],
  ];
  for (const [body, code, detail] of cases) {
    const reply = await gateway.send('POST', '/chat/stream', body);
    assert.deepEqual([reply.status, reply.body], [400, { code: 4400, message: code, ...(detail ? { detail } : {}) }]);
  }
  // The plain route has a length limit of its own: 2001 characters are too many here, though the
  // streaming route let 2.2 million through to its mode check.
  assert.equal((await gateway.send('POST', '/chat', { message: '长'.repeat(2001) })).body.message, 'message_too_long');
  // A refused request must leave no job behind, so after all these cases there is still no latest
  // one.
  assert.deepEqual((await gateway.get('/chat/jobs/latest')).body.data, { job: null });
});

test('the agent asks the user, who answers while the turn runs', async (t) => {
  const { gateway, model } = await startChat(t);
  // The held step keeps the turn running until the release near the end, which leaves time to ask,
  // poll and answer.
  const turn = read(gateway, '/chat/stream', { message: modelScript([{ held: 'answered' }, '好']) });
  const { jobId } = await turn.see('start');
  const question = { question: '开哪台泵？', options: [{ label: '一号' }, { label: '二号' }] };
  const asked = await gateway.send('POST', `/chat/jobs/${jobId}/ask`, question);
  const { id: qid } = asked.body.data.question;
  assert.deepEqual((await turn.see('ask')).question, asked.body.data.question);
  // Only one question can be pending in a job. The second is refused, and the reply carries the id
  // of the first so that the asker can wait for that one.
  const again = await gateway.send('POST', `/chat/jobs/${jobId}/ask`, question);
  assert.deepEqual(
    [again.status, again.body.message, again.body.data.question.id],
    [409, 'question_already_pending', qid],
  );
  // A poll that runs out of time is no failure: it answers 202 with the state waiting, and the
  // question stays open.
  const poll = await gateway.get(`/chat/jobs/${jobId}/ask/${qid}?wait=0.1`);
  assert.deepEqual([poll.status, poll.body.data.result.status], [202, 'waiting']);
  assert.equal((await gateway.get(`/chat/jobs/${jobId}`)).body.data.job.phase, 'waiting_user');

  // Left without await on purpose: this poll has to be open while the answers below are posted.
  // Awaiting it here would block the very answer it waits for.
  const answer = gateway.get(`/chat/jobs/${jobId}/ask/${qid}?wait=20`);
  // Option indexes count from 1. With two options, 3 is out of range and leaves the question open,
  // while 2 picks the last one.
  const unclear = await gateway.send('POST', `/chat/jobs/${jobId}/answer`, { qid, optionIndexes: [3] });
  assert.deepEqual([unclear.status, unclear.body.message], [400, 'answer_required']);
  assert.equal((await gateway.send('POST', `/chat/jobs/${jobId}/answer`, { qid, optionIndexes: [2] })).status, 200);
  assert.deepEqual((await answer).body.data.result, { qid, status: 'answered', selected: [2], text: '', reason: '' });
  assert.deepEqual((await turn.see('ask_done')).selected, [2]);
  // An answered question is closed to skipping as well, so a late click cannot overturn the answer
  // that the agent got.
  const late = await gateway.send('POST', `/chat/jobs/${jobId}/skip`, { qid });
  assert.deepEqual([late.status, late.body.message], [409, 'question_already_answered']);
  assert.deepEqual((await gateway.get(`/chat/jobs/${jobId}/ask/q_x`)).body, {
    code: 4404,
    message: 'question_not_found',
  });
  assert.deepEqual((await gateway.get('/chat/jobs/job_x/events')).body, { code: 4404, message: 'job_not_found' });
  model.release('answered');
  assert.equal((await turn.see('done')).ok, true);
});

test('cancelling stops one turn, also before its session has a name, and keeps what it had said', async (t) => {
  const { gateway, model } = await startChat(t);
  // The script says one half and then hangs, so only the cancel can end this turn.
  const first = read(gateway, '/chat/stream', { message: modelScript(['一半', { hang: true }]) });
  const { jobId } = await first.see('start');
  // The first turns of new sessions run one after another, so this one waits.
  const queued = read(gateway, '/chat/stream', { message: modelScript('不该说') });
  // A waiting turn already has its start event and its job id, which is what makes it possible to
  // cancel it.
  const queuedId = (await queued.see('start')).jobId;
  await first.see('text');
  // Counted once the first turn has spoken and before the queued one is cancelled. The same count
  // at the end proves that the queued turn sent no request.
  const asked = model.requests.length;

  // The queued job goes first, while the running one still blocks it. It counts as running
  // although it has not reached the model, and cancelling it must leave the other job alone.
  const cancelQueued = await gateway.send('POST', `/chat/jobs/${queuedId}/cancel`);
  assert.deepEqual([cancelQueued.body.data.wasRunning, cancelQueued.body.data.job.status], [true, 'cancelled']);
  assert.equal((await gateway.get(`/chat/jobs/${jobId}`)).body.data.job.status, 'running');
  const cancel = (await gateway.send('POST', `/chat/jobs/${jobId}/cancel`)).body.data;
  assert.deepEqual([cancel.wasRunning, cancel.stopped], [true, true]);
  // Cancelling again is harmless: nothing was running or stopped, and the status stays cancelled.
  const again = (await gateway.send('POST', `/chat/jobs/${jobId}/cancel`)).body.data;
  assert.deepEqual([again.wasRunning, again.stopped, again.job.status], [false, false, 'cancelled']);

  const done = await first.see('done');
  assert.deepEqual([done.ok, done.error, done.answer], [false, 'cancelled', '一半']);
  assert.equal((await queued.see('done')).error, 'cancelled');
  await Promise.all([first.ended, queued.ended]);
  assert.equal(model.requests.length, asked, 'a cancelled turn never reaches the model');
  // The first row is the user's question and is skipped; the second must hold the half answer that
  // the done event gave.
  const [, stored] = await storedMessages(gateway, done.sessionId);
  assert.deepEqual([stored!.status, stored!.error, stored!.text], ['cancelled', 'cancelled', '一半']);
});

test('the same new question sent twice is one turn', async (t) => {
  const { gateway, model } = await startChat(t);
  const message = modelScript([{ held: 'both ask' }, '一']);
  const [one, two] = [read(gateway, '/chat/stream', { message }), read(gateway, '/chat/stream', { message })];
  // Both starts are awaited before the model is released, so the second request surely arrives
  // while the first turn is unfinished.
  await Promise.all([one.see('start'), two.see('start')]);
  model.release('both ask');
  await Promise.all([one.ended, two.ended]);
  // Equal event lists, job id and sequence numbers included, show that both readers follow one
  // job.
  assert.deepEqual(one.events, two.events);
  assert.equal(model.requests.length, 1);
});

test('a program gets one plain answer, and hears what is missing', async (t) => {
  const { gateway } = await startChat(t);
  const reply = await gateway.send('POST', '/chat', { message: modelScript('好') }, { 'x-app-id': 'app-1' });
  const { appId, answer } = reply.body.data;
  assert.deepEqual([reply.status, appId, answer], [200, 'app-1', '好']);
  const { dshSource, apiKeyConfigured, model } = (await gateway.get('/chat/health')).body.data;
  assert.deepEqual([dshSource, apiKeyConfigured, model], ['env', true, 'default']);

  // This gateway is started without a key, so the refusal comes as a plain 503 reply.
  const keyless = await startGateway(t);
  const refused = await keyless.send('POST', '/chat', { message: '你好' });
  assert.deepEqual(refused, {
    status: 503,
    body: { code: 4503, message: 'missing_api_key（未配置 DEEPSEEK_API_KEY）' },
  });
  assert.equal((await keyless.get('/chat/health')).body.data.dshSource, '', 'no agent runtime is installed there');
});
