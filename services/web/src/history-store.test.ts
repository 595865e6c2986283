/*
 * Runs the history store against real files in temporary folders, and checks that both backends
 * give the same results for the same calls. Shared cases go through one helper that repeats them
 * for SQLite and for the log. The rest deal with one backend or with the functions around the
 * store: a damaged log, the fall back from a broken database, and the rules for ids and titles.
 * The fallback case works through the process-wide store and the environment, so it closes that
 * store when it ends.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { setEnv, tempDir } from '#tests/support';
import {
  closeHistoryStore,
  HistoryStore,
  isValidSessionId,
  newSessionId,
  openHistoryStore,
  sqliteAvailable,
  titleFromText,
  tryHistoryStore,
} from './history-store.ts';

const BACKENDS = ['sqlite', 'jsonl'] as const;

/** Does the same with each way of keeping conversations. */
function withEach(name: string, check: (t: TestContext, open: () => HistoryStore) => Promise<void>): void {
  for (const backend of BACKENDS) {
    test(`${name} (${backend})`, (t) => {
      const dir = tempDir(t);
      const open = () => {
        // A second call gives a new store on the same folder, which shares no memory with the
        // first. What it returns must have come from the file.
        const store = new HistoryStore(backend, dir);
        t.after(() => store.close());
        return store;
      };
      return check(t, open);
    });
  }
}

withEach('a conversation reads the same after a restart', async (_t, open) => {
  const store = open();
  assert.deepEqual(await store.appendMessage({ sessionId: 'wc-1', role: 'user', text: '一号泵？', at: 1000 }), {
    id: 'wc-1',
    seq: 1,
  });
  await store.setTitleIfEmpty('wc-1', '泵');
  // The first title stays, and a title that is already there counts as success without a change.
  assert.deepEqual(await store.setTitleIfEmpty('wc-1', '另一个'), { ok: true, changed: false });
  const failed = { sessionId: 'wc-1', role: 'assistant', status: 'failed', error: '超时', at: 3000 };
  assert.equal((await store.appendMessage(failed)).seq, 2);
  // This message is older than the one before it, 2000 against 3000. It still gets number 3 and is
  // read last, and updatedAt stays at 3000.
  await store.appendMessage({ sessionId: 'wc-1', role: 'assistant', text: '在运行', model: 'm', at: 2000 });
  await store.createSession({ id: 'wc-2', title: '风机', at: 2500 });
  assert.equal((await store.createSession({ id: 'wc-1', title: '第二次' })).title, '泵');
  await store.close();

  const again = open();
  assert.deepEqual(await again.getSession('wc-1'), {
    id: 'wc-1',
    title: '泵',
    createdAt: 1000,
    updatedAt: 3000,
    messages: [
      { role: 'user', text: '一号泵？', at: 1000 },
      { role: 'assistant', text: '', at: 3000, status: 'failed', error: '超时' },
      { role: 'assistant', text: '在运行', at: 2000, model: 'm' },
    ],
  });
  // wc-1 was changed last at 3000 and wc-2 at 2500, hence this order.
  const list = await again.listSessions();
  assert.deepEqual(
    list.map(({ id, messageCount }) => [id, messageCount]),
    [
      ['wc-1', 3],
      ['wc-2', 0],
    ],
  );
  assert.deepEqual(await again.renameSession('wc-2', ' 二号风机 '), { ok: true, id: 'wc-2', title: '二号风机' });
  // Renaming stamps the present time, which is far later than 3000, so wc-2 moves to the front.
  assert.equal((await again.listSessions({ limit: 1 }))[0]?.id, 'wc-2');
  assert.deepEqual(await again.deleteSession('wc-1'), { deleted: true });
  assert.deepEqual(await again.deleteSession('wc-1'), { deleted: false });
  const { sessions, messages, degraded } = await again.info();
  // The three messages of wc-1 are gone along with it, and wc-2 never had one.
  assert.deepEqual([sessions, messages, degraded], [1, 0, false]);
});

withEach('what makes no sense is refused', async (_t, open) => {
  const store = open();
  await assert.rejects(store.appendMessage({ sessionId: ' ', role: 'user' }), /session_id_required/);
  await assert.rejects(store.appendMessage({ sessionId: 'wc-1', role: 'tool' }), /bad_role: tool/);
  await assert.rejects(store.createSession({ id: '' }), /session_id_required/);
  // The title is checked before the conversation is looked up, so a blank one gives this reason
  // although wc-1 doesn't exist.
  assert.deepEqual(await store.renameSession('wc-1', ' '), { ok: false, reason: 'title_required' });
  assert.deepEqual(await store.renameSession('wc-1', '泵'), { ok: false, reason: 'not_found' });
  // None of the refused calls may leave a conversation behind.
  assert.equal(await store.getSession('wc-1'), null);
});

withEach('only the latest messages of a long conversation are read', async (_t, open) => {
  const store = open();
  // Two more than the limit of 500, so messages 1 and 2 drop out and the rest keep their order.
  for (let n = 1; n <= 502; n++) await store.appendMessage({ sessionId: 'wc-1', role: 'user', text: String(n) });
  const texts = (await store.getSession('wc-1'))!.messages.map(({ text }) => text);
  assert.deepEqual([texts.length, texts[0], texts.at(-1)], [500, '3', '502']);
});

test('a line that a crash cut off costs no other message', async (t) => {
  const dir = tempDir(t);
  const store = new HistoryStore('jsonl', dir);
  await store.appendMessage({ sessionId: 'wc-1', role: 'user', text: 'a' });
  // Half a record without a line break at its end. The next append must not run into it, or 'b'
  // would be lost as well.
  fs.appendFileSync(path.join(dir, 'web-chat.jsonl'), '{"op":"msg","sessionId":"wc-1","te');
  await store.appendMessage({ sessionId: 'wc-1', role: 'user', text: 'b' });
  const again = await new HistoryStore('jsonl', dir).getSession('wc-1');
  assert.deepEqual(
    again?.messages.map(({ text }) => text),
    ['a', 'b'],
  );
});

test('a database that can’t be opened gives way to the log; without either the next caller tries again', async (t) => {
  const dir = path.join(tempDir(t), 'chat');
  setEnv(t, { WEB_DATA_DIR: dir, WEB_CHAT_STORE_BACKEND: undefined });
  t.after(closeHistoryStore);
  const warnings = t.mock.method(console, 'warn', () => {}).mock;
  // With a file in place of the folder neither the database nor the log can be created, so the
  // caller gets null.
  fs.writeFileSync(dir, 'a file where the folder should be');
  assert.equal(await tryHistoryStore('列表'), null);
  assert.match(String(warnings.calls.at(-1)?.arguments[0]), /^\[davudov-web\] 历史库不可用（列表）：/);

  fs.rmSync(dir);
  fs.mkdirSync(dir);
  // The folder is usable now, but the database file holds plain text. SQLite notices at the first
  // statement, and the log takes over.
  fs.writeFileSync(path.join(dir, 'web-chat.db'), 'this is no database at all'.repeat(200));
  const store = await openHistoryStore();
  // Later callers share the store that is already open.
  assert.equal(await openHistoryStore(), store);
  await store.appendMessage({ sessionId: 'wc-1', role: 'user', text: 'a' });
  const { backend, degraded, reason } = await store.info();
  assert.deepEqual([backend, degraded], ['jsonl', true]);
  assert.match(reason, /not a database/);
  assert.match(String(warnings.calls.at(-1)?.arguments[0]), /退化到 JSONL：.*web-chat\.jsonl$/);
  assert.equal(sqliteAvailable(), true);
  setEnv(t, { WEB_CHAT_STORE_BACKEND: 'JSONL' });
  assert.equal(sqliteAvailable(), false);
});

test('ids and titles', () => {
  assert.match(newSessionId(), /^wc-[0-9a-f]{12}$/);
  const ids = {
    'wc-1': true,
    abc: false,
    'a/bc': false,
    'a.bc': false,
    ['x'.repeat(64)]: true,
    ['x'.repeat(65)]: false,
  };
  for (const [id, valid] of Object.entries(ids)) assert.equal(isValidSessionId(id), valid, id);
  // Runs of white space become one space, and 24 characters fit without an ellipsis. The emoji
  // take two UTF-16 units each, so that case shows that the limit counts code points and cuts none
  // in half.
  const titles = {
    ' 一 \n 号泵 ': '一 号泵',
    ' ': '',
    ['泵'.repeat(24)]: '泵'.repeat(24),
    ['😀'.repeat(25)]: `${'😀'.repeat(24)}…`,
  };
  for (const [text, title] of Object.entries(titles)) assert.equal(titleFromText(text), title);
});
