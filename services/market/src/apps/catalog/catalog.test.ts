/*
 * Checks the catalogue in four tests: the defaults of an untouched data root, what is kept of
 * hand-edited content, where an app ends up, and what refused or damaged writes leave behind.
 * Tests that need files work in a temporary directory, while the other two give an object straight
 * to normalizeDoc.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { Refusal } from '#common';
import { tempDir } from '#tests/support';
import { mutateCatalog, readCatalog, resolveAppCatalog } from '../../catalog.ts';
import { normalizeDoc } from './document.ts';

const ids = (list: { id: string }[]) => list.map(({ id }) => id).join(' ');

test('a catalogue that nobody has changed has its defaults, and reading writes nothing', (t) => {
  const root = tempDir(t);
  const catalog = readCatalog(root);
  assert.equal(ids(catalog.categories), 'ops dashboard alarm connector template other');
  assert.equal(ids(catalog.tags), 'pump station mobile data');
  assert.deepEqual(
    [catalog.featured, catalog.announcement, catalog.updatedAt],
    [[], { text: '', enabled: false }, null],
  );
  assert.deepEqual(fs.readdirSync(root), []);
});

test('what a hand-edited catalogue can not mean is left out', () => {
  const read = (found: object) => normalizeDoc(found)!;
  // The id 'b' is too short to be valid, and with no category left the defaults come back. An
  // empty list of tags, tried further down, stays empty.
  assert.equal(ids(read({ categories: [{ id: 'b', name: 'x' }] }).categories), ids(read({}).categories));
  const sorted = read({
    categories: [
      { id: 'zz', order: 12.9 },
      { id: 'aa', order: 12 },
      { id: 'aa' },
      { id: 'Ops' },
      { id: 'far', order: 'abc' },
      7,
    ],
  }).categories;
  // 12.9 is cut to 12, so zz ties with aa, and aa comes first although it was listed later. The
  // second aa, 'Ops' and 7 are dropped, and 'other' is put in although the input lacks it.
  assert.equal(ids(sorted), 'aa zz other far');
  assert.deepEqual(sorted[1], { id: 'zz', name: 'zz', order: 12 });
  assert.deepEqual(read({ tags: [] }).tags, []);
  assert.equal(read({ tags: [{ id: 'red', color: 'red' }] }).tags[0]!.color, 'gray');
  // ' a1 ' is trimmed and then equals the next one, the empty text goes, and a7 falls off because
  // six is the limit.
  assert.deepEqual(read({ featured: [' a1 ', 'a1', '', 'a2', 'a3', 'a4', 'a5', 'a6', 'a7'] }).featured, [
    'a1',
    'a2',
    'a3',
    'a4',
    'a5',
    'a6',
  ]);
  assert.deepEqual(read({ announcement: { text: '  ', enabled: true } }).announcement, { text: '', enabled: false });
  const tagIds = ['pump', 'pump', 'gone', 'data'];
  // Unknown categories and tags vanish from an entry without spoiling the rest, and a number as
  // changelog becomes text. The entry of a3 goes altogether, as it isn't an object.
  assert.deepEqual(read({ apps: { a1: { categoryId: 'gone', tagIds, changelog: 3 }, a2: {}, a3: 'x' } }).apps, {
    a1: { tagIds: ['pump', 'data'], changelog: '3' },
    a2: {},
  });
});

test('an app without a place of its own stands where its kind belongs', () => {
  const catalog = normalizeDoc({
    apps: { pump: { categoryId: 'ops', tagIds: ['data', 'pump'] } },
    featured: ['pump'],
  })!;
  const place = (appId: string, kind?: string) => resolveAppCatalog({ appId, versions: [{ kind }] }, catalog);
  // The tags follow the app's own list, not the catalogue, where pump stands before data.
  assert.deepEqual(
    [place('pump').category.id, ids(place('pump').tags), place('pump').featured],
    ['ops', 'data pump', true],
  );
  assert.equal(place('x1', 'connector').category.id, 'connector');
  // Plain objects inherit a property called 'constructor', so this id shows that only an app's own
  // entry counts.
  assert.equal(place('constructor', 'app').category.id, 'other');
  catalog.categories = catalog.categories.filter(({ id }) => id !== 'connector');
  assert.deepEqual(place('x1', 'connector').category, { id: 'other', name: '其他' });
});

test('a refused change leaves the catalogue as it is, and a damaged one is kept beside the next', async (t) => {
  const root = tempDir(t);
  const file = path.join(root, 'catalog.json');
  // Both changes start at once, and finding both ids shows that neither overwrote the other.
  await Promise.all(['a1', 'a2'].map((id) => mutateCatalog(root, (catalog) => void catalog.featured.push(id))));
  assert.deepEqual(readCatalog(root).featured, ['a1', 'a2']);
  const before = fs.readFileSync(file, 'utf8');
  // The list is emptied before the throw, so the unchanged file proves that the edit was dropped
  // along with the refusal.
  const refused = mutateCatalog(root, (catalog) => {
    catalog.featured = [];
    throw new Refusal('featured_full');
  });
  await assert.rejects(refused, /featured_full/);
  assert.equal(fs.readFileSync(file, 'utf8'), before);
  fs.writeFileSync(file, '{"featured":');
  assert.deepEqual(readCatalog(root).featured, []);
  // Even a change that does nothing writes, and the write is what sets the damaged file aside; the
  // read before it only fell back to the defaults.
  await mutateCatalog(root, () => {});
  assert.equal(fs.readdirSync(root).filter((name) => name.includes('.damaged-')).length, 1);
});
