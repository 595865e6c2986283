/*
 * Checks how attachments are stored, named, classified and served, and how the text of an image is
 * read and kept. Some tests go through a running gateway over HTTP, others call storeUpload
 * directly with the workspace set to a temporary directory. The reading of images runs against a
 * shell script that takes the place of powershell, so the outcome of each run is fixed by the
 * image's name.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { replaceFile } from '#common';
import { startGateway } from '#tests/gateway';
import { setEnv, tempDir } from '#tests/support';
import { storeUpload, UPLOAD_MAX_BYTES } from './uploads.ts';

const base64 = (text: string) => Buffer.from(text).toString('base64');

test('an attachment lands in the workspace and comes back for display', async (t) => {
  const gateway = await startGateway(t);
  const upload = async (body: object) => (await gateway.send('POST', '/upload', body)).body;
  const serve = (name: string) => fetch(`${gateway.url}/uploads/${encodeURIComponent(name)}`);

  // The line break inside the base64 must not disturb the decoding, and the slash, colon and
  // question mark of the name each become an underscore.
  const { data } = await upload({
    name: '泵 房/a:b?.png',
    dataBase64: `${base64('image').slice(0, 3)}\n${base64('image').slice(3)}`,
  });
  const stored = path.basename(data.relPath);
  assert.match(stored, /^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-泵 房_a_b_.png$/);
  assert.deepEqual(data, {
    name: '泵 房_a_b_.png',
    relPath: `uploads/${stored}`,
    path: path.join(gateway.workspace, 'uploads', stored),
    size: 5,
    mime: 'application/octet-stream',
    kind: 'image',
  });
  const shown = await serve(stored);
  // The type served comes from the file's extension, not from the general one reported at upload.
  assert.deepEqual([await shown.text(), shown.headers.get('content-type')], ['image', 'image/png']);
  assert.equal(shown.headers.get('content-disposition'), null);

  // Three uploads of one name at the same time will mostly fall into the same second, where the
  // exclusive write makes the later ones count on instead of overwriting.
  const uploads = await Promise.all(
    ['one', 'two', 'three'].map((text) => upload({ name: 'x.svg', dataBase64: base64(text) })),
  );
  const contents = uploads.map((reply) => fs.readFileSync(reply.data.path, 'utf8'));
  assert.deepEqual(contents, ['one', 'two', 'three']);
  const svg = await serve(path.basename(uploads[0].data.relPath));
  assert.deepEqual(
    [svg.headers.get('content-type'), svg.headers.get('content-disposition')],
    ['image/svg+xml', 'attachment'],
  );

  // One byte more than allowed. Encoding from offset 1 gives exactly the limit, which passes; the
  // whole buffer is refused, and its size still rounds to 25.0MB in the message.
  const most = Buffer.alloc(UPLOAD_MAX_BYTES + 1);
  assert.equal((await upload({ dataBase64: most.toString('base64', 1) })).data.size, UPLOAD_MAX_BYTES);
  const refused = { code: 4413, message: 'too_large: 25.0MB > 25MB' };
  assert.deepEqual(await upload({ dataBase64: most.toString('base64') }), refused);

  // It lies beside the uploads directory, so only a name that climbs out could reach it. The names
  // are sent encoded, which keeps fetch from resolving the dots itself. The last two are names a
  // file system cannot take, and they too must end as a plain 404.
  fs.writeFileSync(path.join(gateway.workspace, 'secret.png'), '');
  for (const name of ['../secret.png', '..\\secret.png', 'unknown', 'x\0', 'x'.repeat(300)]) {
    assert.equal((await serve(name)).status, 404, name);
  }
});

test('what an attachment is, and how large it may be', async (t) => {
  setEnv(t, { DAVUDOV_WORKSPACE: tempDir(t) });
  // Gives the kind on success and the message on refusal, so one comparison serves both.
  const store = async (file: { name?: string; mime?: string; dataBase64: string }) => {
    const stored = storeUpload({ name: '', mime: '', ...file });
    return stored.then(
      ({ kind }) => kind,
      (refusal) => refusal.message,
    );
  };
  // The first type counts as text because it contains "xml". The second shows that the MIME type
  // goes before the name and ignores case; the last two leave it empty, so the name decides.
  for (const [name, mime, kind] of [
    ['a.xlsx', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', 'text'],
    ['a.txt', 'VIDEO/mp4', 'video'],
    ['a.YML', '', 'text'],
    ['a.exe', '', 'file'],
  ] as const) {
    assert.equal(await store({ name, mime, dataBase64: 'YQ==' }), kind, name);
  }
  // Characters outside the base64 alphabet are skipped, which leaves no bytes at all.
  assert.equal(await store({ dataBase64: '!!' }), 'empty_file');
  const most = Buffer.alloc(UPLOAD_MAX_BYTES);
  assert.equal(await store({ dataBase64: most.toString('base64') }), 'file');
  const over = Buffer.concat([most, Buffer.alloc(1)]).toString('base64');
  assert.equal(await store({ dataBase64: over }), 'too_large: 25.0MB > 25MB');
});

test('a long name is cut to what file systems take, and one in Chinese keeps its extension', async (t) => {
  setEnv(t, { DAVUDOV_WORKSPACE: tempDir(t) });
  // First 94 characters are cut to 80, which costs the extension. Then 74 characters of 3 bytes
  // fit that limit but not 200 bytes: beside the 4 of ".png" 196 remain, enough for 65. The emoji
  // name has exactly 80 UTF-16 units and 156 bytes and stays whole. Without an extension 66
  // characters fit, at 198 bytes.
  for (const [name, stored] of [
    [`${'x'.repeat(90)}.png`, 'x'.repeat(80)],
    [`${'泵'.repeat(74)}.png`, `${'泵'.repeat(65)}.png`],
    [`${'😀'.repeat(38)}.png`, `${'😀'.repeat(38)}.png`],
    ['泵'.repeat(80), '泵'.repeat(66)],
  ] as const) {
    const upload = await storeUpload({ name, mime: '', dataBase64: 'YQ==' });
    assert.equal(upload.name, stored);
    assert.ok(upload.path.endsWith(`-${stored}`));
    // The recognised text is kept under the same name with a suffix, so that longer name must be
    // writable too. For the last case it has 20 bytes of time and dash, 198 of name and 8 of
    // suffix, 226 in all.
    replaceFile(`${upload.path}.ocr.txt`, 'the text of the picture');
  }
});

test('a file that could not be written whole leaves nothing behind', async (t) => {
  const workspace = tempDir(t);
  setEnv(t, { DAVUDOV_WORKSPACE: workspace });
  // Leaves part of a file and then fails, as a full disk would. The error has no EEXIST code, so
  // storeUpload must clean up and give up, not try the next number.
  t.mock.method(fs.promises, 'writeFile', async (file: string) => {
    fs.writeFileSync(file, 'ha');
    throw new Error('ENOSPC');
  });
  const stored = storeUpload({ name: 'a.png', mime: '', dataBase64: base64('half') });
  await assert.rejects(stored, { reason: 'write_failed', message: 'write_failed: ENOSPC' });
  assert.deepEqual(fs.readdirSync(path.join(workspace, 'uploads')), []);
});

test('the text of an image is read once and kept, unless the reading was cut off', async (t) => {
  const bin = tempDir(t);
  const log = path.join(bin, 'runs');
  // The sixth argument is the image, after the four switches and the script's path. Each run adds
  // a line to the log, so runs can be counted. The images stand for a normal result, an empty one
  // with a bad exit code, output without end, and a failure that writes only to stderr.
  const powershell = `#!/bin/sh
echo "$6" >> ${log}
case "$6" in
  *plain.png) printf 'LANG=en-US\\r\\nHello\\r\\nWorld\\r\\n';;
  *none.png) echo LANG=; exit 2;;
  *endless.png) echo LANG=en; yes;;
  *broken.png) echo "no engine" >&2; exit 1;;
esac`;
  fs.writeFileSync(path.join(bin, 'powershell'), powershell, { mode: 0o755 });
  const gateway = await startGateway(t, { PATH: `${bin}:${process.env.PATH}` });
  const read = async (body: object) => (await gateway.send('POST', '/ocr', body)).body;
  const uploads = path.join(gateway.workspace, 'uploads');
  fs.mkdirSync(uploads, { recursive: true });
  for (const name of ['plain', 'none', 'endless', 'broken']) fs.writeFileSync(path.join(uploads, `${name}.png`), '');

  // The install folder's packages are a link to the shipped ones; this gateway gets a script of its own.
  fs.unlinkSync(path.join(gateway.install, 'packages'));
  // The missing script is noticed before a process starts, so this adds no line to the log.
  assert.equal((await read({ relPath: 'uploads/plain.png' })).data.error, 'ocr_script_missing');
  const script = path.join(gateway.install, 'packages/runtime/ocr.ps1');
  fs.mkdirSync(path.dirname(script), { recursive: true });
  fs.writeFileSync(script, '');

  const fresh = { ok: true, lang: 'en-US', text: 'Hello\nWorld', chars: 11, cached: false, error: null, stderr: null };
  assert.deepEqual((await read({ relPath: '\\uploads/plain.png' })).data, fresh);
  // The kept file holds only the text, so a cached answer has no language.
  const kept = { ok: true, text: 'Hello\nWorld', chars: 11, cached: true };
  assert.deepEqual((await read({ path: path.join(uploads, 'plain.png') })).data, kept);
  assert.equal((await read({ relPath: 'uploads/plain.png', force: true })).data.cached, false);
  // Two runs, the first and the forced one; the line break at the end makes the third piece.
  assert.equal(fs.readFileSync(log, 'utf8').split('\n').length, 3);

  // Exit code 2 is not reported as an error, because the script did write to stdout; there is just
  // no text and no language.
  const none = { ok: false, lang: null, text: '', chars: 0, cached: false, error: null, stderr: null };
  assert.deepEqual((await read({ relPath: 'uploads/none.png' })).data, none);
  const broken = { ...none, error: 'exit code 1', stderr: 'no engine\n' };
  assert.deepEqual((await read({ relPath: 'uploads/broken.png' })).data, broken);
  // The part that was read is still returned, but as the run was cut off it must not be kept,
  // which the list of files below confirms.
  assert.equal((await read({ relPath: 'uploads/endless.png' })).data.ok, true);
  assert.deepEqual(
    fs.readdirSync(uploads).filter((name) => name.endsWith('.txt')),
    ['plain.png.ocr.txt'],
  );

  // A relative name given as `path` is refused even though the file exists, since only `relPath`
  // is resolved against the workspace. A directory and an empty request both count as no file.
  for (const [body, message] of [
    [{ relPath: '../a.png' }, 'outside_workspace'],
    [{ path: script }, 'outside_workspace'],
    [{ path: 'uploads/plain.png' }, 'outside_workspace'],
    [{ relPath: 'uploads' }, 'file_not_found'],
    [{}, 'file_not_found'],
  ] as const) {
    assert.equal((await read(body)).message, message);
  }
});
