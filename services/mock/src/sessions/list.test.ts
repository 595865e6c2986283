/*
 * Checks listSessions, scanDshSessions and the title index against real files and a real SQLite
 * database in a temporary folder. start points the environment there and opens the store; the
 * tests then write session files, index entries, stored rows or jobs and compare what comes out.
 * The store and the jobs live in the process, so they are closed or cancelled after the test that
 * made them.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type TestContext, test } from 'node:test';
import { zstdCompressSync } from 'node:zlib';
import { setEnv, tempDir, usedMs } from '#tests/support';
import { cancelJob, createJob } from '../chat-jobs.ts';
import { type ChatStore, closeChatStore, openChatStore } from '../store/index.ts';
import { scanDshSessions } from './agent-sessions.ts';
import { UNTITLED } from './agent-summary.ts';
import { listSessions } from './list.ts';
import { readDeletedIds, readIndex, recordDeletion, recordRename, recordSession } from './title-index.ts';

/**
 * Holds for one digit: id(4) is session-00000004, the same shape that printf gives the 10,000
 * sessions of the last test.
 */
const id = (n: number) => `session-0000000${n}`;

async function start(t: TestContext): Promise<{ folder: string; store: ChatStore }> {
  const folder = tempDir(t);
  setEnv(t, {
    DAVUDOV_INSTALL_DIR: folder,
    DAVUDOV_WORKSPACE: path.join(folder, 'workspace'),
    DAVUDOV_CHAT_DB: path.join(folder, 'chat.db'),
  });
  t.after(closeChatStore);
  return { folder, store: await openChatStore() };
}

/**
 * Writes an uncompressed session file: a header line and, when a question is given, one user
 * message. Without a question the list takes the session for a silent one. A second call for the
 * same session replaces the file.
 */
function writeAgentFile(folder: string, session: string, header: object, question = ''): void {
  const dir = path.join(folder, 'dsh-home/sessions/--w--', session);
  fs.mkdirSync(dir, { recursive: true });
  const asked = { type: 'user/message', data: { content: [{ type: 'text', text: question }] } };
  const lines = [{ type: 'session', id: session, ...header }, ...(question ? [asked] : [])];
  fs.writeFileSync(path.join(dir, 'session.v4.jsonl'), lines.map((line) => JSON.stringify(line)).join('\n'));
}

test('one list shows what the database, the session files and the index know', async (t) => {
  const { folder, store } = await start(t);
  writeAgentFile(folder, id(1), { createdAt: 1000 }, 'raw prompt');
  writeAgentFile(folder, id(2), { createdAt: 2000 });
  writeAgentFile(folder, id(3), { createdAt: 3000, parentSession: id(1) }, 'task of a sub-agent');
  recordSession({ sessionId: id(2), title: 'from the index', mode: 'brief', plugins: ['fans'] });
  // No turn has ended yet, but the entry is fresh enough to be listed, and it comes out as
  // pending.
  recordSession({ sessionId: id(5), title: 'just begun', turns: 0 });
  recordSession({ sessionId: '__pending__job_1', title: 'never' });
  await store.upsertSession({ id: id(1), title: 'question', at: 900 });
  await store.upsertSession({ id: id(4), title: 'only stored', mode: 'plan', at: 4000 });
  await store.appendMessage({ sessionId: id(4), role: 'assistant', status: 'failed' });
  await store.createFolder({ id: 'f-1', name: '泵房' });
  await store.setSessionFolder(id(4), 'f-1');
  // No such folder is created, so the row must show an empty folder id instead of this one.
  await store.setSessionFolder(id(1), 'f-gone');

  const list = await listSessions({});
  assert.deepEqual([list.count, list.hasRunning, list.folders.map((folder) => folder.count)], [4, false, [1]]);
  // Newest start first. The stored title 'question' wins over the prompt in the file, and the
  // index title fills in for the file of id(2), which has none.
  assert.deepEqual(
    list.sessions.map((row) => [row.id, row.title, row.source, row.mode, row.folderId]),
    [
      [id(5), 'just begun', 'index', 'standard', ''],
      [id(4), 'only stored', 'db', 'plan', 'f-1'],
      [id(2), 'from the index', 'dsh', 'brief', ''],
      [id(1), 'question', 'db', 'standard', ''],
    ],
  );
  const [begun, stored, onDisk] = list.sessions;
  assert.deepEqual(
    [begun?.pending, begun?.replayable, stored?.failedCount, onDisk?.plugins],
    [true, false, 1, ['fans']],
  );
  assert.deepEqual(
    (await listSessions({ q: ' ONLY ' })).sessions.map((row) => row.id),
    [id(4)],
  );
});

test('a session that a killed turn left empty is no row until somebody speaks in it', async (t) => {
  const { folder, store } = await start(t);
  const dir = path.join(folder, 'dsh-home/sessions');
  writeAgentFile(folder, id(1), { createdAt: 1000 });
  await store.importDshSessions({ dir });
  writeAgentFile(folder, id(2), { createdAt: Date.now() + 1 });
  await store.importDshSessions({ dir });
  const listed = async () => (await listSessions({})).sessions.map((row) => row.id);
  // Both files are silent. The first stays listed, while the second is held back by the mark that
  // its import has left.
  assert.deepEqual(await listed(), [id(1)]);
  writeAgentFile(folder, id(2), { createdAt: Date.now() }, '问');
  assert.deepEqual(await listed(), [id(2), id(1)]);
});

test('sessions are found where the agent runtime was told to keep them', async (t) => {
  const { folder } = await start(t);
  writeAgentFile(path.join(folder, 'elsewhere'), id(1), {}, '问');
  setEnv(t, { DAVUDOV_DSH_HOME: path.join(folder, 'elsewhere/dsh-home') });
  assert.deepEqual(
    (await scanDshSessions()).map((row) => row.id),
    [id(1)],
  );
});

test('a session file is read on where it has grown', async (t) => {
  const { folder } = await start(t);
  const dir = path.join(folder, 'dsh-home/sessions/--w--', id(1));
  fs.mkdirSync(dir, { recursive: true });
  const file = path.join(dir, 'session.v4.jsonl.zstd');
  const said = (type: string, text: string) => {
    const content = [{ type: 'text', text }];
    return { type, data: type === 'user/message' ? { content } : { message: { content } } };
  };
  // Each line becomes a zstd frame of its own, so appending one imitates a write by the agent
  // runtime.
  const frame = (line: object) => zstdCompressSync(JSON.stringify(line));
  const rowAfter = async (bytes: Buffer) => {
    fs.appendFileSync(file, bytes);
    const [row] = await scanDshSessions();
    return [row?.title, row?.userCount, row?.lastAssistant, row?.frames, row?.badFrames];
  };
  const question = frame(said('user/message', '水泵'));
  assert.deepEqual(await rowAfter(frame({ type: 'session', id: id(1) })), [UNTITLED, 0, '', 1, 0]);
  assert.deepEqual(await rowAfter(question), ['水泵', 1, '', 2, 0]);
  assert.deepEqual(await rowAfter(frame(said('assistant/message', '两台'))), ['水泵', 1, '两台', 3, 0]);
  // A frame may be seen while it is being written.
  assert.deepEqual(await rowAfter(question.subarray(0, 20)), ['水泵', 1, '两台', 4, 1]);
  // The new bytes begin in the middle of a frame and cannot be added to what was known, so the
  // whole file is read again: the bad frame leaves the count and the second question enters it.
  assert.deepEqual(await rowAfter(question.subarray(20)), ['水泵', 2, '两台', 4, 0]);
  const title = { type: 'session/title', data: { title: '巡检' } };
  assert.deepEqual(await rowAfter(frame(title)), ['巡检', 2, '两台', 5, 0]);
});

test('what runs is listed first, however short the list', async (t) => {
  const { store } = await start(t);
  await store.upsertSession({ id: id(1), title: 'newest', at: Date.now() });
  // A job without a session id has no row to mark and does not count as running here.
  const waiting = createJob({ message: 'no session yet' });
  t.after(() => cancelJob(waiting));
  assert.equal((await listSessions({ limit: '1' })).hasRunning, false);
  const job = createJob({ sessionId: id(9), message: 'working' });
  t.after(() => cancelJob(job));
  // The search matches nothing stored, yet the running session is put on top and takes the one
  // place.
  const list = await listSessions({ limit: '1', q: 'nothing like it' });
  assert.deepEqual(
    list.sessions.map((row) => [row.id, row.title, row.source, row.running?.jobId]),
    [[id(9), 'working', 'running', job.id]],
  );
  recordDeletion(id(9));
  const after = await listSessions({ limit: '1' });
  // The job still runs, so hasRunning stays true, but the deleted session gives up its place to
  // the stored one.
  assert.deepEqual([after.hasRunning, after.sessions[0]?.id], [true, id(1)]);
});

test('the index keeps the first title until the user gives another', async (t) => {
  const { folder } = await start(t);
  const title = () => readIndex().get(id(1))?.title;
  recordSession({ sessionId: id(1), title: 'first', turns: 0 });
  recordSession({ sessionId: id(1), title: 'second' });
  assert.equal(title(), 'first');
  recordRename(id(1), 'mine');
  recordSession({ sessionId: id(1), title: 'third' });
  assert.equal(title(), 'mine');

  const file = path.join(folder, 'var/sessions/index.jsonl');
  // A line cut off in the middle and without a line end, as a killed process can leave it. The
  // next record must still be readable.
  fs.appendFileSync(file, '{"sessionId":"session-000');
  recordSession({ sessionId: id(2), title: 'after a torn line' });
  assert.equal(readIndex().get(id(2))?.title, 'after a torn line');
  recordDeletion(id(1));
  // Recording a deleted session again must not bring it back; the one row left is id(2).
  recordSession({ sessionId: id(1), title: 'again' });
  assert.ok(readDeletedIds().has(id(1)));
  assert.equal((await listSessions({})).sessions.length, 1);
});

test('without a database the list goes on from files and index', async (t) => {
  const { folder } = await start(t);
  await closeChatStore();
  // A regular file stands where the database's folder would be, so the store cannot be opened.
  fs.writeFileSync(path.join(folder, 'file'), '');
  setEnv(t, { DAVUDOV_CHAT_DB: path.join(folder, 'file', 'chat.db') });
  t.mock.method(console, 'warn', () => {});
  writeAgentFile(folder, id(1), { createdAt: 1000 }, 'raw prompt');
  recordRename(id(1), 'mine');
  const { sessions, folders } = await listSessions({});
  assert.deepEqual([sessions[0]?.title, sessions[0]?.renamed, folders], ['mine', true, []]);
});

test('a history of 10,000 sessions is listed as quickly as a short one', async (t) => {
  const { folder } = await start(t);
  const db = new DatabaseSync(path.join(folder, 'chat.db'));
  // Messages 0 to 19 go to session 1 and 199,980 to 199,999 to session 10,000, so each session
  // gets 20 questions. created_at equals the session's number, which makes session 10,000 the
  // first row.
  db.exec(`
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000)
    INSERT INTO sessions (id, title, created_at, updated_at) SELECT printf('session-%08d', i), i, i, i FROM n;
    WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 199999)
    INSERT INTO messages (session_id, seq, role, text, created_at)
      SELECT printf('session-%08d', i / 20 + 1), i % 20 + 1, 'user', 'text', i FROM n;`);
  db.close();
  const times: number[] = [];
  for (let i = 0; i < 5; i++) {
    const before = usedMs();
    assert.equal((await listSessions({})).sessions[0]?.userCount, 20);
    times.push(usedMs() - before);
  }
  // The fastest of five runs counts, so that a slow first one does not fail the test.
  assert.ok(Math.min(...times) < 50, `took ${times.map(Math.round)} ms`);
});
