/*
 * Checks how saved pictures are named: first a table of suggested names and addresses with their
 * expected results, then repeated names in a real temporary folder.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { tempDir } from '#tests/support';
import { safeImageName, uniqueFilePath } from './file-names.ts';

test('a picture gets a name that every system takes, and that leads nowhere', () => {
  const url = 'http://127.0.0.1:18080/files/%E6%B3%B5%201.webp?size=2';
  // For '../../.bashrc' the slashes become marks and the leading dots go, leaving _.._.bashrc; six
  // letters are too long for an extension, so .png is added.
  const cases: [name: string, url: string, file: string][] = [
    [' photo ', url, 'photo.png'],
    ['', url, '泵 1.webp'],
    ['', 'http://127.0.0.1/', 'image.png'],
    ['', 'http://127.0.0.1/%E6', 'image.png'],
    ['', 'http://127.0.0.1/..%2F..%2Fa.png', '_.._a.png'],
    ['../..', url, '_.png'],
    ['...', url, 'image.png'],
    ['../../.bashrc', url, '_.._.bashrc.png'],
    ['a<b>:c.jpeg', url, 'a_b_c.jpeg'],
    ['a.abcdef', url, 'a.abcdef.png'],
    ['a.x', url, 'a.x.png'],
  ];
  for (const [name, address, file] of cases) assert.equal(safeImageName(name, address), file, `${name} ${address}`);
});

test('no file is replaced by one of its name', (t) => {
  const folder = tempDir(t);
  const next = (name: string) => {
    const file = uniqueFilePath(folder, name);
    // uniqueFilePath looks only at what exists, so without this write the same name would come
    // back.
    fs.writeFileSync(file, '');
    return path.basename(file);
  };
  const names = ['a.b.png', 'a.b.png', 'a.b.png', '.png', '.png'].map(next);
  assert.deepEqual(names, ['a.b.png', 'a.b-1.png', 'a.b-2.png', '.png', '.png-1']);
  // With -1 and -2 there already, this fills the numbers up to the last one tried.
  for (let count = 3; count <= 999; count++) fs.writeFileSync(path.join(folder, `a.b-${count}.png`), '');
  assert.throws(() => next('a.b.png'), /太多/);
});
