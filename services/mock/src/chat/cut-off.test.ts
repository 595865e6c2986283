/*
 * Checks that a turn broken off midway can be found again in the store. The first test calls
 * `listCutOff` directly on both store backends, with the agent runtime's session files written by
 * hand. The other two run a whole gateway: one is killed outright, so that only what was stored in
 * passing is left, and one is stopped in order, then restarted to go on with a chat.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { MessageStatus, SessionListRow } from '#contracts/sessions';
import { read, startChat, storedMessages } from '#tests/chat';
import { modelScript } from '#tests/doubles/model';
import { tempDir, until } from '#tests/support';
import { closeChatStore, INTERRUPTED_TEXT, openChatStore, PENDING_PREFIX } from '../store/index.ts';
import { listCutOff } from './cut-off.ts';

for (const backend of ['sqlite', 'jsonl'] as const) {
  test(`a question whose new session never got its name is found again (${backend})`, async (t) => {
    t.after(closeChatStore);
    const folder = tempDir(t);
    const dir = path.join(folder, 'sessions');
    const store = await openChatStore({ backend, file: path.join(folder, 'chat.db') });
    const ask = async (text: string, status: MessageStatus, error = '') => {
      // Prefix plus text gives each question a pending session of its own. All are asked at 5000,
      // the time that the `createdAt` values below are measured against.
      const sessionId = PENDING_PREFIX + text;
      await store.appendMessage({ sessionId, role: 'user', text, at: 5000 });
      await store.appendMessage({ sessionId, role: 'assistant', status, error, at: 5000 });
    };
    /** As the agent runtime leaves it when its gateway is killed. */
    const begin = (id: string, createdAt: number, ...said: string[]) => {
      const messages = said.map((text) => ({ type: 'user/message', data: { content: [{ type: 'text', text }] } }));
      const lines = [{ type: 'session', id, createdAt }, ...messages].map((line) => JSON.stringify(line));
      fs.mkdirSync(path.join(dir, 'w', id), { recursive: true });
      fs.writeFileSync(path.join(dir, 'w', id, 'session.v1.jsonl'), lines.join('\n'));
    };
    // Without a comparator the pairs sort as strings by code unit, hence the order 巡, 排, 还 in the
    // expected list.
    const titles = async () => (await store.listSessions()).map(({ id, title }) => [title, id]).sort();

    await ask('<!--davudov-schedule-->巡检水泵', 'failed', INTERRUPTED_TEXT);
    await ask('排队的', 'running');
    await ask('没装好', 'failed', 'dsh_not_found');
    // Only the first question counts: its answer carries INTERRUPTED_TEXT. The running one needs
    // `alone`, and `dsh_not_found` is an ordinary failure that stays pending to the end.
    assert.equal(await listCutOff(store, { dir, alone: false }), 1, 'what runs may be the turn of another gateway');
    const [[title, id]] = (await titles()) as [[string, string]];
    assert.equal(title, '巡检水泵');
    assert.match(id, /^session-[0-9a-f-]{36}$/);

    // Holds the same text but began at 4000, before the question, so it must not be matched.
    begin('session-earlier', 4000, '排队的');
    begin('session-silent', 5001);
    begin('session-its-own', 5002, '上文\n\n排队的');
    // Both later sessions qualify, yet `session-its-own` wins over the older `session-silent`
    // because its first message contains the question.
    assert.equal(await listCutOff(store, { dir, alone: true }), 1);
    await ask('还没说出口', 'running');
    // `session-its-own` has stored messages by now and drops out, which leaves the session without
    // any message.
    assert.equal(await listCutOff(store, { dir, alone: true }), 1);
    assert.deepEqual(await titles(), [
      ['巡检水泵', id],
      ['排队的', 'session-its-own'],
      ['还没说出口', 'session-silent'],
    ]);
    assert.equal((await store.getMessages('session-its-own')).length, 2);
    assert.equal(await listCutOff(store, { dir, alone: true }), 0);
  });
}

test('a gateway that is killed leaves what a running turn has done', async (t) => {
  const { gateway } = await startChat(t);
  const write = { tool: 'write', input: { file_path: '水泵.md', content: '# 水泵' } };
  const turn = read(gateway, '/chat/stream', { message: modelScript(write, [{ hang: true }]) });
  // The stream may break when the gateway dies; with no handler the rejection would fail the test.
  turn.ended.catch(() => {});
  const { sessionId } = await turn.see('session');
  const steps = async () =>
    (await storedMessages(gateway, sessionId))[1]?.trace.map(({ name, status }) => [name, status]);
  // Finished steps are saved on a timer of three seconds, so a kill before this point could lose
  // the write.
  await until('the stored step', async () => (await steps())?.length);
  await gateway.kill();
  assert.deepEqual(await steps(), [['write', 'completed']]);
});

test('an orderly stop keeps what the running turns have said, and the question that still waited', async (t) => {
  const { gateway } = await startChat(t);
  const running = read(gateway, '/chat/stream', { message: modelScript(['一半', { hang: true }]), userText: '水泵' });
  await running.see('text');
  const waiting = read(gateway, '/chat/stream', { message: modelScript('不该说'), userText: '风机' });
  // The notice that it has to queue proves that the second turn has not started when the gateway
  // stops.
  await waiting.see('thinking');
  const { sessionId } = await running.see('session');
  for (const { ended } of [running, waiting]) ended.catch(() => {});
  assert.equal(await gateway.stop(), 0);
  const [, answer] = await storedMessages(gateway, sessionId);
  assert.deepEqual([answer!.text, answer!.status, answer!.error], ['一半', 'failed', INTERRUPTED_TEXT]);

  const again = await gateway.restart();
  const listed = async () => {
    const { sessions } = (await again.get('/sessions')).body.data;
    return sessions.sort((a: SessionListRow, b: SessionListRow) => a.title.localeCompare(b.title, 'zh'));
  };
  const counts = (rows: SessionListRow[]) => rows.map(({ title, userCount }) => `${title} ${userCount}`);
  const before = await listed();
  assert.deepEqual(counts(before), ['风机 1', '水泵 1']);
  // The agent never heard of this session: its question goes along to the one that the next turn begins.
  const next = read(again, '/chat/stream', {
    message: modelScript('转了'),
    userText: '风机呢',
    sessionId: before[0].id,
  });
  await next.see('done');
  await next.ended;
  // The stored answer was empty, so the whole session moves to the new id: 1 question and 1 more
  // make 2, with no second 风机 row.
  assert.deepEqual(counts(await listed()), ['风机 2', '水泵 1']);
});
