/*
 * Drives the artifact routes over HTTP and compares the status, code, headers and bytes of their
 * replies. A test first calls `startStored`, which starts a gateway and opens the chat database
 * under its data folder, so that records written directly to the store are what the routes find.
 * It then puts files into the workspace, stores their paths in an assistant message with `keep`,
 * and asks by the ids it got back. Storing and writing are apart on purpose: a record can point to
 * a missing, foreign or oversized file.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { encodeText, sha256 } from '#common';
import type { ArtifactRecord } from '#contracts/chat';
import { startGateway, type TestGateway } from '#tests/gateway';
import { type ChatStore, openChatStore } from '../store/index.ts';

const TOKEN = 'token-of-the-desktop-host';
const MB = 1 << 20;

/**
 * The gateway and the store under it, with two helpers. These use no `this`, so tests can take
 * them out by destructuring.
 */
interface Stored {
  gateway: TestGateway;
  store: ChatStore;
  /** Stores an answer with these files, whatever they are, and gives their ids. */
  keep(...paths: string[]): Promise<string[]>;
  /**
   * Writes below the workspace, replacing a file of that name, and returns its absolute path.
   */
  file(name: string, contents?: string | Buffer): string;
}

async function startStored(t: TestContext): Promise<Stored> {
  const gateway = await startGateway(t, { DAVUDOV_LOCAL_TOKEN: TOKEN });
  const store = await openChatStore({ file: path.join(gateway.userData, 'chat/davudov-chat.db') });
  return {
    gateway,
    store,
    // The message has to be stored first, because its id is part of the artifact ids: two paths in
    // message 7 become a_7_1 and a_7_2. The paths are not checked here.
    async keep(...paths) {
      const { id } = await store.appendMessage({ sessionId: 'session-1', role: 'assistant' });
      const artifacts = paths.map(
        (relPath, i) => ({ id: `a_${id}_${i + 1}`, relPath, source: 'write' }) as ArtifactRecord,
      );
      await store.setMessageArtifacts(id, artifacts);
      return artifacts.map((artifact) => artifact.id);
    },
    file(name, contents = 'text') {
      const file = path.join(gateway.workspace, name);
      fs.mkdirSync(path.dirname(file), { recursive: true });
      fs.writeFileSync(file, contents);
      return file;
    },
  };
}

test('a file is downloaded by its id, whole or in part', async (t) => {
  const { gateway, keep, file } = await startStored(t);
  // The name mixes Chinese characters, a space and quotes, so both forms in the disposition header
  // are tested: the plain one has an underscore for each quote and Chinese character, the other
  // has them percent-encoded as UTF-8.
  file('报告 "一".md', '0123456789');
  file('empty.txt', '');
  file('a.zip', 'zip');
  const [report, empty, zip] = await keep('报告 "一".md', 'empty.txt', 'a.zip');
  // Without a range the header is sent empty, which has to count as a request for the whole file.
  const fetched = (id: string, range = '') => fetch(`${gateway.url}/artifacts/${id}/content`, { headers: { range } });

  const whole = await fetched(report!);
  assert.equal(await whole.text(), '0123456789');
  const headers = {
    'content-type': 'text/markdown; charset=utf-8',
    'content-length': '10',
    'content-disposition': `attachment; filename="__ ___.md"; filename*=UTF-8''%E6%8A%A5%E5%91%8A%20%22%E4%B8%80%22.md`,
    'cache-control': 'private, no-store',
    'x-content-type-options': 'nosniff',
    'accept-ranges': 'bytes',
  };
  for (const [name, value] of Object.entries(headers)) assert.equal(whole.headers.get(name), value, name);
  assert.equal((await fetched(zip!)).headers.get('content-type'), 'application/octet-stream');

  // Ten bytes have the offsets 0 to 9. So `-4` means 6 to 9 and `2-99` is clipped at 9, while a
  // start at 10, a reversed span, a suffix of no bytes and a list of two ranges get 416.
  for (const [range, status, answer, span] of [
    ['bytes=0-0', 206, '0', 'bytes 0-0/10'],
    ['bytes=-4', 206, '6789', 'bytes 6-9/10'],
    ['bytes=5-', 206, '56789', 'bytes 5-9/10'],
    ['bytes=2-99', 206, '23456789', 'bytes 2-9/10'],
    ['bytes=10-', 416, '', 'bytes */10'],
    ['bytes=5-3', 416, '', 'bytes */10'],
    ['bytes=-0', 416, '', 'bytes */10'],
    ['bytes=0-1,3-4', 416, '', 'bytes */10'],
  ] as const) {
    const reply = await fetched(report!, range);
    // A body can be read only once, so it is taken as text before the status decides whether it is
    // file contents or JSON.
    const text = await reply.text();
    assert.deepEqual([reply.status, reply.headers.get('content-range')], [status, span], range);
    if (status === 206) assert.equal(text, answer);
    else assert.equal(JSON.parse(text).code, 'bad_range');
  }
  // An empty file has no byte 0, so even an open range from the start can't be met, though a plain
  // request succeeds.
  assert.equal((await fetched(empty!, 'bytes=0-')).status, 416);
  assert.equal((await fetched(empty!)).status, 200);
});

test('whatever is no readable file of the workspace is refused', async (t) => {
  const { gateway, store, keep, file } = await startStored(t);
  const outside = path.join(gateway.workspace, '..', 'secret.md');
  fs.writeFileSync(outside, 'secret');
  file('page.svg');
  fs.mkdirSync(path.join(gateway.workspace, 'folder.md'));
  // The first link leads to a file inside the workspace and is refused all the same. The second is
  // a folder link, so the path below it looks local but ends outside.
  fs.symlinkSync(file('real.md'), path.join(gateway.workspace, 'link.md'));
  fs.symlinkSync(path.dirname(outside), path.join(gateway.workspace, 'way-out'));
  // Truncating to a greater length extends the file with zeros, here to one byte above 25 MB.
  fs.truncateSync(file('large.zip'), 25 * MB + 1);
  const cases = [
    ['gone.md', 404, 'artifact_file_missing'],
    ['../secret.md', 400, 'outside_workspace'],
    [outside, 400, 'outside_workspace'],
    ['way-out/secret.md', 400, 'outside_workspace'],
    ['link.md', 400, 'symlink_rejected'],
    ['folder.md', 400, 'not_a_file'],
    ['page.svg', 415, 'unsupported_type'],
    ['large.zip', 413, 'too_large'],
    ['', 400, 'bad_path'],
  ] as const;
  // The ids come back in the order of the paths, so `ids[i]` belongs to `cases[i]`.
  const ids = await keep(...cases.map(([name]) => name));
  for (const [i, [name, status, code]] of cases.entries()) {
    const reply = await gateway.get(`/artifacts/${ids[i]}/content`);
    assert.deepEqual([reply.status, reply.body.code], [status, code], name);
    // A refusal must not tell the client where the workspace lies.
    assert.ok(!JSON.stringify(reply.body).includes(gateway.workspace));
  }
  const question = await store.appendMessage({ sessionId: 'session-1', role: 'user' });
  // In turn: no such message, a user's message, a number that no record has (a_1_1 becomes
  // a_1_11), a leading space, and a path instead of an id. They all get the same answer.
  for (const id of ['a_0_1', `a_${question.id}_1`, `${ids[0]}1`, `%20${ids[0]}`, '..%2F..%2Fsecret.md']) {
    const reply = await gateway.get(`/artifacts/${id}`);
    assert.deepEqual([reply.status, reply.body.code], [404, 'artifact_not_found'], id);
  }
});

test('texts are previewed in pages or cut, pictures whole, archives not at all', async (t) => {
  const { gateway, keep, file } = await startStored(t);
  // The lines are joined without a final line feed, so exactly 4500 are counted, numbered from 0.
  file('long.csv', Array.from({ length: 4500 }, (_, i) => `行 ${i}`).join('\n'));
  file('wide.txt', 'x'.repeat(700 << 10));
  file('ledger.csv', encodeText('设备,状态\n水泵,开\n', 'gb18030')!);
  file('marked.csv', '\ufeff"设备"\n');
  file('a.png', Buffer.from([1, 2, 3]));
  file('a.zip');
  const names = ['long.csv', 'wide.txt', 'a.png', 'a.zip', 'ledger.csv', 'marked.csv'];
  const [long, wide, picture, zip, ledger, marked] = await keep(...names);
  const page = async (query: string) => (await gateway.get(`/artifacts/${long}/preview?${query}`)).body;

  const last = await page('offset=4000&limit=2000');
  assert.deepEqual([last.totalLines, last.eof, last.nextOffset], [4500, true, null]);
  assert.deepEqual([last.text.slice(0, 6), last.text.slice(-6)], ['行 4000', '行 4499']);
  // An empty or unreadable offset counts as 0 and a limit of 0 as the default of 2000, but a
  // negative limit becomes 1. An offset beyond the end is drawn back to 4500, where no lines are
  // left.
  for (const [query, lines, offset, next] of [
    ['offset=', 2000, 0, 2000],
    ['offset=1&limit=9000', 4499, 1, null],
    ['limit=-3', 1, 0, 1],
    ['offset=abc&limit=0', 2000, 0, 2000],
    ['offset=99999', 0, 4500, null],
  ] as const) {
    const { text, ...found } = await page(query);
    // Splitting an empty text still gives one part, so no lines must be counted separately.
    assert.equal(text ? text.split('\n').length : 0, lines, query);
    assert.deepEqual([found.offset, found.nextOffset], [offset, next], query);
  }

  // Pages and whole previews are read by different code, so both are checked for the conversion to
  // UTF-8 and the removed byte order mark.
  for (const [id, first, all] of [
    [ledger, '设备,状态', '设备,状态\n水泵,开\n'],
    [marked, '"设备"', '"设备"\n'],
  ]) {
    assert.equal((await gateway.get(`/artifacts/${id}/preview?limit=1`)).body.text, first);
    const whole = await fetch(`${gateway.url}/artifacts/${id}/preview`);
    // Bytes are compared because `text()` would itself drop a byte order mark and hide one that
    // was left in.
    assert.deepEqual([...(await whole.bytes())], [...Buffer.from(all!)]);
  }

  // The file has 700 KB in a single line, so the cut falls after 512 << 10 = 524288 characters of
  // one byte each, and the note follows.
  const cut = await fetch(`${gateway.url}/artifacts/${wide}/preview`);
  assert.equal(cut.headers.get('x-artifact-truncated'), '1');
  assert.match(await cut.text(), /^x{524288}\n\n…（文件较大，预览只显示前 512 KB，完整内容请下载）\n$/);
  const shown = await fetch(`${gateway.url}/artifacts/${picture}/preview`);
  assert.equal(shown.headers.get('content-disposition')!.split(';')[0], 'inline');
  assert.deepEqual(new Uint8Array(await shown.arrayBuffer()), new Uint8Array([1, 2, 3]));
  assert.equal((await gateway.get(`/artifacts/${zip}/preview`)).status, 415);
});

test('only the desktop host learns where a file lies, also of a large one', async (t) => {
  const { gateway, keep, file } = await startStored(t);
  const place = file('large.zip');
  // The file keeps its first four bytes, "text", and is filled up with zeros. The expected hash
  // below is built the same way.
  fs.truncateSync(place, 30 * MB);
  const [id] = await keep('large.zip');
  const located = await gateway.get(`/artifacts/${id}/locate`, { 'x-davudov-local-token': TOKEN });
  assert.deepEqual(located.body, { code: 0, id, absPath: place, name: 'large.zip' });
  // An empty token, one that lacks its first character, and one of the right length in the wrong
  // case.
  for (const token of ['', TOKEN.slice(1), TOKEN.toUpperCase()]) {
    const refused = await gateway.get(`/artifacts/${id}/locate`, { 'x-davudov-local-token': token });
    assert.deepEqual([refused.status, refused.body.code], [403, 'forbidden']);
  }
  const meta = (await gateway.get(`/artifacts/${id}`)).body;
  assert.deepEqual([meta.size, meta.sha256], [30 * MB, sha256(Buffer.alloc(30 * MB).fill('text', 0, 4))]);
  assert.ok(!JSON.stringify(meta).includes(gateway.workspace));
});

test('a clean-up forgets records without a file and leaves the others their ids', async (t) => {
  const { gateway, keep, file } = await startStored(t);
  file('b.md');
  file('c.md');
  // `a.md` was not written, so the first record is the stale one. The second must still be found
  // by its old id afterwards: the remaining records are not renumbered.
  const [gone, kept] = await keep('a.md', 'b.md', 'c.md');
  const { removedIds, codes, ...counts } = (
    await gateway.send('POST', '/artifacts/cleanup', { sessionId: 'session-1' })
  ).body.data;
  assert.deepEqual([removedIds, codes], [[gone], { not_found: 1 }]);
  assert.deepEqual(counts, {
    sessionId: 'session-1',
    allSessions: false,
    sessions: 1,
    checked: 3,
    removed: 1,
    kept: 2,
    messages: 1,
  });
  assert.equal((await gateway.get(`/artifacts/${kept}/content`)).body, 'text');
  const unknown = await gateway.send('POST', '/artifacts/cleanup', { sessionId: 'session-2' });
  assert.deepEqual([unknown.status, unknown.body.code], [404, 'session_not_found']);
});

test('a clean-up forgets nothing while the workspace is away, nor of all sessions by mistake', async (t) => {
  const { gateway, store, keep, file } = await startStored(t);
  file('a.md');
  const ids = await keep('a.md');
  const cleanUp = async (sessionId?: unknown) => {
    const { status, body } = await gateway.send('POST', '/artifacts/cleanup', { sessionId });
    return [status, body.code];
  };
  // Renaming the folder stands for a disk that is not connected. Without a check of the workspace
  // itself each file would seem gone, and the records would be lost.
  const away = `${gateway.workspace}-away`;
  fs.renameSync(gateway.workspace, away);
  assert.deepEqual(await cleanUp('session-1'), [503, 'workspace_missing']);
  assert.deepEqual(await cleanUp(), [503, 'workspace_missing']);
  fs.renameSync(away, gateway.workspace);
  // Now the record really is stale. If one of the wrong session ids below passed for none, the
  // clean-up of all sessions would remove it.
  fs.rmSync(path.join(gateway.workspace, 'a.md'));
  for (const wrong of [['session-1'], { id: 'session-1' }, true]) {
    assert.deepEqual(await cleanUp(wrong), [404, 'session_not_found']);
  }
  // The record is still there, so none of the calls above changed the message.
  const [message] = await store.getMessages('session-1');
  assert.deepEqual(
    message!.artifacts.map(({ id }) => id),
    ids,
  );
});
