/*
 * Feeds chunks straight into `passLog` under a clock set by hand and checks what comes out.
 */
import assert from 'node:assert/strict';
import { PassThrough, Writable } from 'node:stream';
import { test } from 'node:test';
import { passLog } from './log-limit.ts';

test('a connector that never stops printing is cut short, and heard again a minute later', () => {
  let [said, now] = ['', 0];
  const from = new PassThrough();
  const to = new Writable({
    write(chunk, _, done) {
      said += chunk;
      done();
    },
  });
  passLog('bas-rest', from, to, () => now);
  const print = (text: string) => from.emit('data', Buffer.from(text));
  print('started ');
  print('x'.repeat(70_000));
  // `started ` and the x's make 70,008 bytes, over the 65,536 of a minute: that chunk still passes
  // whole, the notice follows, and `more` is dropped.
  print('more');
  assert.match(said, /^\[lconn bas-rest\] started x{70000}\n\[lconn bas-rest\] 输出过多，这一分钟内不再记录\n$/);
  now = 60_000;
  print('again\n水');
  print('位\n');
  assert.match(said, /\n\[lconn bas-rest\] again\n\[lconn bas-rest\] 水位\n$/);
});
