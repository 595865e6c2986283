import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { journal } from '#common';
import { isPrivate, tempDir } from '#tests/support';

interface Note {
  n: number;
  who: string;
}

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => from + i);

test('entries are read newest first, by page and filter', async (t) => {
  const notes = journal<Note>(path.join(tempDir(t), 'var', 'notes.jsonl'), { private: true });
  assert.deepEqual(await notes.newest(), []);
  notes.append(...range(1, 20).map((n) => ({ n, who: n % 2 ? 'odd' : 'even' })));
  fs.appendFileSync(notes.file, '{"n":21,"who":"to');
  notes.append({ n: 22, who: 'even' });
  assert.ok(isPrivate(notes.file));
  const odd = ({ who }: Note) => who === 'odd';
  const pages: [Parameters<typeof notes.newest>[0], number[]][] = [
    [{ limit: 3 }, [22, 20, 19]],
    [{ limit: 3, skip: 3 }, [18, 17, 16]],
    [{ limit: 2, skip: 1, match: odd }, [17, 15]],
    [{ lines: 4, match: odd }, [19]],
    [{ limit: 0 }, []],
  ];
  for (const [page, expected] of pages) {
    const found = await notes.newest(page);
    assert.deepEqual(
      found.map(({ n }) => n),
      expected,
      JSON.stringify(page),
    );
  }
});

test('a journal that was moved aside is read on', async (t) => {
  const file = path.join(tempDir(t), 'notes.jsonl');
  const notes = journal<Note>(file, { rotate: { maxBytes: 200 } });
  for (const n of range(1, 30)) notes.append({ n, who: 'somebody' });
  assert.ok(fs.readdirSync(path.dirname(file)).length > 1);
  assert.deepEqual(
    (await notes.newest()).map(({ n }) => n),
    range(1, 30).reverse(),
  );
  assert.equal([...notes.backwards()].length, 30);
});
