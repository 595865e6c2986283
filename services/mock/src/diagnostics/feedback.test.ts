/*
 * Sends feedback to a running gateway and checks what is stored, what is refused and what the list
 * shows. Ratings and the older text form go to the same address and are told apart by their kind.
 * The second test writes the feedback file itself, to get a damaged line and then a failing write.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startGateway } from '#tests/gateway';

test('ratings and the older form are stored as they are meant', async (t) => {
  const gateway = await startGateway(t);
  // Gives the stored record on success, otherwise status, code and message, so that one comparison
  // covers a refusal.
  const send = async (body: unknown, headers = {}) => {
    const reply = await gateway.send('POST', '/feedback', body, headers);
    return reply.status === 200 ? reply.body.data.record : [reply.status, reply.body.code, reply.body.message];
  };
  const at = '2026-01-02T03:04:05+08:00';
  // The kind is trimmed, the reason is dropped because a like has none, the empty note becomes
  // null and the number 7 becomes text.
  const like = await send({ kind: ' like ', reason: 'no', note: '', text: ' good ', sessionId: 's', messageId: 7, at });
  assert.match(like.id, /^fb_[0-9a-f]{8}$/);
  const { id: _, ...stored } = like;
  const expected = { kind: 'like', reason: null, note: null, text: 'good', sessionId: 's', messageId: '7', at };
  assert.deepEqual(stored, expected);
  // A date without a time is not accepted as at; the current time replaces it, whose ISO form has
  // 24 characters.
  const dislike = await send({ kind: 'dislike', reason: '慢'.repeat(101), at: '2026-01-02' });
  assert.deepEqual([dislike.reason.length, dislike.at.length], [100, 24]);

  // Each emoji takes two UTF-16 units, so a limit counted in units would keep 1000 of them. The
  // limit counts code points: all 2000 stay and the x goes.
  const form = await send({ text: `${'😀'.repeat(2000)}x`, rating: '4' }, { 'x-app-id': 'demo' });
  assert.deepEqual([[...form.text].length, form.rating, form.appId, form.sessionId], [2000, 4, 'demo', null]);
  assert.equal((await send({ text: 'x', rating: 'good' })).rating, null);

  assert.deepEqual(await send({ kind: 'Like' }), [400, 400, 'bad_kind']);
  assert.deepEqual(await send({ text: '  ' }), [400, 4400, 'text_required']);
  assert.deepEqual(await send(['text']), [400, 4400, 'text_required']);
  // The like, the dislike and the two forms were stored; the three refused bodies left nothing in
  // the file.
  assert.equal((await gateway.get('/feedback')).body.data.total, 4);
});

test('the newest twenty are shown; what cannot be read or written is said', async (t) => {
  const gateway = await startGateway(t);
  const file = path.join(gateway.install, 'var/feedback/feedback.jsonl');
  assert.deepEqual((await gateway.get('/feedback')).body.data, { total: 0, items: [] });
  fs.mkdirSync(path.dirname(file), { recursive: true });
  const lines = Array.from({ length: 25 }, (_, n) => (n === 23 ? '{"text":' : JSON.stringify({ text: String(n) })));
  fs.writeFileSync(file, `${lines.join('\n')}\n`);
  const { total, items } = (await gateway.get('/feedback')).body.data;
  assert.deepEqual([total, items.length, items[0].text, items.at(-1).text], [25, 19, '24', '5']);

  fs.rmSync(file);
  // A directory in the place of the file makes the append fail.
  fs.mkdirSync(file);
  const failed = await gateway.send('POST', '/feedback', { text: 'x' });
  assert.deepEqual([failed.status, failed.body.code, failed.body.message], [500, 4500, 'feedback_write_failed']);
});
