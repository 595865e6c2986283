/*
 * Checks the in-memory reader against archives from `buildZip`, from another program and from a
 * helper that packs as Windows does. Sound archives must give back their names, order and bytes,
 * with limits on the unpacked size. For the refusals, single header fields of a good archive are
 * overwritten, and each row names the error that the reader must give. Some faults show when the
 * archive is opened, others only when an entry is read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildZip, openZip, readJsonEntry, sha256Hex } from '#artifact';
import { packOnWindows } from '#tests/archives';

// Written by Python's zipfile to a stream: sizes behind the data, one entry deflated, a comment at the end.
const foreign = Buffer.from(
  'UEsDBBQACAAAAAAAIVwAAAAAAAAAAAAAAAANAAAAbWFuaWZlc3QuanNvbnsibmFtZSI6IuazteWNoeeJhyJ9UEsHCLsxvjEUAAAAFAAAAFBLAwQU' +
    'AAgICAAAACFcAAAAAAAAAAAAAAAAEgAAAOmhtemdoi/pppbpobUuaHRtbHu2eeuzUTSKRtEoGgoIAFBLBwg54gi+DwAAALAEAABQSwECFAMUAAgA' +
    'AAAAACFcuzG+MRQAAAAUAAAADQAAAAAAAAAAAAAAgAEAAAAAbWFuaWZlc3QuanNvblBLAQIUAxQACAgIAAAAIVw54gi+DwAAALAEAAASAAAAAAAA' +
    'AAAAAACAAU8AAADpobXpnaIv6aaW6aG1Lmh0bWxQSwUGAAAAAAIAAgB7AAAAngAAAA4AbWFkZSBlbHNld2hlcmU=',
  'base64',
);

/**
 * The fixed digest below depends on these names, bytes and their order. Packed, they take 137
 * bytes of headers and data, 168 of directory and 22 of end record, 327 in all.
 */
const entries = [
  { name: 'manifest.json', data: Buffer.from('{"name":"泵"}') },
  { name: '页面/a.bin', data: Buffer.from([0, 1, 255]) },
  { name: 'empty', data: Buffer.alloc(0) },
];

/** The archive with some of its bytes changed; `at` counts from the end record when negative. */
function patched(at: number, ...bytes: number[]): Buffer {
  // A new archive for each call, so changes never add up. It has no comment, so -12 is the entry
  // count in the end record, -10 the directory's size and -6 its offset.
  const zip = buildZip(entries);
  zip.set(bytes, at < 0 ? zip.length + at : at);
  return zip;
}

test('what is packed is read back, in order and always as the same bytes', () => {
  const zip = openZip(buildZip(entries));
  assert.deepEqual(zip.names, ['manifest.json', '页面/a.bin', 'empty']);
  for (const { name, data } of entries) assert.deepEqual(zip.read(name), data, name);
  assert.deepEqual(readJsonEntry(zip, 'manifest.json'), { name: '泵' });
  assert.throws(() => readJsonEntry(zip, '页面/a.bin'), SyntaxError);
  // Any change to a header field, the fixed date or the order of writing shows up here, even if
  // the reader would still accept the result.
  assert.equal(sha256Hex(buildZip(entries)), '69456e7c3e496d8cca7f1c9552215d4bcfd17194afe5edccdc750d28479c1b13');
  // An archive without entries is the bare end record: 22 bytes, the least that `openZip` accepts.
  assert.deepEqual(openZip(buildZip([])).names, []);
});

test('archives of other programs', () => {
  const zip = openZip(foreign);
  assert.deepEqual(zip.names, ['manifest.json', '页面/首页.html']);
  assert.deepEqual(readJsonEntry(zip, 'manifest.json'), { name: '泵卡片' });
  // 400 characters of three UTF-8 bytes each give the 1200 bytes that the limit test below counts
  // on.
  assert.equal(zip.read('页面/首页.html').toString(), '泵'.repeat(400));
});

test('names are read as whoever packed them wrote them', () => {
  // A maker other than Windows, without the UTF-8 mark, leaves the encoding open. In GB18030 `水位`
  // is CB AE CE BB, which is also valid UTF-8, but `首页.html` is not, so both are read as GB18030.
  // A `\` becomes `/` only for Windows, and only after decoding, or it would split 錦. A leading
  // `./` goes only if every name has it. Parts such as `..` stay in the name; `writeFiles` is what
  // refuses a path that leads out.
  const cases: [packed: string[], maker: Parameters<typeof packOnWindows>[1], names: string[]][] = [
    [['首页.html', '水位/图片.png'], {}, ['首页.html', '水位/图片.png']],
    [['js\\报表.js', '錦\\a.js'], { madeBy: 10 }, ['js/报表.js', '錦/a.js']], // the last byte of 錦 is a `\`
    [['js\\报表.js'], { flags: 0x800 }, ['js/报表.js']],
    [['水位', '首页.html'], { madeBy: 3 }, ['水位', '首页.html']],
    [['js\\a.js'], { madeBy: 3 }, ['js\\a.js']],
    [['./', './a.js', './b/../../c'], { madeBy: 3 }, ['a.js', 'b/../../c']],
    [['./a.js', 'a.js'], { madeBy: 3 }, ['./a.js', 'a.js']],
    [['', 'a.js'], { madeBy: 3 }, ['', 'a.js']],
  ];
  for (const [packed, maker, names] of cases) {
    const zip = openZip(packOnWindows(Object.fromEntries(packed.map((name) => [name, `in ${name}`])), maker));
    assert.deepEqual(zip.names, names);
    // The content repeats the packed name, so this shows that a decoded or shortened name still
    // leads to its own entry.
    assert.equal(zip.read(names.at(-1)!).toString(), `in ${packed.at(-1)}`);
  }
});

test('a document is read with its mark, and in whatever encoding it was saved', () => {
  // The first begins with the UTF-8 byte order mark `ef bb bf`, the last with the UTF-16LE mark
  // `ff fe`, and the middle one has no mark.
  const texts = ['efbbbf7b2261223a22e6b3b5227d', '7b2261223a22b1c3227d', 'fffe7b002200610022003a002200f56c22007d00'];
  for (const text of texts) {
    const zip = openZip(buildZip([{ name: 'a.json', data: Buffer.from(text, 'hex') }]));
    assert.deepEqual(readJsonEntry(zip, 'a.json'), { a: '泵' });
  }
});

test('an entry is unpacked up to its limit', () => {
  // One entry is deflated and one stored, so both ways of enforcing the limit are used: zlib's
  // output limit and a comparison of lengths.
  for (const [archive, name, size] of [
    [foreign, '页面/首页.html', 1200],
    [buildZip(entries), '页面/a.bin', 3],
  ] as const) {
    const zip = openZip(archive);
    assert.equal(zip.read(name, size).length, size);
    for (const limit of [size - 1, 0]) {
      assert.throws(() => zip.read(name, limit), { message: `zip_entry_too_large:${name}` });
    }
  }
});

test('whatever is no sound archive is refused', () => {
  const zip = buildZip(entries);
  const directoryAt = zip.readUInt32LE(zip.length - 6);
  // These fail in `openZip` itself. Writing 0, 1 at -10 turns the directory's size from 168 into
  // 256, and 137 + 256 lies beyond the 327 bytes. With a count of 9, the fourth entry would have
  // to begin where the end record lies.
  const opening: [string, Uint8Array, string][] = [
    ['21 bytes', Buffer.alloc(21), 'zip_too_small'],
    ['no end record', Buffer.alloc(22), 'zip_no_eocd'],
    ['end record too far in front', Buffer.concat([zip, Buffer.alloc(65_536)]), 'zip_no_eocd'],
    ['65535 entries', patched(-12, 0xff, 0xff), 'zip64_not_supported'],
    ['directory beyond 4 GiB', patched(-6, 255, 255, 255, 255), 'zip64_not_supported'],
    ['directory beyond the end', patched(-10, 0, 1), 'zip_bad_cd'],
    ['more entries than there are', patched(-12, 9), 'zip_bad_entry'],
    ['name beyond the end', patched(directoryAt + 28, 0xff, 0xff), 'zip_bad_entry'],
  ];
  for (const [name, bytes, message] of opening) assert.throws(() => openZip(bytes), { message }, name);
  // The search goes back at most 65,535 bytes from the last possible place, so this much behind
  // the record is still found and the 65,536 above are not.
  assert.equal(openZip(Buffer.concat([zip, Buffer.alloc(65_535)])).names.length, 3, 'longest comment');

  // These open without complaint, since only the directory is read then. The bytes 0, 9 make 2304,
  // far beyond the archive, as packed size and as header offset.
  const reading: [string, Uint8Array, string][] = [
    ['unknown method', patched(directoryAt + 10, 12), 'zip_unsupported_method:12'],
    ['a password', patched(directoryAt + 8, 1), 'zip_encrypted'],
    ['data beyond the end', patched(directoryAt + 20, 0, 9), 'zip_bad_entry'],
    ['header beyond the end', patched(directoryAt + 42, 0, 9), 'zip_bad_local_header'],
    ['no header', patched(0, 1), 'zip_bad_local_header'],
  ];
  for (const [name, bytes, message] of reading) {
    assert.throws(() => openZip(bytes).read('manifest.json'), { message }, name);
  }
  assert.throws(() => openZip(zip).read('a'), { message: 'zip_no_entry:a' });
});
