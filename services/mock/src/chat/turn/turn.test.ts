import assert from 'node:assert/strict';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { codeRoot } from '#common';
import type { ChatStreamEvent } from '#contracts/chat';
import type { MessageRow } from '#contracts/sessions';
import { modelScript, type ScriptedModel, startModel } from '#doubles/model';
import { startGateway, type TestGateway } from '../../../../../tests/gateway.ts';
import { until } from '../../../../../tests/support.ts';
import { openChatStore } from '../../store/index.ts';

async function startChat(t: TestContext): Promise<{ gateway: TestGateway; model: ScriptedModel }> {
  const model = await startModel(t);
  const gateway = await startGateway(t, {
    DEEPSEEK_API_KEY: 'test-key',
    DEEPSEEK_BASE_URL: model.url,
    DAVUDOV_DSH_BIN: path.join(codeRoot, 'apps/agent/main.mjs'),
  });
  return { gateway, model };
}

interface Reader {
  events: ChatStreamEvent[];
  /** The first event of a kind, waited for. */
  see<K extends ChatStreamEvent['kind']>(kind: K): Promise<Extract<ChatStreamEvent, { kind: K }>>;
  leave(): void;
  ended: Promise<void>;
}

function read(gateway: TestGateway, target: string, body?: object): Reader {
  const events: ChatStreamEvent[] = [];
  const leaving = new AbortController();
  const ended = (async () => {
    const reply = await fetch(gateway.url + target, {
      method: body ? 'POST' : 'GET',
      headers: { 'content-type': 'application/json' },
      body: body && JSON.stringify(body),
      signal: leaving.signal,
    });
    assert.equal(reply.headers.get('content-type'), 'text/event-stream; charset=utf-8');
    let rest = '';
    for await (const piece of reply.body!.pipeThrough(new TextDecoderStream())) {
      const frames = (rest + piece).split('\n\n');
      rest = frames.pop()!;
      for (const frame of frames) if (frame.startsWith('data: ')) events.push(JSON.parse(frame.slice(6)));
    }
  })().catch((error) => {
    if (!leaving.signal.aborted) throw error;
  });
  return {
    events,
    ended,
    leave: () => leaving.abort(),
    see: (kind) => until(`an event of kind ${kind}`, () => events.find((event) => event.kind === kind) as never),
  };
}

const textsOf = (events: ChatStreamEvent[]) =>
  events.flatMap((event) => (event.kind === 'text' ? [event.text] : [])).join('');

async function storedMessages(gateway: TestGateway, sessionId: string): Promise<MessageRow[]> {
  const store = await openChatStore({ file: path.join(gateway.userData, 'chat/davudov-chat.db') });
  return store.getMessages(sessionId);
}

test('a reader that drops out takes the turn up again without losing or repeating an event', async (t) => {
  const { gateway, model } = await startChat(t);
  const message = `水泵怎么样 ${modelScript(['一', { wait: 300 }, '二', { wait: 300 }, '三'])}`;
  const first = read(gateway, '/chat/stream', { message, userText: '水泵怎么样' });
  const { jobId } = await first.see('start');
  await first.see('text');
  first.leave();
  const from = first.events.at(-1)!.seq;

  const second = read(gateway, `/chat/jobs/${jobId}/events?from=${from}`);
  const done = await second.see('done');
  await second.ended;
  const all = [...first.events, ...second.events];
  assert.deepEqual(
    all.map((event) => event.seq),
    all.map((_, i) => i + 1),
  );
  assert.equal(textsOf(all), '一二三');
  assert.deepEqual([done.ok, done.answer, done.error], [true, '一二三', null]);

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
  assert.equal(done.turnId, String(messages[1]!.id));

  const next = read(gateway, '/chat/stream', { message: modelScript('又一'), sessionId: done.sessionId });
  assert.equal((await next.see('done')).sessionId, done.sessionId);
  assert.ok(JSON.stringify(model.requests.at(-1)!.body.messages).includes('一二三'), 'the agent remembers the session');
});

test('a request is refused by its first fault, before anything is stored', async (t) => {
  const { gateway } = await startChat(t);
  const message = '你好';
  const cases: [object, string, string | undefined][] = [
    [{ message: '  ' }, 'message_required', undefined],
    [{ message, mode: 'loud', quote: 1 }, 'bad_mode', '未知模式：loud'],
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
  assert.equal((await gateway.send('POST', '/chat', { message: '长'.repeat(2001) })).body.message, 'message_too_long');
  assert.deepEqual((await gateway.get('/chat/jobs/latest')).body.data, { job: null });
});

test('the agent asks the user, who answers while the turn runs', async (t) => {
  const { gateway } = await startChat(t);
  const turn = read(gateway, '/chat/stream', { message: modelScript([{ wait: 1500 }, '好']) });
  const { jobId } = await turn.see('start');
  const question = { question: '开哪台泵？', options: [{ label: '一号' }, { label: '二号' }] };
  const asked = await gateway.send('POST', `/chat/jobs/${jobId}/ask`, question);
  const { id: qid } = asked.body.data.question;
  assert.deepEqual((await turn.see('ask')).question, asked.body.data.question);
  const again = await gateway.send('POST', `/chat/jobs/${jobId}/ask`, question);
  assert.deepEqual(
    [again.status, again.body.message, again.body.data.question.id],
    [409, 'question_already_pending', qid],
  );
  const poll = await gateway.get(`/chat/jobs/${jobId}/ask/${qid}?wait=0.1`);
  assert.deepEqual([poll.status, poll.body.data.result.status], [202, 'waiting']);
  assert.equal((await gateway.get(`/chat/jobs/${jobId}`)).body.data.job.phase, 'waiting_user');

  const answer = gateway.get(`/chat/jobs/${jobId}/ask/${qid}?wait=20`);
  const unclear = await gateway.send('POST', `/chat/jobs/${jobId}/answer`, { qid, optionIndexes: [3] });
  assert.deepEqual([unclear.status, unclear.body.message], [400, 'answer_required']);
  assert.equal((await gateway.send('POST', `/chat/jobs/${jobId}/answer`, { qid, optionIndexes: [2] })).status, 200);
  assert.deepEqual((await answer).body.data.result, { qid, status: 'answered', selected: [2], text: '', reason: '' });
  assert.deepEqual((await turn.see('ask_done')).selected, [2]);
  const late = await gateway.send('POST', `/chat/jobs/${jobId}/skip`, { qid });
  assert.deepEqual([late.status, late.body.message], [409, 'question_already_answered']);
  assert.deepEqual((await gateway.get(`/chat/jobs/${jobId}/ask/q_x`)).body, {
    code: 4404,
    message: 'question_not_found',
  });
  assert.deepEqual((await gateway.get('/chat/jobs/job_x/events')).body, { code: 4404, message: 'job_not_found' });
  assert.equal((await turn.see('done')).ok, true);
});

test('cancelling stops one turn, also before its session has a name, and keeps what it had said', async (t) => {
  const { gateway, model } = await startChat(t);
  const first = read(gateway, '/chat/stream', { message: modelScript(['一半', { hang: true }]) });
  const { jobId } = await first.see('start');
  // The first turns of new sessions run one after another, so this one waits.
  const queued = read(gateway, '/chat/stream', { message: modelScript('不该说') });
  const queuedId = (await queued.see('start')).jobId;
  await first.see('text');
  const asked = model.requests.length;

  const cancelQueued = await gateway.send('POST', `/chat/jobs/${queuedId}/cancel`);
  assert.deepEqual([cancelQueued.body.data.wasRunning, cancelQueued.body.data.job.status], [true, 'cancelled']);
  assert.equal((await gateway.get(`/chat/jobs/${jobId}`)).body.data.job.status, 'running');
  const cancel = (await gateway.send('POST', `/chat/jobs/${jobId}/cancel`)).body.data;
  assert.deepEqual([cancel.wasRunning, cancel.stopped], [true, true]);
  const again = (await gateway.send('POST', `/chat/jobs/${jobId}/cancel`)).body.data;
  assert.deepEqual([again.wasRunning, again.stopped, again.job.status], [false, false, 'cancelled']);

  const done = await first.see('done');
  assert.deepEqual([done.ok, done.error, done.answer], [false, 'cancelled', '一半']);
  assert.equal((await queued.see('done')).error, 'cancelled');
  await Promise.all([first.ended, queued.ended]);
  assert.equal(model.requests.length, asked, 'a cancelled turn never reaches the model');
  const [, stored] = await storedMessages(gateway, done.sessionId);
  assert.deepEqual([stored!.status, stored!.error, stored!.text], ['cancelled', 'cancelled', '一半']);
});

test('a gateway that is killed in the middle of a turn keeps the history', async (t) => {
  const { gateway } = await startChat(t);
  const first = read(gateway, '/chat/stream', { message: `一 ${modelScript('一答')}`, userText: '一' });
  const { sessionId } = await first.see('done');
  await first.ended;
  const second = read(gateway, '/chat/stream', {
    message: modelScript(['二', { hang: true }]),
    userText: '二',
    sessionId,
  });
  second.ended.catch(() => {});
  await second.see('text');
  await gateway.kill();

  const restarted = await gateway.restart();
  const messages = await storedMessages(gateway, sessionId);
  assert.deepEqual(
    messages.map(({ text, status }) => [text, status]),
    [
      ['一', 'ok'],
      ['一答', 'ok'],
      ['二', 'ok'],
      ['', 'running'],
    ],
  );
  const third = read(restarted, '/chat/stream', { message: modelScript('三答'), sessionId });
  assert.equal((await third.see('done')).answer, '三答');
});

test('the same new question sent twice is one turn', async (t) => {
  const { gateway, model } = await startChat(t);
  const message = modelScript([{ wait: 200 }, '一']);
  const [one, two] = [read(gateway, '/chat/stream', { message }), read(gateway, '/chat/stream', { message })];
  await Promise.all([one.ended, two.ended]);
  assert.deepEqual(one.events, two.events);
  assert.equal(model.requests.length, 1);
});
