/*
 * Runs the session, folder, workspace and stop routes against a real gateway, which each test
 * starts for itself. Most tests prepare their data behind the gateway's back, through a second
 * handle on its chat database or as files on disk, and then check what the routes answer. The
 * steps within a test build on each other, so their order matters: a deletion is repeated to see
 * the second answer, and folder names are taken before they are refused.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { read, startChat } from '#tests/chat';
import { modelScript } from '#tests/doubles/model';
import { startGateway, type TestGateway } from '#tests/gateway';
import { type ChatStore, closeChatStore, openChatStore } from '../store/index.ts';

/**
 * Both ids have the form that the title index accepts from the agent runtime: `session-` and at
 * least eight hex digits or dashes. The tests use `x` where an id has to be turned down.
 */
const S = 'session-00000001';
const OLD = 'session-0000000f';

/** A gateway, and its chat database as another process sees it. */
async function start(t: TestContext): Promise<{ gateway: TestGateway; store: ChatStore }> {
  const gateway = await startGateway(t);
  await gateway.get('/health'); // it answers once it has taken over what lay there before, and nothing that a test writes
  // Registered before the database is opened, so that the handle is also closed when a later step
  // of the test fails.
  t.after(closeChatStore);
  return { gateway, store: await openChatStore({ file: path.join(gateway.userData, 'chat/davudov-chat.db') }) };
}

/**
 * Lays down a session as the agent runtime would keep it: a header line, a prompt with an
 * attachment block, and two answers of which the first has no content. The folder is returned so
 * that a test can see it vanish.
 */
function writeAgentFile(gateway: TestGateway, id: string): string {
  const dir = path.join(gateway.install, 'dsh-home/sessions/--w--', id);
  fs.mkdirSync(dir, { recursive: true });
  // Both answers carry this same usage, so a replay that counts them both must report exactly
  // double.
  const usage = { inputTokens: 10, outputTokens: 5, totalTokens: 15 };
  const prompt = '看图\n\n【附件1】a.png（image，2 KB）路径：/w/uploads/a.png';
  const lines = [
    { type: 'session', id, createdAt: 1000, cwd: '/w' },
    { type: 'user/message', data: { content: [{ type: 'text', text: prompt }] } },
    { type: 'assistant/message', data: { usage, message: { content: [] } } },
    { type: 'assistant/message', data: { usage, message: { content: [{ type: 'text', text: '一台水泵' }] } } },
  ];
  fs.writeFileSync(path.join(dir, 'session.v4.jsonl'), lines.map((line) => JSON.stringify(line)).join('\n'));
  return dir;
}

test('a stored session is replayed with its marks, failures and files', async (t) => {
  const { gateway, store } = await start(t);
  // Every message gets the time 1000 unless `more` says otherwise, since the order of the answers
  // must not hang on the clock.
  const add = (role: 'user' | 'assistant', text: string, more = {}) =>
    store.appendMessage({ sessionId: S, role, text, at: 1000, ...more });
  await store.upsertSession({ id: S, title: '巡检' });
  // Two marks stand before the text. The replay has to take off both and turn them into `goal` and
  // `source`.
  await add('user', '<!--davudov-goal:g1:2--><!--davudov-schedule-->继续');
  await add('assistant', '<!--davudov-plan-->\n先看水泵', { tokensIn: 7, tokensOut: 3 });
  await add('user', '好');
  // An empty answer with status ok, no files and no trace: replayMessage drops it, which is why
  // five stored messages come back as four.
  await add('assistant', '');
  const artifacts = [
    { id: 'a_5_1', name: '报告.md', relPath: '报告.md', kind: 'markdown', size: 3, source: 'present' },
  ];
  // Just as empty, but failed and with a file, so this one has to survive.
  const failed = await add('assistant', '', { status: 'failed', error: 'network', artifacts });

  const { data } = (await gateway.get(`/sessions/${S}`)).body;
  // Only the plan answer has token counts, 7 and 3; the others add 0, which leaves a total of 10.
  assert.deepEqual([data.source, data.title, data.usage], ['db', '巡检', { input: 7, output: 3, total: 10 }]);
  const [goal, plan, plain, broken] = data.messages;
  assert.equal(data.messages.length, 4);
  assert.deepEqual([goal.text, goal.goal, goal.source], ['继续', { goalId: 'g1', round: 2 }, 'schedule']);
  // A good answer has no `status` key at all, which is more than the key being undefined.
  assert.deepEqual([plan.text, plan.plan, 'status' in plan], ['先看水泵', true, false]);
  assert.deepEqual([plain.text, plain.attachments], ['好', []]);
  assert.deepEqual([broken.status, broken.error, broken.turnId], ['failed', 'network', String(failed.id)]);

  const files = (await gateway.get(`/sessions/${S}/artifacts`)).body.data;
  // The file belongs to turn 2 because turns are counted by the user's messages, and the failed
  // answer follows the second of them.
  assert.deepEqual([files.count, files.artifacts[0].turn, files.artifacts[0].sourceLabel], [1, 2, '交付']);
  const team = (turnId: unknown) => gateway.get(`/sessions/${S}/turns/${turnId}/team`);
  assert.deepEqual((await team(failed.id)).body.data.agents, []);
  // Three ways to miss: the id two before the failed answer is the user's message, `x` is no
  // number, and no message has the id 999. All must give the same code.
  for (const turnId of [failed.id - 2, 'x', 999]) assert.equal((await team(turnId)).body.code, 'turn_not_found');

  const clear = () => gateway.send('DELETE', `/sessions/${S}/artifacts`);
  // Clearing takes the one record off the one message and leaves files on disk alone; a second
  // call finds nothing more to clear.
  assert.deepEqual((await clear()).body.data, { id: S, cleared: 1, messages: 1, filesDeleted: 0 });
  assert.equal((await clear()).body.data.cleared, 0);
  // Clearing also leaves a mark in the store, which keeps the backfill from bringing the cards
  // back on the next replay.
  assert.ok(Number(await store.getMeta(`artifacts_backfill_off:${S}`)) > 0);
  // For an unknown session the list is merely empty, while clearing it is an error.
  assert.equal((await gateway.get(`/sessions/${OLD}/artifacts`)).body.data.count, 0);
  assert.equal((await gateway.send('DELETE', `/sessions/${OLD}/artifacts`)).status, 404);
});

test('a full answer saved without a record gets its card back, until the user clears the cards', async (t) => {
  const { gateway, store } = await start(t);
  const at = Date.parse('2026-03-04T05:06:00Z');
  await store.appendMessage({ sessionId: S, role: 'user', text: '问', at });
  await store.appendMessage({ sessionId: S, role: 'assistant', text: '短答', at });
  const folder = path.join(gateway.workspace, '详细回答');
  fs.mkdirSync(folder, { recursive: true });
  // The file name ties the text to its answer: a time one minute after the message, then the last
  // six characters of the session id, here `000001`.
  fs.writeFileSync(path.join(folder, `2026-03-04T05-07-00-${S.slice(-6)}.md`), '全文');
  // Each call replays the session anew, and the backfill runs during that replay. Index 1 is the
  // short answer.
  const cards = async () => (await gateway.get(`/sessions/${S}`)).body.data.messages[1].artifacts;
  assert.deepEqual((await cards())[0].source, 'detail');
  await gateway.send('DELETE', `/sessions/${S}/artifacts`);
  // The file still lies in the folder, so only the mark left by the clearing can explain the empty
  // list.
  assert.deepEqual(await cards(), []);
});

test('a long session shows its newest turns', async (t) => {
  const { gateway, store } = await start(t);
  await store.upsertSession({ id: S, title: 'long' });
  // 2002 questions and one answer make 2003 messages, three more than a replay returns.
  for (let i = 0; i < 2002; i++) await store.appendMessage({ sessionId: S, role: 'user', text: `q${i}` });
  // The cast lets a record with nothing but an id pass the type check; the test needs no more of
  // it.
  const artifacts = [{ id: 'a_2003_1' }] as never;
  await store.appendMessage({ sessionId: S, role: 'assistant', text: 'last', artifacts });
  const { messages } = (await gateway.get(`/sessions/${S}`)).body.data;
  assert.deepEqual([messages.length, messages.at(-1).text], [2000, 'last']);
  // The turn is counted over the whole session: 2002 user messages come before the answer,
  // although the replay shows fewer.
  assert.equal((await gateway.get(`/sessions/${S}/artifacts`)).body.data.artifacts[0].turn, 2002);
});

test('a session that only the agent runtime holds is replayed, exported and deleted', async (t) => {
  const { gateway, store } = await start(t);
  const dir = writeAgentFile(gateway, OLD);
  const replay = (await gateway.get(`/sessions/${OLD}`)).body.data;
  // Two answers of 10 and 5 tokens are counted, yet only one of them has text and appears among
  // the messages.
  assert.deepEqual([replay.source, replay.usage], ['dsh', { input: 20, output: 10, total: 30 }]);
  assert.deepEqual(
    replay.messages.map((message: { text: string }) => message.text),
    ['看图', '一台水泵'],
  );
  // The path in the prompt's attachment block has become a URL that the page can load.
  assert.equal(replay.messages[0].attachments[0].url, '/uploads/a.png');

  const download = await fetch(`${gateway.url}/sessions/${OLD}/export`);
  assert.equal(download.headers.get('content-disposition'), `attachment; filename="${OLD}.json"`);
  const exported = JSON.parse(await download.text());
  // The export keeps the attachment block that the replay cuts from the text.
  assert.match(exported.messages[0].text, /【附件1】/);
  assert.equal(exported.messages[1].usage.totalTokens, 15);

  // Gives the session a database row as well, so that one deletion has to clear both places.
  await store.upsertSession({ id: OLD });
  const remove = async () => (await gateway.send('DELETE', `/sessions/${OLD}`)).body.data;
  assert.deepEqual(await remove(), { deleted: OLD, dshRemoved: true, reason: '', dbDeleted: true });
  assert.equal(fs.existsSync(dir), false);
  // Deleting again is no error: the reply says that neither place held anything.
  const again = { deleted: OLD, dshRemoved: false, reason: 'session_dir_not_found', dbDeleted: false };
  assert.deepEqual(await remove(), again);
  // The row is written once more, but the list stays empty, because a deleted session stays
  // deleted in the title index.
  await store.upsertSession({ id: OLD });
  assert.equal((await gateway.get('/sessions')).body.data.count, 0);
  for (const what of ['', '/export']) assert.equal((await gateway.get(`/sessions/x${what}`)).status, 404);
});

test('sessions are renamed and filed into folders', async (t) => {
  const { gateway } = await start(t);
  const post = async (target: string, body: unknown) => {
    const reply = await gateway.send('POST', target, body);
    // Boils a reply down to its status and one value: the data on success, else the reason, else
    // the message.
    return [reply.status, reply.body.data ?? reply.body.reason ?? reply.body.message];
  };
  assert.deepEqual(await post(`/sessions/${S}/rename`, { title: ' 泵 ' }), [
    200,
    { id: S, title: '泵', dbRenamed: true },
  ]);
  // Here both title and id are bad, so the answer shows that the title is checked first.
  assert.deepEqual(await post('/sessions/x/rename', { title: ' ' }), [400, 'title_required']);
  assert.deepEqual(await post('/sessions/x/rename', { title: 'x' }), [400, 'bad_session_id']);

  // Blanks at the ends go, and a run of blanks and line breaks inside becomes one space.
  const [status, { folder }] = await post('/folders', { name: ' Pump \n room ' });
  assert.deepEqual([status, folder.name, folder.position, folder.count], [200, 'Pump room', 1, 0]);
  assert.match(folder.id, /^f-[0-9a-f]{12}$/);
  // Twenty emoji take 40 UTF-16 units and still pass, while 21 letters are refused below: the
  // limit counts characters, not units.
  const other = (await post('/folders', { name: '😀'.repeat(20) }))[1].folder;
  assert.equal(other.position, 2);
  // The rows run in order against the two folders made above. Names clash regardless of case and
  // outer blanks, but a folder may change the case of its own name.
  for (const [target, body, expected] of [
    ['/folders', { name: 'PUMP ROOM ' }, [409, 'name_exists']],
    ['/folders', { name: 'x'.repeat(21) }, [400, 'name_too_long']],
    ['/folders', {}, [400, 'name_required']],
    [`/folders/${folder.id}/rename`, { name: 'PUMP room' }, [200, { folder: { id: folder.id, name: 'PUMP room' } }]],
    [`/folders/${other.id}/rename`, { name: 'pump room' }, [409, 'name_exists']],
    ['/folders/f-0/rename', { name: 'x' }, [404, 'folder_not_found']],
    [`/sessions/${S}/folder`, { folderId: folder.id }, [200, { sessionId: S, folderId: folder.id }]],
    [`/sessions/${S}/folder`, { folderId: 'f-0' }, [404, 'folder_not_found']],
    ['/sessions/a.b.c/folder', { folderId: folder.id }, [400, 'bad_session_id']],
  ] as const) {
    assert.deepEqual(await post(target, body), expected, target);
  }
  // The session has no messages; the rename alone was enough to put it on the list.
  const [row] = (await gateway.get('/sessions')).body.data.sessions;
  assert.deepEqual([row.title, row.folderId], ['泵', folder.id]);
  const dissolved = await gateway.send('DELETE', `/folders/${folder.id}`);
  // Dissolving a folder detaches its one session instead of deleting it.
  assert.deepEqual(dissolved.body.data, { deleted: folder.id, detached: 1 });
  assert.equal((await gateway.send('DELETE', `/folders/${folder.id}`)).status, 404);
});

test('the workspace is chosen and listed, and nothing beside it', async (t) => {
  const { gateway } = await start(t);
  const root = path.join(path.dirname(gateway.install), 'chosen');
  fs.mkdirSync(path.join(root, 'sub'), { recursive: true });
  // This neighbour's path begins with the whole path of the chosen folder, so a mere comparison of
  // prefixes would take it for a part of it.
  fs.mkdirSync(`${root}-secret`);
  for (const name of ['b.txt', 'a.txt', '.hidden']) fs.writeFileSync(path.join(root, name), 'text');
  fs.writeFileSync(path.join(root, 'sub', 'c.txt'), '');
  // A link inside the folder that leads out of it, to check that the real target counts.
  fs.symlinkSync(`${root}-secret`, path.join(root, 'way-out'));

  const choose = async (folder: string) => (await gateway.send('POST', '/workspace', { path: folder })).body.message;
  assert.equal(await choose(path.join(root, 'a.txt')), `not_a_directory: ${path.join(root, 'a.txt')}`);
  assert.equal(await choose(' '), 'path_required');
  assert.equal(await choose(root), 'success');
  assert.deepEqual((await gateway.get('/workspace')).body.data, { path: root, default: gateway.install });

  const list = async (folder: string) => gateway.get(`/workspace/files?path=${encodeURIComponent(folder)}`);
  const { entries, count } = (await list('')).body.data;
  // Four entries: `sub`, `a.txt`, `b.txt` and the link. The hidden file is missing, and the folder
  // comes before the files.
  assert.deepEqual([count, entries[0], entries[1].name], [4, { name: 'sub', dir: true, size: 0, rel: 'sub' }, 'a.txt']);
  // Leading slashes are dropped, so `//sub` means the folder inside the workspace and not a path
  // from the root of the disk.
  assert.equal((await list('//sub')).body.data.entries[0].rel, 'sub/c.txt');
  // The last case exists and lies inside, so it passes both checks and fails only when it is read
  // as a folder.
  for (const [folder, status, message] of [
    ['../chosen-secret', 400, /^outside_workspace$/],
    ['way-out', 400, /^outside_workspace$/],
    ['nowhere', 404, /^path_not_found$/],
    ['a.txt', 500, /^list_failed: /],
  ] as const) {
    const reply = await list(folder);
    assert.equal(reply.status, status, folder);
    assert.match(reply.body.message, message);
  }
});

test('stopping a session ends its running turn, and its waiting one never starts', async (t) => {
  const { gateway, model } = await startChat(t);
  // The model says one piece and then hangs, which keeps the turn running until something stops
  // it.
  const running = read(gateway, '/chat/stream', { message: modelScript(['一', { hang: true }]) });
  const { sessionId } = await running.see('session');
  // Once text has arrived the model has surely been asked, so the count of requests below is
  // settled for this turn.
  await running.see('text');
  // The same session id makes this turn queue behind the hanging one.
  const waiting = read(gateway, '/chat/stream', { message: modelScript('二'), sessionId });
  await waiting.see('start');
  const stopped = await gateway.send('POST', '/chat/stop', { sessionId });
  // One turn was running, but two are cancelled, since the waiting one counts as well.
  assert.deepEqual(stopped.body.data, { stopped: 1, cancelled: 2 });
  await Promise.all([running.ended, waiting.ended]);
  for (const turn of [running, waiting]) assert.equal((await turn.see('done')).error, 'cancelled');
  // Only the first turn reached the model.
  assert.equal(model.requests.length, 1);
  assert.deepEqual((await gateway.send('POST', '/chat/stop')).body.data, { stopped: 0, cancelled: 0 });
});
