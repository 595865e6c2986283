/*
 * Writes to a journal with `audit` and reads it back with `readAudit`, each test in a temporary
 * folder of its own. The tests cover what is trimmed or dropped on writing, how a read filters and
 * limits, and that a failing disk reaches no caller.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { tempDir } from '#tests/support';
import { audit, readAudit } from './audit.ts';

test('the journal keeps small fields, and nothing that looks like a secret', async (t) => {
  // This folder doesn't exist yet; the first record has to create it.
  const folder = path.join(tempDir(t), 'new');
  // One over the limit of 300: `long` is cut and gets an ellipsis, `whole` with exactly 300 stays
  // as it is.
  const long = 'x'.repeat(301);
  // `passed` is harmless but lost, since the pattern finds `pass` anywhere in a name.
  audit(folder, {
    actor: 'ops',
    action: 'a'.repeat(70),
    target: 'user:u_1',
    detail: {
      comment: '',
      password: 'p',
      passed: 3,
      newToken: 't',
      API_KEY: 'k',
      gone: null,
      nested: { a: 1 },
      long,
      whole: long.slice(1),
      list: [...Array(25).keys()].map((n) => (n ? 'y'.repeat(81) : 7)),
    },
  });
  audit(folder, { action: 'dev.status', detail: { hash: 'h' } });
  const records = await readAudit(folder);
  // Looked up by actor, because both records may carry the same millisecond.
  const [first, second] = ['ops', 'admin'].map((actor) => records.find((record) => record.actor === actor));
  assert.match(first!.at, /^\d{4}-\d\d-\d\dT[\d:]+\.\d{3}Z$/);
  assert.deepEqual(
    { ...first, at: '' },
    {
      at: '',
      actor: 'ops',
      action: 'a'.repeat(60),
      target: 'user:u_1',
      detail: {
        comment: '',
        long: `${long.slice(1)}…`,
        whole: long.slice(1),
        list: [7, ...Array(19).fill('y'.repeat(80))],
      },
    },
  );
  // `hash` was the only detail, so the record has no `detail` key at all.
  assert.deepEqual({ ...second, at: '' }, { at: '', actor: 'admin', action: 'dev.status', target: '' });
});

test('a read filters the last 500 lines and passes over damaged ones', async (t) => {
  const folder = tempDir(t);
  const line = (n: number) =>
    JSON.stringify({
      at: `2027-01-01T00:00:${String(Math.floor(n / 60)).padStart(2, '0')}.000Z`,
      actor: n % 2 ? 'ops' : 'admin',
      action: n < 100 ? 'old' : 'new',
      target: `app:pump${n % 3 ? '' : '-card'}@${n}`,
    });
  // Of the last 500 lines, 100 to 599, one is torn and one lacks an action, which leaves 498.
  const lines = [...Array(600).keys()].map((n) => (n === 300 ? '{"torn' : n === 301 ? '{"actor":"ops"}' : line(n)));
  fs.writeFileSync(path.join(folder, 'audit.jsonl'), `${lines.join('\n')}\n\n`);

  assert.equal((await readAudit(folder, { limit: 1000 })).length, 498);
  assert.equal((await readAudit(folder, { limit: 0 })).length, 100);
  assert.equal((await readAudit(folder, { limit: -5 })).length, 1);
  assert.equal((await readAudit(folder, { action: 'old' })).length, 0);
  const cards = await readAudit(folder, { actor: 'ops', target: 'app:pump-card', limit: 3 });
  assert.deepEqual(
    cards.map(({ target }) => target),
    ['app:pump-card@543', 'app:pump-card@549', 'app:pump-card@555'], // one moment: in the order of the file
  );
});

test('a journal that cannot be written or read disturbs nobody', async (t) => {
  const folder = path.join(tempDir(t), 'file');
  // A file where the folder should be makes both writing and reading fail.
  fs.writeFileSync(folder, '');
  const warn = t.mock.method(console, 'warn', () => {});
  audit(folder, { action: 'admin.login' });
  assert.match(String(warn.mock.calls[0]!.arguments[0]), /^\[market\] 审计写入失败（不影响主操作）：/);
  assert.deepEqual(await readAudit(folder), []);
});
