/*
 * Follows turns from the request to the stored messages, mostly through faults: a dropped reader,
 * a killed gateway, a refusing database, a lost session, a failing agent. Scripted model replies
 * fix what is said and when, and the tests then compare the events, the rows of the session and
 * sometimes the prompt that the model got. The done event is sent before the final write, so a
 * test that reads the rows first waits for the stream to end or polls until they are there.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { readLines } from '#common';
import { read, startChat, storedMessages, textsOf } from '#tests/chat';
import { modelScript } from '#tests/doubles/model';
import { startGateway } from '#tests/gateway';
import { tempDir, until } from '#tests/support';

test('a reader that drops out takes the turn up again without losing or repeating an event', async (t) => {
  const { gateway, model } = await startChat(t);
  const message = `水泵怎么样 ${modelScript(['一', { held: 'left' }, '二', { held: 'back' }, '三'])}`;
  // The script travels in message, which the model gets; userText keeps it out of the stored
  // question checked below.
  const first = read(gateway, '/chat/stream', { message, userText: '水泵怎么样' });
  const { jobId } = await first.see('start');
  await first.see('text');
  first.leave();
  // The last sequence number seen is the bookmark: the second reader asks for what comes after it.
  const from = first.events.at(-1)!.seq;
  // Released only once the reader has left, so the turn has to go on by itself.
  model.release('left');

  const second = read(gateway, `/chat/jobs/${jobId}/events?from=${from}`);
  await second.see('text');
  model.release('back');
  const done = await second.see('done');
  await second.ended;
  const all = [...first.events, ...second.events];
  // Both readers' events together must be numbered 1, 2, 3 and so on. A gap would be a lost event,
  // a repeated number one that was sent twice.
  assert.deepEqual(
    all.map((event) => event.seq),
    all.map((_, i) => i + 1),
  );
  assert.equal(textsOf(all), '一二三');
  assert.deepEqual([done.ok, done.answer, done.error], [true, '一二三', null]);

  // The reader may hear done before the row is closed, so this polls until the status is ok.
  const messages = await until('the stored answer', async () => {
    const found = await storedMessages(gateway, done.sessionId);
    return found.at(-1)?.status === 'ok' ? found : null;
  });
  assert.deepEqual(
    messages.map(({ seq, role, text }) => [seq, role, text]),
    [
      [1, 'user', '水泵怎么样'],
      [2, 'assistant', '一二三'],
    ],
  );
  // The turn's id is the row id of its assistant message, which lets a page find the stored turn
  // later.
  assert.equal(done.turnId, String(messages[1]!.id));

  const next = read(gateway, '/chat/stream', { message: modelScript('又一'), sessionId: done.sessionId });
  assert.equal((await next.see('done')).sessionId, done.sessionId);
  assert.ok(JSON.stringify(model.requests.at(-1)!.body.messages).includes('一二三'), 'the agent remembers the session');
});

test("a gateway killed in a session's first turn loses neither the question nor the half answer", async (t) => {
  const { gateway } = await startChat(t);
  const question = { message: `全文 ${modelScript(['一半', { hang: true }])}`, userText: '水泵怎么样' };
  const turn = read(gateway, '/chat/stream', question);
  // Killing the gateway cuts this stream. Without a handler, the rejected promise would fail the
  // test.
  turn.ended.catch(() => {});
  const { sessionId } = await turn.see('session');
  // The answer is saved while it grows. Killing before the first save would leave no half answer
  // to find.
  await until('the half answer in the database', async () => (await storedMessages(gateway, sessionId))[1]?.text);
  await gateway.kill();

  const restarted = await gateway.restart();
  const [row] = (await restarted.get('/sessions')).body.data.sessions;
  // The title comes from userText, and running is null because no job outlives the process.
  assert.deepEqual([row.id, row.title, row.running], [sessionId, '水泵怎么样', null]);
  const { source, messages } = (await restarted.get(`/sessions/${sessionId}`)).body.data;
  const texts = messages.map((message: { text: string }) => message.text);
  assert.deepEqual([source, texts], ['db', ['水泵怎么样', '一半']]);
  const next = read(restarted, '/chat/stream', { message: modelScript('接着说'), sessionId });
  const { answer, sessionId: same } = await next.see('done');
  assert.deepEqual([answer, same], ['接着说', sessionId]);
});

test('what the database refuses during a turn is written once it can be', async (t) => {
  const { gateway } = await startChat(t);
  // A second connection to the gateway's own database. The timeout lets it wait up to five seconds
  // for a lock that the gateway holds.
  const db = new DatabaseSync(path.join(gateway.userData, 'chat/davudov-chat.db'), { timeout: 5000 });
  t.after(() => db.close());
  // Every insert into messages now fails, so the turn gets no assistant row: its turnId is empty,
  // yet the answer itself arrives with ok true.
  db.exec("CREATE TRIGGER full BEFORE INSERT ON messages BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  const turn = read(gateway, '/chat/stream', { message: modelScript('好'), userText: '问' });
  const { ok, sessionId, turnId } = await turn.see('done');
  assert.deepEqual([ok, turnId], [true, '']);
  // The trigger may go only after the closing write has been refused. Dropped earlier, it would
  // let that write succeed and the later retry would go untested.
  await until('the refusal', () => gateway.output.some((line) => line.includes('会话落库(收尾)失败：disk full')));
  db.exec('DROP TRIGGER full');
  const stored = await until('the stored turn', async () => {
    const messages = await storedMessages(gateway, sessionId);
    return messages[1]?.status === 'ok' ? messages : null;
  });
  assert.deepEqual(
    stored.map(({ role, text }) => [role, text]),
    [
      ['user', '问'],
      ['assistant', '好'],
    ],
  );

  const next = read(gateway, '/chat/stream', { message: modelScript('又好'), sessionId });
  await next.see('text');
  // This takes the write lock, so the gateway cannot store the end of the turn. The done event
  // must arrive all the same; if it waited for the write, it could not come before the commit
  // below.
  db.exec('BEGIN IMMEDIATE');
  await next.see('done');
  db.exec('COMMIT');
  await next.ended;
  // Index 3 is the second turn's answer, after two rows of the first turn and one question.
  assert.equal((await storedMessages(gateway, sessionId))[3]!.text, '又好', 'an answer never waits for the database');
});

test('a turn whose session the agent lost moves to the new one with its messages and its goal', async (t) => {
  const { gateway } = await startChat(t);
  const lost = 'session-00000000-lost';
  // The goal hangs on the session id that the agent does not know, so it has to follow when the
  // turn gets a new one.
  await gateway.send('POST', `/sessions/${lost}/goal`, { objective: '省电' });
  const turn = read(gateway, '/chat/stream', { message: modelScript('重来'), userText: '问', sessionId: lost });
  const { sessionId, ok } = await turn.see('done');
  await turn.ended;
  assert.ok(ok && sessionId !== lost);
  assert.deepEqual(
    (await storedMessages(gateway, sessionId)).map(({ text }) => text),
    ['问', '重来'],
  );
  // The messages are moved and not copied: nothing stays under the old id.
  assert.deepEqual(await storedMessages(gateway, lost), []);
  assert.equal((await gateway.get(`/sessions/${sessionId}/goal`)).body.data.goal.objective, '省电');
});

test('a plan, a goal and a quote are told to the model and kept apart from the words', async (t) => {
  const { gateway, model } = await startChat(t);
  const turn = read(gateway, '/chat/stream', {
    message: `做计划 ${modelScript('一、看')}`,
    plan: true,
    goal: { goalId: 'g1', round: 2, objective: '省电' },
    quote: '第一行\r\n第二行',
    quoteRole: 'assistant',
  });
  const { plan, sessionId } = await turn.see('done');
  await turn.ended;
  assert.equal(plan, true);
  const texts = (await storedMessages(gateway, sessionId)).map(({ text }) => text);
  // The request has no userText, so the label made from the goal stands in for it. Marks are
  // stored in front of the text: goal g1 and round 2 for the question, the plan mark for the
  // answer. The title below shows the label without its mark.
  assert.deepEqual(texts, ['<!--davudov-goal:g1:2-->继续目标：省电', '<!--davudov-plan-->一、看']);
  assert.equal((await gateway.get('/sessions')).body.data.sessions[0].title, '继续目标：省电');
  const [audited] = readLines(path.join(gateway.install, 'var/audit/audit.jsonl'));
  assert.equal(audited!.capabilityId, 'chat.goal');
  // The messages are compared as JSON, hence the doubled backslashes. The quote comes before the
  // prompt, its \r\n becomes one line break, and each line gets its own "> ".
  const told = JSON.stringify(model.requests[0]!.body.messages);
  assert.ok(told.includes('用户在引用这条消息：\\n> 第一行\\n> 第二行\\n（引用的是助手此前的回答）\\n\\n做计划'), told);
});

test('a conflict over the sandbox lock is tried once more, and a failed turn is stored', async (t) => {
  const agent = path.join(tempDir(t), 'agent.mjs');
  // This agent reports a busy lock on stderr and exits with 1 each time, so the second try fails
  // too and the turn has to end.
  fs.writeFileSync(agent, 'process.stderr.write("dsh-acl-locks: busy"); process.exit(1);');
  const gateway = await startGateway(t, { DEEPSEEK_API_KEY: 'test-key', DAVUDOV_DSH_BIN: agent });
  const turn = read(gateway, '/chat/stream', { message: '你好', sessionId: 'session-0000000a' });
  const done = await turn.see('done');
  await turn.ended;
  assert.deepEqual([done.ok, done.error], [false, 'sandbox_lock']);
  // The agent prints no events, so this one comes from the gateway. Exactly one is expected, for
  // the single retry.
  assert.equal(turn.events.filter((event) => event.kind === 'thinking').length, 1);
  const [, stored] = await storedMessages(gateway, 'session-0000000a');
  assert.deepEqual([stored!.status, stored!.error], ['failed', 'sandbox_lock']);
});

test('a fault inside the gateway ends the turn and its job', async (t) => {
  const { gateway } = await startChat(t);
  const ledger = path.join(gateway.install, 'var/dataauth');
  fs.mkdirSync(path.dirname(ledger), { recursive: true });
  fs.writeFileSync(ledger, 'no folder'); // so that no data key can be issued
  const turn = read(gateway, '/chat/stream', { message: '你好', sessionId: 'session-0000000b' });
  // The start event is sent before the fault is met, so the page already knows its job when the
  // turn breaks off.
  const { jobId } = await turn.see('start');
  assert.equal((await turn.see('done')).error, 'internal_error');
  await turn.ended;
  // The two places use different words for the same end: the job says error, the stored message
  // says failed.
  assert.equal((await gateway.get(`/chat/jobs/${jobId}`)).body.data.job.status, 'error');
  assert.equal((await storedMessages(gateway, 'session-0000000b'))[1]!.status, 'failed');
});

test('the team of a turn is the same while it runs and when it is opened again', async (t) => {
  const { gateway } = await startChat(t);
  const task = { description: '查水泵', prompt: modelScript('水泵正常') };
  // The inner script is the subagent's prompt, so the subagent has its own reply and the main
  // agent says its words after the tool call.
  const turn = read(gateway, '/chat/stream', { message: modelScript({ tool: 'subagent', input: task }, '都好') });
  const { agents, sessionId, turnId } = await turn.see('done');
  await turn.ended;
  const team = await gateway.get(`/sessions/${sessionId}/turns/${turnId}/team`);
  // The first member of each list, live and reopened, must pass the same check.
  for (const [member] of [agents!, team.body.data.agents]) {
    assert.deepEqual([member.name, member.status, member.resultSummary], ['查水泵', 'done', '水泵正常']);
  }
});
