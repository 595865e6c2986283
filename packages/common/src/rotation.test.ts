import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { listRotated, rotateIfNeeded } from '#common';
import { tempDir } from '#tests/support';

const DAY = 86_400_000;
const now = Date.parse('2026-11-23T02:05:09.123Z');

test('a log is moved aside once it has reached its size, never over an older one', (t) => {
  const file = path.join(tempDir(t), 'access.jsonl');
  assert.equal(rotateIfNeeded(file, { maxBytes: 10 }), null, 'no log yet');
  fs.writeFileSync(file, '123456789');
  assert.equal(rotateIfNeeded(file), null, 'switched off');
  assert.equal(rotateIfNeeded(file, { maxBytes: 10, now }), null, 'one byte short');
  fs.appendFileSync(file, '0');
  const rotated = `${file}.2026-11-23T02-05-09`;
  assert.equal(rotateIfNeeded(file, { maxBytes: 10, now }), rotated);
  fs.writeFileSync(file, 'next log of the second');
  assert.equal(rotateIfNeeded(file, { maxBytes: 10, now: now + 5 }), null);
  assert.equal(fs.readFileSync(rotated, 'utf8'), '1234567890');
});

test('old files go by number and by age', (t) => {
  const cases: [{ keepFiles?: number; keepDays?: number }, number[]][] = [
    [{ keepFiles: 2 }, [0, 1]],
    [{ keepDays: 30 }, [0, 1, 29]],
    [{}, [0, 1, 29]],
    [{ keepFiles: 0, keepDays: 0 }, [0, 1, 29, 31]],
  ];
  for (const [keep, expected] of cases) {
    const file = path.join(tempDir(t), 'log');
    const ages = [29, 31, 1];
    for (const age of ages) {
      fs.writeFileSync(`${file}.${age}`, '');
      fs.utimesSync(`${file}.${age}`, new Date(now - age * DAY), new Date(now - age * DAY));
    }
    for (const other of [`${file}.head`, `${file}.head.tmp-12`, `${file}.lock`, `${file}2`])
      fs.writeFileSync(other, '');
    fs.writeFileSync(file, 'full');
    fs.utimesSync(file, new Date(now), new Date(now));
    const rotated = rotateIfNeeded(file, { maxBytes: 1, now, ...keep });
    const left = listRotated(file).map((name) => (name === rotated ? 0 : Number(path.extname(name).slice(1))));
    assert.deepEqual(
      left.sort((a, b) => a - b),
      expected,
      JSON.stringify(keep),
    );
    assert.ok(fs.existsSync(`${file}.head`));
  }
  assert.deepEqual(listRotated('/no/such/folder/log'), []);
});
