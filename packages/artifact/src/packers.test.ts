/*
 * Checks the archive code against other programs in both directions. Archives packed by common
 * tools are read with `openZip` and `openZipFile`, which must agree; archives that can't be read
 * must fail with the expected message; and the output of `buildZip` must pass the tools' own
 * checks. Files are made in temporary folders, with the archive beside the packed folder.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { buildZip, openZip, openZipFile } from '#artifact';
import { runChild } from '#common';
import { hasProgram, needs, tempDir } from '#tests/support';

/**
 * Names outside ASCII test how each packer stores them, and the 400 equal lines give it something
 * to compress.
 */
const FILES = { 'manifest.json': '{"name":"水泵"}', '图片/水位.txt': '水位\n'.repeat(400), '首页.html': '<p>泵</p>' };

/**
 * The commands vary the locale, packing `.` or named entries, and compression, which `-0` turns
 * off.
 */
const PACKERS: [command: string, env?: NodeJS.ProcessEnv][] = [
  ['zip -r ../a.zip .', { LC_ALL: 'C.UTF-8' }],
  ['zip -r ../a.zip .', { LC_ALL: 'C' }],
  ['zip -r -0 ../a.zip manifest.json 图片 首页.html'],
  ['7z a ../a.zip .'],
  ['bsdtar -a -cf ../a.zip .'],
  ['bsdtar -a -cf ../a.zip manifest.json 图片 首页.html', { LC_ALL: 'C.UTF-8' }],
  ['python3 -m zipfile -c ../a.zip manifest.json 图片 首页.html'],
];

function folderOf(t: TestContext): string {
  const folder = path.join(tempDir(t), 'app');
  fs.mkdirSync(path.join(folder, '图片'), { recursive: true });
  for (const [name, text] of Object.entries(FILES)) fs.writeFileSync(path.join(folder, name), text);
  return folder;
}

async function run(command: string, cwd: string, env: NodeJS.ProcessEnv = {}): Promise<void> {
  // Split at single spaces without a shell, so quotes have no effect and no argument may contain a
  // space.
  const [program, ...args] = command.split(' ');
  const { ok, stdout, stderr } = await runChild(program!, args, { cwd, env: { ...process.env, ...env } });
  assert.ok(ok, `${command}: ${stdout}${stderr}`);
}

const programIn = (command: string) => command.split(' ')[0]!;

for (const [command, env] of PACKERS) {
  test(`an archive by ${[env?.LC_ALL, command].join(' ').trim()}`, needs(programIn(command)), async (t) => {
    const folder = folderOf(t);
    await run(command, folder, env);
    const file = path.join(folder, '../a.zip');
    const inMemory = openZip(fs.readFileSync(file));
    const onDisk = await openZipFile(file);
    t.after(onDisk.close);
    assert.deepEqual(inMemory.names, onDisk.names);
    // Packers may add entries for folders, whose names end in a slash, and choose their own order;
    // so folders are left out and both sides sorted.
    assert.deepEqual(inMemory.names.filter((name) => /[^/]$/.test(name)).sort(), Object.keys(FILES).sort());
    for (const [name, text] of Object.entries(FILES)) {
      assert.equal(inMemory.read(name).toString(), text);
      assert.equal((await onDisk.read(name, 10_000)).toString(), text);
    }
  });
}

test('an archive that can’t be read says why', needs('7z'), async (t) => {
  const folder = folderOf(t);
  const file = path.join(folder, '../a.zip');
  for (const [options, message] of [
    ['-tzip -pabc', 'zip_encrypted'],
    ['-tzip -pabc -mem=AES256', 'zip_encrypted'],
    ['-tzip -mm=LZMA', 'zip_unsupported_method:14'],
    ['-t7z', 'zip_no_eocd'],
  ] as const) {
    await run(`7z a ${options} ${file} manifest.json 图片`, folder);
    // Opening and reading share one function because the error may come from either step.
    assert.throws(() => openZip(fs.readFileSync(file)).read('图片/水位.txt'), { message }, options);
    // `7z a` adds to an archive that already exists, so each round needs the file gone.
    fs.rmSync(file);
  }
});

test('other programs take what is packed here', async (t) => {
  const file = path.join(tempDir(t), 'a.zip');
  fs.writeFileSync(file, buildZip(Object.entries(FILES).map(([name, text]) => ({ name, data: Buffer.from(text) }))));
  for (const command of ['unzip -t', '7z t', 'bsdtar -tf', 'python3 -m zipfile -t']) {
    // Programs that aren't installed are passed over, so fewer than four may do the checking.
    if (hasProgram(programIn(command))) await run(`${command} ${file}`, path.dirname(file));
  }
});
