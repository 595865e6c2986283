/*
 * Checks what opening a chat store does when the file, the log or the place is not as expected.
 * The tests work in temporary folders and use closeChatStore followed by openChatStore as a
 * restart, because an open store is otherwise handed out again from memory. Warnings are caught,
 * so that some tests can check their wording.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type TestContext, test } from 'node:test';
import { setEnv, tempDir } from '#tests/support';
import { closeChatStore, openChatStore, tryChatStore } from './index.ts';

/**
 * The returned array goes on filling while the test runs. Closing afterwards also clears the
 * remembered failure, which would otherwise make openings in the next test fail.
 */
function quiet(t: TestContext): string[] {
  const warnings: string[] = [];
  t.mock.method(console, 'warn', (text: string) => warnings.push(text));
  t.after(closeChatStore);
  return warnings;
}

test('a file that is no database is left alone, and a log takes its place', async (t) => {
  const warnings = quiet(t);
  const file = path.join(tempDir(t), 'chat.db');
  fs.writeFileSync(file, 'this is no database, only a text that is long enough to be read as one');
  const store = await openChatStore({ file });
  await store.upsertSession({ id: 's', title: 'kept' });
  const info = await store.info();
  const log = path.join(path.dirname(file), 'davudov-chat.jsonl');
  assert.deepEqual([info.backend, info.requestedBackend, info.degraded, info.file], ['jsonl', 'sqlite', true, log]);
  assert.match(warnings[0] ?? '', /会话库 SQLite 打不开（.+），退化到 JSONL 后端：/);
  assert.match(fs.readFileSync(file, 'utf8'), /^this is no database/);
});

test('a log is never written into a database, whatever its name', async (t) => {
  quiet(t);
  // The name looks like a log, but no backend is named below, so a database is created under it.
  const file = path.join(tempDir(t), 'chat.jsonl');
  await (await openChatStore({ file })).upsertSession({ id: 'in-database' });
  // Open stores are kept by backend and path, so this is a second store and not the one above.
  const log = await openChatStore({ file, backend: 'jsonl' });
  await log.upsertSession({ id: 'in-log' });
  assert.notEqual((await log.info()).file, file);
  await closeChatStore();
  assert.equal((await (await openChatStore({ file })).listSessions())[0]?.id, 'in-database');
});

test('a brief lock at the start does not hide the history', async (t) => {
  quiet(t);
  const file = path.join(tempDir(t), 'chat.db');
  await (await openChatStore({ file })).upsertSession({ id: 's' });
  await closeChatStore();
  // In exclusive locking mode SQLite keeps the lock after the COMMIT until the connection closes,
  // here about 300 ms later.
  const hold = `
    const db = new (require('node:sqlite').DatabaseSync)(${JSON.stringify(file)});
    db.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE; UPDATE sessions SET title = 1; COMMIT');
    console.log('locked');
    setTimeout(() => db.close(), 300);`;
  const holder = spawn(process.execPath, ['-e', hold], { stdio: ['ignore', 'pipe', 'inherit'] });
  // Waiting for the output makes sure that the lock is held before the store is opened.
  await once(holder.stdout, 'data');
  const info = await (await openChatStore({ file })).info();
  assert.deepEqual([info.backend, info.sessions], ['sqlite', 1]);
});

test('a database of an earlier version gets its new columns', async (t) => {
  quiet(t);
  const file = path.join(tempDir(t), 'chat.db');
  // This table has no columns for artifacts and trace, and its attachments hold an object where a
  // list is expected, which has to read as an empty list.
  const db = new DatabaseSync(file);
  db.exec(`CREATE TABLE messages (id INTEGER PRIMARY KEY AUTOINCREMENT, session_id TEXT NOT NULL, seq INTEGER NOT NULL,
    role TEXT NOT NULL, text TEXT NOT NULL DEFAULT '', status TEXT NOT NULL DEFAULT 'ok', error TEXT, model TEXT,
    tokens_in INTEGER, tokens_out INTEGER, attachments TEXT, created_at INTEGER NOT NULL, UNIQUE (session_id, seq));
    INSERT INTO messages (session_id, seq, role, text, attachments, created_at) VALUES ('s', 1, 'user', 'hi', '{}', 1)`);
  db.close();
  const store = await openChatStore({ file });
  const [message] = await store.getMessages('s');
  assert.deepEqual([message?.text, message?.attachments, message?.artifacts, message?.trace], ['hi', [], [], []]);
  assert.equal(await store.setMessageArtifacts(message!.id, [{ id: 'a_1_1' } as never]), true);
});

test('a line that a power loss cut off costs only itself', async (t) => {
  quiet(t);
  const file = path.join(tempDir(t), 'chat.jsonl');
  const options = { file, backend: 'jsonl' } as const;
  await (await openChatStore(options)).renameSession('one', 'One');
  await closeChatStore();
  // The fragment has no line end, so the next record must not be joined to it, or both would be
  // lost.
  fs.appendFileSync(file, '{"op":"rename","id":"to');
  await (await openChatStore(options)).renameSession('two', 'Two');
  await closeChatStore();
  const titles = (await (await openChatStore(options)).listSessions()).map((session) => session.title);
  assert.deepEqual(titles.sort(), ['One', 'Two']);
});

test('a store that cannot be opened is not tried again at once', async (t) => {
  const warnings = quiet(t);
  const folder = tempDir(t);
  const blocked = path.join(folder, 'file');
  // A plain file stands where the database's folder should be, so the opening fails.
  fs.writeFileSync(blocked, '');
  setEnv(t, { DAVUDOV_CHAT_DB: path.join(blocked, 'chat.db'), DAVUDOV_CHAT_STORE_BACKEND: undefined });
  assert.equal(await tryChatStore('/sessions'), null);
  assert.match(warnings.at(-1) ?? '', /^\[davudov\] 会话库不可用（\/sessions）：/);
  fs.rmSync(blocked);
  // The obstacle is gone, yet the remembered failure still answers.
  assert.equal(await tryChatStore(), null);
  // Exactly 60 seconds are enough, since a failure is remembered only while its age is below
  // FAILURE_MEMORY_MS.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 60_000 });
  assert.ok(await tryChatStore());
});
