/*
 * Checks rules of the chat page without a browser: which gateway address is accepted, what a
 * continued turn may carry, which cached session gives way when storage is full, and how stored
 * messages become rows. No test needs the result of another. The storage test puts a small
 * in-memory storage under the global `localStorage` and restores the former one afterwards; the
 * history test compares the merged rows as plain arrays.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cleanContinuePaths, clipContinueFrom } from '#contracts/continue-context';
import type { ReplayMessage } from '#contracts/sessions';
import { MOCK_BASE } from '../chat-api.ts';
import { readCache, writeCache } from '../history/chat-cache.ts';
import { mergeHistory } from '../history/history-rows.ts';

test('the gateway is looked for on this machine and on the page’s own host only', () => {
  const own = 'http://127.0.0.1:18080';
  const cases: [string, string | undefined, string][] = [
    ['', undefined, own],
    ['?api=http://127.0.0.1:9000/', undefined, 'http://127.0.0.1:9000'],
    ['?api=http://[::1]:9000', undefined, 'http://[::1]:9000'],
    ['?api=http://pages.example:9000', undefined, 'http://pages.example:9000'],
    ['?api=https://elsewhere.example', undefined, 'http://pages.example:18080'],
    ['?api=file:///etc', undefined, 'http://pages.example:18080'],
    ['?api=nonsense', 'http://gateway.example/', 'http://gateway.example'],
  ];
  for (const [search, injected, base] of cases) {
    // The expected base also picks the page's host, so both loopback addresses with port 9000 are
    // tried from pages.example, and a refused address falls back to port 18080 there.
    const hostname = base === own ? '127.0.0.1' : 'pages.example';
    assert.equal(MOCK_BASE({ hostname, search }, { DAVUDOV_API: injected }), base, search);
  }
});

test('a continued turn tells only of text and files that stay in the workspace', () => {
  // Each 𠮷 takes two UTF-16 units, so the 4000 that stay are 8000 units, with none cut in half.
  assert.equal(clipContinueFrom('𠮷'.repeat(5000)), '𠮷'.repeat(4000));
  const paths = ['./a\\b.md', 'a/b.md', '/etc/x', 'C:/x', 'a/../b', '..', ' c.md ', 'bad\nname', 7, ''];
  // The first two paths become the same `a/b.md`, which is listed once, and ` c.md ` is trimmed;
  // the other entries are dropped.
  assert.deepEqual(cleanContinuePaths(paths), ['a/b.md', 'c.md']);
  assert.equal(cleanContinuePaths(Array.from({ length: 30 }, (_, n) => `${n}.md`)).length, 20);
});

type Kept = Record<string, string>;

/** A browser storage with room for `size` characters. */
function smallStorage(size: number): Kept {
  // The methods sit on the prototype, so `Object.keys` and the spread below see stored entries
  // only.
  return Object.create({
    getItem(this: Kept, key: string) {
      return this[key] ?? null;
    },
    setItem(this: Kept, key: string, value: string) {
      // Only values count, with the new one in place of the old; a refused write leaves the old
      // value.
      if (Object.values({ ...this, [key]: value }).join('').length > size) throw new Error('quota');
      this[key] = value;
    },
    removeItem(this: Kept, key: string) {
      delete this[key];
    },
  });
}

test('a full browser storage makes room for the session that is open', (t) => {
  const before = Object.getOwnPropertyDescriptor(globalThis, 'localStorage')!;
  t.after(() => Object.defineProperty(globalThis, 'localStorage', before));
  const storage = smallStorage(1000);
  Object.defineProperty(globalThis, 'localStorage', { configurable: true, value: storage });
  storage['davudov.theme'] = 'brand';
  // 700 and 500 characters exceed the 1000 together, so writing the third entry costs the second;
  // `new`, though written first, stays.
  const texts = { new: '未发出', 'session-11111111': '旧'.repeat(700), 'session-22222222': '新'.repeat(500) };
  for (const [id, text] of Object.entries(texts)) writeCache(id, [{ role: 'user', text, meta: '' }]);
  assert.deepEqual(
    Object.keys(texts).map((id) => readCache(id).length),
    [1, 0, 1],
  );
  assert.equal(storage['davudov.theme'], 'brand');
});

const answer = (text: string, more: Partial<ReplayMessage> = {}) =>
  ({ role: 'assistant', text, trace: [], ...more }) as ReplayMessage;
const question = (text: string, more: Partial<ReplayMessage> = {}) =>
  ({ role: 'user', text, attachments: [], ...more }) as ReplayMessage;

test('answers of one turn make one bubble; failures, plans and repeats stand for themselves', () => {
  const file = (id: string) => ({ id, name: `${id}.md`, relPath: `${id}.md` }) as never;
  const rows = mergeHistory([
    question('问'),
    question('问'),
    answer('一', { turnId: '1', artifacts: [file('a')] }),
    answer('二', { turnId: '2', artifacts: [file('a'), file('b')] }),
    answer('<system-reminder>内部</system-reminder>'),
    answer('', { status: 'failed', error: 'stalled' }),
    answer('三'),
    answer('计划', { plan: true }),
    answer(''),
    question('问', { attachments: [{ name: 'p', kind: 'image', sizeLabel: '', path: 'C:\\up\\p.png', url: '' }] }),
  ]);
  // The repeated question and file `a` appear once, and the reminder and the empty answer leave no
  // row. `三` follows the failure, so it doesn't join `一` and `二`.
  assert.deepEqual(
    rows.map((row) => [row.role, row.text, row.status, row.turnIds.join(), row.arts.map(({ id }) => id).join()]),
    [
      ['user', '问', 'ok', '', ''],
      ['bot', '一\n\n二', 'ok', '1,2', 'a,b'],
      ['bot', '', 'failed', '', ''],
      ['bot', '三', 'ok', '', ''],
      ['bot', '计划', 'ok', '', ''],
      ['user', '问', 'ok', '', ''],
    ],
  );
  assert.equal(rows.at(-1)?.atts[0]?.relPath, 'p.png');
});
