/*
 * Writes small archives to a temporary folder and reads them back through `openZipFile`, as stored
 * and as deflated entries. Since `buildZip` only stores, a helper here turns its output into a
 * deflated archive and can make it lie about the unpacked size. The tests cover whole and partial
 * reads, stopping early, and entries whose size is wrong.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { crc32, deflateRawSync } from 'node:zlib';
import { buildZip, openZipFile, type ZipFile } from '#artifact';
import { tempDir } from '#tests/support';

/**
 * 168,890 bytes, so the stored entry takes more than two of the 64 KiB pieces in which the file is
 * read.
 */
const text = Buffer.from(Array.from({ length: 30_000 }, (_, i) => `${i} `).join(''));

/** An archive of one deflated entry, which says that it holds `size` bytes. */
function deflated(data: Buffer, size = data.length): Buffer {
  const packed = deflateRawSync(data);
  const zip = buildZip([{ name: 'a.txt', data: packed }]);
  // The end record is the last 22 bytes and holds the directory's offset at byte 16, six bytes
  // before the end.
  const directory = zip.readUInt32LE(zip.length - 6);
  for (const [at, to] of [
    [directory + 10, 8],
    [8, 8],
  ] as const)
    zip.writeUInt16LE(to, at);
  // The packed size at `directory + 20` stays, because `buildZip` already wrote the length of the
  // compressed bytes there.
  zip.writeUInt32LE(crc32(data), directory + 16);
  zip.writeUInt32LE(size, directory + 24);
  return zip;
}

async function open(t: TestContext, archive: Buffer): Promise<ZipFile> {
  const file = path.join(tempDir(t), 'a.zip');
  fs.writeFileSync(file, archive);
  const zip = await openZipFile(file);
  t.after(zip.close);
  return zip;
}

test('entries are read from the disk, whole and in part', async (t) => {
  const stored = buildZip([
    { name: 'empty', data: Buffer.alloc(0) },
    { name: 'a.txt', data: text },
  ]);
  for (const archive of [stored, deflated(text)]) {
    const zip = await open(t, archive);
    const { size, stream } = await zip.entry('a.txt');
    assert.equal(size, text.length);
    assert.deepEqual(await zip.read('a.txt', text.length), text);
    // `end` is inclusive: `[0, 0]` is one byte, and the middle range is 70,001 bytes, too long for
    // a single piece.
    for (const [start, end] of [
      [0, 0],
      [70_000, 140_000],
      [text.length - 1, text.length - 1],
    ] as const) {
      const part = Buffer.concat(await stream({ start, end }).toArray());
      assert.deepEqual(part, text.subarray(start, end + 1));
    }
    await assert.rejects(zip.read('a.txt', 10), { message: 'zip_entry_too_large:a.txt' });
    await assert.rejects(zip.read('b.txt', 10), { message: 'zip_no_entry:b.txt' });
  }
  const zip = await open(t, stored);
  assert.deepEqual(zip.names, ['empty', 'a.txt']);
  // With size 0 the default range ends at -1, before its start, so the stream is empty and a limit
  // of 0 is enough.
  assert.equal((await zip.read('empty', 0)).length, 0);
});

test('whoever reads the beginning of a large entry can go on with the archive', async (t) => {
  // Random bytes hardly shrink, so the deflated archive also has much left unread when the reader
  // stops after ten bytes.
  const large = randomBytes(1 << 20);
  for (const archive of [buildZip([{ name: 'a.txt', data: large }]), deflated(large)]) {
    const zip = await open(t, archive);
    const { stream } = await zip.entry('a.txt');
    assert.deepEqual(Buffer.concat(await stream({ start: 0, end: 9 }).toArray()), large.subarray(0, 10));
    assert.deepEqual(await zip.read('a.txt', large.length), large);
  }
});

test('an entry that holds something else than it says fails', async (t) => {
  // One byte too few, one too many and far too many. The limit below lies above each of these
  // sizes, so the failure comes from counting the unpacked bytes.
  for (const size of [text.length - 1, text.length + 1, 0xfffffffe]) {
    const zip = await open(t, deflated(text, size));
    await assert.rejects(zip.read('a.txt', 0xffffffff), { message: 'zip_bad_entry' });
  }
  await assert.rejects(open(t, Buffer.from('no archive')), { message: 'zip_no_eocd' });
  // Cutting nine bytes off the front shifts everything, but the directory still seems to end 13
  // bytes before the end of the file. The offset passes, and the missing header signature is what
  // fails.
  await assert.rejects(open(t, deflated(text).subarray(9)), /zip_bad/);
});
