/*
 * Calls the worker's `fetch` directly, with a bucket in memory in place of the platform's storage.
 * `ask` builds the request and a new bucket for each call, so no state passes between cases. The
 * tables vary range, tag, method and path, and compare status, headers and the bytes that arrive.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import worker, { type Bucket } from './index.ts';

const KEY = 'artifacts/1.2.0/a.exe';
/**
 * The quote and the Chinese letters can't go into a quoted plain file name as they are.
 */
const CHINESE = 'artifacts/1.2.0/安装"包.exe';
/**
 * The nine letters repeat, so a part from byte 100 starts with "n" and differs from the beginning.
 */
const BYTES = Buffer.alloc(1000, 'installer');

/** A storage that refuses a range without a byte, as the platform's does, or else sends an empty part. */
function bucketWith(refuses: boolean): Bucket {
  return {
    async get(key, options) {
      if (key !== KEY && key !== CHINESE) return null;
      const { range } = options ?? {};
      const size = BYTES.length;
      // Each call makes new streams, because a stream can be read only once and the worker may
      // fetch the same object twice.
      const object = { size, httpEtag: '"e1"', body: new Blob([BYTES]).stream() };
      if (!range) return object;
      const offset = 'suffix' in range ? Math.max(0, size - range.suffix) : range.offset;
      // The length is cut to what is left after the offset: for 'bytes=1000-' that is 0, for
      // 'bytes=2000-3000' it is -1000.
      const length = Math.min('suffix' in range ? range.suffix : (range.length ?? size), size - offset);
      if (length <= 0 && refuses) throw new Error('The requested range is not satisfiable (10039)');
      const body = new Blob([BYTES.subarray(offset, offset + Math.max(0, length))]).stream();
      return { ...object, range: { offset, length }, body };
    },
  };
}

const ask = (path: string, init: RequestInit = {}, refuses = true) =>
  worker.fetch(new Request(`https://get.example${path}`, init), { BUCKET: bucketWith(refuses) });

test('an installer comes whole or from where a download broke off', async () => {
  // `to` is exclusive while the header's end is inclusive, so 'bytes=0-0' is one byte. The last
  // three texts are no single usable range, and the whole object comes with 200.
  const cases: [range: string, status: number, part: string | null, from: number, to: number][] = [
    ['', 200, null, 0, 1000],
    ['bytes=100-', 206, 'bytes 100-999/1000', 100, 1000],
    ['bytes=0-0', 206, 'bytes 0-0/1000', 0, 1],
    ['bytes=-100', 206, 'bytes 900-999/1000', 900, 1000],
    ['bytes=5-2', 200, null, 0, 1000],
    ['bytes=0-1,5-6', 200, null, 0, 1000],
    ['items=0-5', 200, null, 0, 1000],
  ];
  for (const [range, status, part, from, to] of cases) {
    for (const method of ['GET', 'HEAD']) {
      const reply = await ask(`/${KEY}`, { method, headers: range ? { range } : {} });
      const { headers } = reply;
      assert.deepEqual([reply.status, headers.get('content-range')], [status, part], range);
      // HEAD announces the same length as GET, though its body is empty.
      assert.equal(headers.get('content-length'), String(to - from));
      const body = Buffer.from(await reply.arrayBuffer());
      assert.ok(body.equals(method === 'GET' ? BYTES.subarray(from, to) : Buffer.alloc(0)));
    }
  }
});

test('who has everything already is told so', async () => {
  // When the bucket throws, the worker asks again without a range; when it sends an empty part, it
  // has the size at once. Either way the size of 1000 decides.
  for (const refuses of [true, false]) {
    for (const range of ['bytes=1000-', 'bytes=2000-3000', 'bytes=-0']) {
      const reply = await ask(`/${KEY}`, { headers: { range } }, refuses);
      assert.deepEqual([reply.status, reply.headers.get('content-range')], [416, 'bytes */1000'], range);
    }
  }
});

test('a download that goes on after the installer was replaced begins anew', async () => {
  // The tag is compared before the range is held against the size. That is why 'bytes=5000-' with
  // an old tag gives the whole object and not 416.
  const cases: [tag: string, range: string, status: number][] = [
    ['"e1"', 'bytes=100-', 206],
    ['"e1"', 'bytes=1000-', 416],
    ['"older"', 'bytes=100-', 200],
    ['"older"', 'bytes=5000-', 200], // the older one was longer
    ['"older"', '', 200],
  ];
  for (const [tag, range, status] of cases) {
    const reply = await ask(`/${KEY}`, { headers: { 'if-range': tag, ...(range && { range }) } });
    assert.equal(reply.status, status, `${tag} ${range}`);
    if (status === 200) assert.ok(Buffer.from(await reply.arrayBuffer()).equals(BYTES));
  }
});

test('only objects are read, whatever the path says', async () => {
  // An encoded slash doesn't split a path, so the dots in the second case show only after
  // decoding. '%E0' is broken UTF-8, and decoding it throws.
  const cases: [path: string, init: RequestInit, status: number, text: string][] = [
    ['/', {}, 400, 'bad key'],
    ['/artifacts%2F..%2Fx', {}, 400, 'bad key'],
    ['/a%2E%2Eb', {}, 400, 'bad key'],
    ['/%E0', {}, 400, 'bad key'],
    ['/artifacts/1.2.0/b.exe', {}, 404, 'not found'],
    [`/${KEY}`, { method: 'POST' }, 405, 'method not allowed'],
  ];
  for (const [path, init, status, text] of cases) {
    const reply = await ask(path, init);
    assert.deepEqual([reply.status, await reply.text()], [status, text], path);
  }
  const named = await ask(`/${encodeURI(CHINESE)}`);
  // The quote is dropped from both names. The plain one has an underscore for each of the three
  // Chinese letters, the encoded one keeps them.
  assert.equal(
    named.headers.get('content-disposition'),
    `attachment; filename="___.exe"; filename*=UTF-8''${encodeURIComponent('安装包.exe')}`,
  );
});
