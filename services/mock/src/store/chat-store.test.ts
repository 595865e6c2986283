/*
 * Runs each scenario once on SQLite and once on the JSON lines log, through the same ChatStore
 * calls, so that callers cannot tell the two apart. When a scenario has passed, the wrapper takes
 * a snapshot, closes the store and takes another. The second snapshot opens the storage again,
 * because every operation does that when it has to, so each scenario also checks that what it
 * wrote is still there after a restart. Scenarios share the session id S, but each opens a
 * database file of its own.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { tempDir } from '#tests/support';
import {
  type ChatStore,
  closeChatStore,
  INTERRUPTED_TEXT,
  type MessageQuery,
  openChatStore,
  PENDING_PREFIX,
} from './index.ts';

/** Both kinds of storage must tell the same story, also after they were closed and opened again. */
function inBoth(name: string, run: (store: ChatStore, t: TestContext) => Promise<void>): void {
  for (const backend of ['sqlite', 'jsonl'] as const) {
    test(`${name} (${backend})`, async (t) => {
      const store = await openChatStore({ backend, file: path.join(tempDir(t), 'chat.db') });
      // Registered before the scenario runs, so the store is closed even when an assertion fails.
      t.after(closeChatStore);
      await run(store, t);
      const before = await everything(store);
      await store.close();
      assert.deepEqual(await everything(store), before);
    });
  }
}

/**
 * Starts from the listed sessions, so messages under an id that the list leaves out, such as a
 * pending one, are compared only through the counts in info.
 */
async function everything(store: ChatStore) {
  const sessions = await store.listSessions();
  const messages = await Promise.all(sessions.map((session) => store.getMessages(session.id)));
  return { sessions, messages, folders: await store.listFolders(), info: await store.info() };
}

const S = 'session-00000001';

inBoth('the first turn of a new session moves to the session once it has its id', async (store) => {
  const pending = `${PENDING_PREFIX}job_1`;
  await store.appendMessage({ sessionId: pending, role: 'user', text: '看看水泵', at: 5000 });
  const answer = await store.appendMessage({ sessionId: pending, role: 'assistant', status: 'running', at: 5000 });
  assert.deepEqual(await store.listSessions(), []);

  assert.equal((await store.moveSession(pending, S)).moved, 2);
  await store.upsertSession({ id: S, title: '看看水泵', appId: 'demo-app', mode: 'brief', cwd: '/w', at: 5000 });
  const artifact = { id: `a_${answer.id}_1`, name: '报告.md' } as never;
  // The id was given before the move and still finds the message: a turn may end after its session
  // got its real id.
  await store.finalizeMessage(answer.id, { text: '两台', status: 'failed', error: 'network', artifacts: [artifact] });

  const [session] = await store.listSessions();
  // The move hands the current time to the storage, so updatedAt cannot be foreseen and is blanked
  // on both sides.
  assert.deepEqual(
    { ...session, updatedAt: 0 },
    {
      id: S,
      title: '看看水泵',
      appId: 'demo-app',
      mode: 'brief',
      cwd: '/w',
      source: 'local',
      folderId: '',
      createdAt: 5000,
      updatedAt: 0,
      lastMessageAt: 5000,
      messageCount: 2,
      userCount: 1,
      assistantCount: 1,
      failedCount: 1,
    },
  );
  const message = await store.getMessage(answer.id);
  assert.deepEqual([message?.sessionId, message?.seq, message?.text, message?.error], [S, 2, '两台', 'network']);
  // No trace was ever given, so null was stored; it reads back as an empty list.
  assert.deepEqual([message?.artifacts, message?.trace], [[artifact], []]);
});

inBoth('single messages move behind those of another session', async (store) => {
  const ids: number[] = [];
  for (const role of ['user', 'assistant', 'user', 'assistant'] as const) {
    ids.push((await store.appendMessage({ sessionId: 'lost', role })).id);
  }
  await store.appendMessage({ sessionId: S, role: 'user' });
  // The 0 is no message id and is dropped before the storage sees it, so two messages move, not
  // three.
  assert.equal((await store.moveMessages([...ids.slice(2), 0], S)).moved, 2);
  const places = async (id: string) => (await store.getMessages(id)).map((message) => [message.seq, message.id]);
  assert.deepEqual(await places('lost'), [
    [1, ids[0]],
    [2, ids[1]],
  ]);
  // S already had a message at place 1, so the moved ones take 2 and 3 in the order given. The
  // first is cut off because its id was not kept.
  assert.deepEqual((await places(S)).slice(1), [
    [2, ids[2]],
    [3, ids[3]],
  ]);
});

inBoth('a title stays until the user gives another one', async (store) => {
  await store.upsertSession({ id: S, at: 2000 });
  await store.upsertSession({ id: S, title: 'first', mode: 'plan', at: 3000 });
  // The earliest time becomes createdAt and the latest updatedAt, whatever the order of calls:
  // 2000, 3000, 1000 give 1000 and 3000. Title and mode were empty until the second call filled
  // them, so this third one changes neither.
  await store.upsertSession({ id: S, title: 'second', mode: 'brief', at: 1000 });
  const session = await store.getSession(S);
  assert.deepEqual(
    [session?.title, session?.mode, session?.createdAt, session?.updatedAt],
    ['first', 'plan', 1000, 3000],
  );
  // The spaces around the title go first, then 61 characters are cut to 60.
  assert.deepEqual(await store.renameSession(S, ` ${'长'.repeat(61)} `), { ok: true, id: S, title: '长'.repeat(60) });
  await store.upsertSession({ id: S, title: 'third' });
  assert.equal((await store.getSession(S))?.title, '长'.repeat(60));
  assert.deepEqual(await store.renameSession(S, '  '), { ok: false });
  // Renaming an unknown id creates a session for it, hence two in the list.
  await store.renameSession('unknown', 'new');
  assert.equal((await store.listSessions()).length, 2);
});

inBoth('deleting a session takes all of it and never gives an id twice', async (store) => {
  const { id } = await store.appendMessage({ sessionId: S, role: 'user' });
  await store.setSessionFolder(S, 'f-1');
  await store.setMeta(`goal:${S}`, 7);
  assert.deepEqual(await store.deleteSession(S), { deleted: true, messages: 1 });
  assert.deepEqual(await store.deleteSession(S), { deleted: false, messages: 0 });
  assert.deepEqual([await store.getMessage(id), (await store.info()).messages], [null, 0]);
  assert.equal(await store.setMessageArtifacts(id, []), false);
  // The deleted message had the highest id, so a count based on what is still stored would hand it
  // out again, and a caller holding the old id would reach a foreign message.
  assert.ok((await store.appendMessage({ sessionId: S, role: 'user' })).id > id);
  // Named values are not part of the session, even when their key contains its id; the number
  // comes back as text.
  assert.equal(await store.getMeta(`goal:${S}`), '7');
  await store.upsertSession({ id: S });
  assert.equal((await store.getSession(S))?.folderId, '');
});

inBoth('folders hold sessions and let them go', async (store) => {
  await store.upsertSession({ id: S });
  await store.createFolder({ id: 'f-2', name: '泵房', position: 2 });
  // The name is cut by code points, not UTF-16 units: each of these characters takes two units,
  // and 20 whole ones must remain.
  await store.createFolder({ id: 'f-1', name: ` ${'😀'.repeat(21)}`, position: 1 });
  // Filing works for ids without a session too. The folder's count below is 1, for S alone, while
  // deleting the folder detaches all three.
  for (const id of [S, 'no-such-session', `${PENDING_PREFIX}x`]) await store.setSessionFolder(id, 'f-2');
  assert.deepEqual(await store.listFolders(), [
    { id: 'f-1', name: '😀'.repeat(20), position: 1, count: 0 },
    { id: 'f-2', name: '泵房', position: 2, count: 1 },
  ]);
  assert.equal((await store.getSession(S))?.folderId, 'f-2');
  assert.equal((await store.setSessionFolder(S, null)).changed, 1);
  await store.setSessionFolder(S, 'f-2');
  assert.equal((await store.renameFolder('f-9', 'x')).ok, false);
  assert.deepEqual(await store.deleteFolder('f-2'), { deleted: true, detached: 3 });
  assert.equal((await store.getSession(S))?.folderId, '');
});

inBoth('only turns left running for long count as interrupted', async (store) => {
  const now = 100 * 60_000;
  const add = async (status: 'running' | 'ok', age: number) =>
    (await store.appendMessage({ sessionId: S, role: 'assistant', status, at: now - age })).id;
  // One millisecond decides: a turn exactly 30 minutes old may still be running, an older one is
  // given up.
  const old = await add('running', 30 * 60_000 + 1);
  const recent = await add('running', 30 * 60_000);
  await add('ok', 50 * 60_000);
  assert.deepEqual(await store.reapStale({ now }), { reaped: 1, ids: [old] });
  assert.deepEqual(await store.reapStale({ now }), { reaped: 0, ids: [] });
  const message = await store.getMessage(old);
  assert.deepEqual([message?.status, message?.error], ['failed', INTERRUPTED_TEXT]);
  // A limit of 0 would count as not given and bring back the default. The -1 is raised to 0, so
  // the cutoff is now itself and the 30 minute old turn falls before it.
  assert.deepEqual(await store.reapStale({ now, olderThanMs: -1 }), { reaped: 1, ids: [recent] });
});

inBoth('lists are cut where the caller wants', async (store) => {
  for (let i = 1; i <= 5; i++) {
    // Only messages 1, 3 and 5 carry an artifact.
    const artifacts = i % 2 ? ([{ id: `a_${i}_1` }] as never) : null;
    await store.appendMessage({ sessionId: S, role: 'assistant', text: String(i), artifacts });
    await store.upsertSession({ id: `session-${i}`, at: i * 1000 });
  }
  const texts = async (query?: MessageQuery) =>
    (await store.getMessages(S, query)).map((message) => message.text).join('');
  // With newest the last two are chosen, but still come in ascending order. A limit of -1 is
  // raised to 1.
  assert.deepEqual(
    [await texts(), await texts({ limit: 2 }), await texts({ limit: 2, newest: true }), await texts({ limit: -1 })],
    ['12345', '12', '45', '1'],
  );
  // The filter comes before the limit: of 1, 3 and 5 the last two remain. Cutting first would
  // leave 4 and 5, and then only 5.
  assert.equal(await texts({ limit: 2, newest: true, withArtifacts: true }), '35');
  assert.deepEqual(
    (await store.listSessions({ limit: 2 })).map((session) => session.id),
    ['session-5', 'session-4'],
  );
});

inBoth('what cannot be stored is refused', async (store) => {
  await assert.rejects(store.upsertSession({ id: ' ' }), { message: 'session_id_required' });
  await assert.rejects(store.appendMessage({ sessionId: S, role: 'system' as never }), { message: 'bad_role: system' });
  await assert.rejects(store.createFolder({ id: 'f', name: ' ' }), { message: 'folder_id_and_name_required' });
  // A bad message id is answered, not thrown, unlike the refusals above.
  assert.deepEqual(await store.finalizeMessage(0, { text: 'x' }), { ok: false, changes: 0 });
});
