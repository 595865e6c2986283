/*
 * Writes session files as the agent runtime would, imports them into both kinds of storage and
 * checks what is added, skipped or left alone. Most scenarios import repeatedly, because the
 * outcome depends on what earlier runs left in the store: the size and time of each file, the id
 * of the last imported message and the time of the last run. Appending to a file changes its size,
 * which makes the next import read it again.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { zstdCompressSync } from 'node:zlib';
import { tempDir } from '#tests/support';
import { type ChatStore, closeChatStore, openChatStore } from './index.ts';

const S = 'session-0000abcd';
const HEADER = { type: 'session', id: S, createdAt: 1000, cwd: '/w' };
const title = { type: 'session/title', data: { title: '水泵  巡检' } };
const user = (text: string) => ({ type: 'user/message', data: { content: [{ type: 'text', text }] } });
/**
 * With an empty text only the tool call is left, and such a step counts as nothing said.
 */
const agent = (text: string) => ({
  type: 'assistant/message',
  data: { message: { content: [{ type: 'tool_use' }, ...(text ? [{ type: 'text', text }] : [])] } },
});

/** Appends to a session file as the agent runtime does, one compressed frame a write. */
function write(dir: string, id: string, lines: object[]): void {
  // The import looks two levels down, for a working folder and then a session folder, and takes
  // the file whose name starts with "session.".
  const folder = path.join(dir, '--w--', id);
  fs.mkdirSync(folder, { recursive: true });
  const text = lines.map((line) => `${JSON.stringify(line)}\n`).join('');
  fs.appendFileSync(path.join(folder, 'session.v4.jsonl.zstd'), zstdCompressSync(text));
}

function inBoth(name: string, run: (store: ChatStore, dir: string, t: TestContext) => Promise<void>): void {
  for (const backend of ['sqlite', 'jsonl'] as const) {
    test(`${name} (${backend})`, async (t) => {
      t.after(closeChatStore);
      const folder = tempDir(t);
      await run(await openChatStore({ backend, file: path.join(folder, 'chat.db') }), path.join(folder, 'sessions'), t);
    });
  }
}

const texts = async (store: ChatStore) => (await store.getMessages(S)).map((message) => [message.text, message.at]);

inBoth('a session of before is taken over once, and what came since is added', async (store, dir) => {
  // The sessions folder does not exist yet, so the import returns before it notes a run;
  // alreadyDone is still false in the next one.
  assert.equal((await store.importDshSessions({ dir })).scanned, 0);
  write(dir, S, [HEADER, title, user('看看'), agent(''), agent('两台')]);
  const first = await store.importDshSessions({ dir, now: 77 });
  assert.deepEqual(first, {
    dir,
    scanned: 1,
    imported: 1,
    skipped: 0,
    messages: 2,
    newMessages: 2,
    alreadyDone: false,
  });
  const session = await store.getSession(S);
  assert.deepEqual([session?.title, session?.source, session?.createdAt], ['水泵 巡检', 'dsh', 1000]);
  assert.equal((await store.info()).importDoneAt, 77);

  const again = await store.importDshSessions({ dir });
  assert.deepEqual([again.skipped, again.newMessages, again.alreadyDone], [1, 0, true]);
  // The file now tells four messages and two are stored, so reading goes on at the third. The
  // forced import finds all four stored and adds none.
  write(dir, S, [user('再看'), agent('都好')]);
  assert.equal((await store.importDshSessions({ dir })).newMessages, 2);
  assert.equal((await store.importDshSessions({ dir, force: true })).newMessages, 0);
  // Messages in the file get times counted up from the session's start: 1000 + 0 + 0 + 1 is 1001
  // for the first, 1000 + 2 + 0 + 1 is 1003 for the first of the second import.
  assert.deepEqual(await texts(store), [
    ['看看', 1001],
    ['两台', 1002],
    ['再看', 1003],
    ['都好', 1004],
  ]);
});

inBoth('nothing is added to a session that turns have written', async (store, dir) => {
  write(dir, S, [HEADER, user('看看')]);
  await store.importDshSessions({ dir });
  const turn = async (question: string, answer: string) => {
    await store.appendMessage({ sessionId: S, role: 'user', text: question, at: 5000 });
    await store.appendMessage({ sessionId: S, role: 'assistant', text: answer, at: 5000 });
  };
  await turn('再看', '都好');
  // Six messages are now in the file and three in the store, so going by place alone would add the
  // last three. But the last stored message is not the one imported last, which stops the import
  // from adding any.
  write(dir, S, [user('再看\n\n【附件1】…'), agent('都'), agent('都好'), user('中断的一轮'), agent('半')]);
  const result = await store.importDshSessions({ dir });
  assert.deepEqual([result.imported, result.newMessages], [1, 0]);
  assert.deepEqual(
    (await texts(store)).map(([text]) => text),
    ['看看', '再看', '都好'],
  );
  // With no message left in the store the import starts from the beginning again and takes all
  // seven.
  await store.deleteSession(S);
  write(dir, S, [user('以后')]);
  assert.equal((await store.importDshSessions({ dir })).newMessages, 7);
});

inBoth('a stored session keeps its own particulars, and odd files do no harm', async (store, dir) => {
  await store.upsertSession({ id: S, title: 'mine', appId: 'app', at: 500 });
  write(dir, S, [HEADER, title, user('看看')]);
  write(dir, 'no-header', [user('x'.repeat(50))]);
  write(dir, 'session-child', [{ ...HEADER, id: 'session-child', parentSession: S }, user('a task')]);
  fs.mkdirSync(path.join(dir, '--w--', 'empty'));
  // A folder with the name of a session file is found and counted, but reading it fails. The empty
  // folder before it holds no such file and is not even scanned.
  fs.mkdirSync(path.join(dir, '--w--', 'unreadable', 'session.v4'), { recursive: true });
  const result = await store.importDshSessions({ dir });
  assert.deepEqual([result.scanned, result.imported, result.skipped], [4, 2, 2]);
  const session = await store.getSession(S);
  assert.deepEqual([session?.title, session?.appId, session?.source, session?.cwd], ['mine', 'app', 'local', '/w']);
  assert.equal((await store.getSession('no-header'))?.title, 'x'.repeat(40));
  assert.equal(await store.getSession('session-child'), null);
  // Three files are unchanged, the sub-agent's among them, since it was marked as looked at. The
  // unreadable one got no mark and fails again.
  assert.equal((await store.importDshSessions({ dir })).skipped, 4);
});

inBoth('a session that a killed turn left is taken over once somebody has spoken in it', async (store, dir) => {
  write(dir, 'session-old', [{ ...HEADER, id: 'session-old' }]);
  // Without an earlier run the limit is this run's own time: 1000 is not after 2000, so even an
  // empty session is taken over.
  await store.importDshSessions({ dir, now: 2000 });
  assert.equal((await store.getSession('session-old'))?.title, '（空会话）');
  write(dir, S, [{ ...HEADER, createdAt: 3000 }]);
  // The session began at 3000, after the last run at 2000, and nobody has spoken, so it may be a
  // turn just starting.
  assert.equal((await store.importDshSessions({ dir, now: 4000 })).skipped, 2);
  // The last run is now 4000, so the session would no longer count as new; only the mark on its
  // unchanged file keeps it out.
  assert.equal((await store.importDshSessions({ dir, now: 5000 })).skipped, 2);
  assert.equal(await store.getSession(S), null);
  write(dir, S, [user('看看')]);
  await store.importDshSessions({ dir });
  assert.equal((await store.getSession(S))?.title, '看看');
});
