/*
 * Tests how a brand is validated, read and saved, using real files in temporary folders that
 * `DAVUDOV_BRAND_FILE` points to. The variable is set before the first read, because the path is
 * looked up at each call.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { setEnv, tempDir } from '#tests/support';
import { DEFAULT_BRAND, readBrand, saveBrand, validateBrand } from './brand.ts';

test('a brand is checked field by field', () => {
  // Errors come grouped by check, not in the order of the input: colours, then lengths, then the
  // empty name. Exactly 200 characters still pass, and the unknown `more` is no error.
  const cases: [unknown, string[]][] = [
    [{}, []],
    [{ primary: '#00b3a4', footer: '字'.repeat(200), more: 1 }, []],
    [[], ['brand 必须是对象']],
    [null, ['brand 必须是对象']],
    [
      { name: ' ', icp: 'x'.repeat(201), accent: 'red', primary: '#12345' },
      ['primary 必须是 #RRGGBB：#12345', 'accent 必须是 #RRGGBB：red', 'icp 太长（>200）', 'name 不能为空'],
    ],
  ];
  for (const [input, errors] of cases) assert.deepEqual(validateBrand(input), errors);
});

test('a brand file shows as it is, and one that cannot be used as the own brand with the reason', (t) => {
  const file = path.join(tempDir(t), 'brand.json');
  setEnv(t, { DAVUDOV_BRAND_FILE: file });
  assert.deepEqual(readBrand(), DEFAULT_BRAND);
  const stored = (text: string) => {
    fs.writeFileSync(file, text);
    return readBrand();
  };
  // The byte order mark is skipped, the number becomes text, null counts as left out, and the
  // empty `marketTitle` takes the name.
  assert.deepEqual(stored('\uFEFF{"name":"Lumora","icp":42,"tagline":null,"room":"A"}'), {
    ...DEFAULT_BRAND,
    name: 'Lumora',
    icp: '42',
    marketTitle: 'Lumora',
    room: 'A',
    source: file,
  });
  // One bad colour rejects the whole file, so even the valid name isn't used.
  assert.deepEqual(stored('{"name":"Lumora","primary":"#12345"}'), {
    ...DEFAULT_BRAND,
    source: `invalid:${file}`,
    errors: ['primary 必须是 #RRGGBB：#12345'],
  });
  const { errors, ...damaged } = stored('{"name":');
  assert.deepEqual(damaged, { ...DEFAULT_BRAND, source: `unreadable:${file}` });
  assert.match(errors![0]!, /JSON/);
});

test('a save replaces the whole brand and keeps what could not be read', (t) => {
  const folder = tempDir(t);
  const file = path.join(folder, 'config', 'brand.json');
  setEnv(t, { DAVUDOV_BRAND_FILE: file });
  assert.ok(saveBrand({ name: 'Lumora', room: 'A' }).ok);
  assert.deepEqual(saveBrand({ name: '' }), { ok: false, errors: ['name 不能为空'] });
  assert.equal(readBrand().name, 'Lumora');
  // JSON that breaks off can't be parsed; the next save must set it aside before it writes.
  fs.writeFileSync(file, '{"name":"hal');
  // `source` and `errors` describe a reading, so a save drops them from the input.
  const saved = saveBrand({ tagline: '新口号', source: 'x', errors: ['y'] });
  const { source: _, ...defaults } = DEFAULT_BRAND;
  assert.deepEqual(JSON.parse(fs.readFileSync(file, 'utf8')), { ...defaults, tagline: '新口号' });
  assert.deepEqual(saved, { ok: true, file, brand: readBrand() });
  assert.equal(fs.readdirSync(path.dirname(file)).filter((name) => name.includes('.damaged-')).length, 1);
});
