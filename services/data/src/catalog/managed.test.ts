/*
 * Checks the catalogue twice over: first by calling its functions on a temporary folder, then
 * through running services. The direct tests must set `DATA_DIR` before they touch the catalogue,
 * because that is where it keeps its entries. The HTTP tests add who may see or change an entry,
 * what the audit records, and two services writing to one folder.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { setEnv, tempDir } from '#tests/support';
import { admin, startData } from '../data-service.fixture.ts';
import * as catalog from './managed.ts';

test('an entry is checked and put in order', (t) => {
  setEnv(t, { DATA_DIR: tempDir(t) });
  // There is no store to point to until the first entry has been created.
  assert.equal(catalog.storePath(), null);
  const entry = catalog.create({
    system: ' BAS ',
    name: '潜污泵',
    kind: 'DATASET',
    sensitivity: 'p1',
    tags: ['a', ' a ', '', 'b', ...Array(15).keys()],
    refs: [{}, { deviceCode: ' P1 ', other: 1 }, 'x'],
  });
  assert.match(entry.id, /^cat_bas_item_[0-9a-f]{6}$/);
  const { system, description, kind, sensitivity, tags, refs, status, version } = entry;
  assert.deepEqual([system, description, kind, sensitivity, status, version], ['BAS', '', 'dataset', 'P1', 'draft', 1]);
  // The tags come to `a`, `b` and `0` to `14`, 17 in all, and are cut to 12. The number 0 survives
  // because it is turned into text before blanks are dropped.
  assert.deepEqual([tags.length, tags.slice(0, 3), refs], [12, ['a', 'b', '0'], [{ deviceCode: 'P1' }]]);
  // Each change spoils one field of an otherwise good entry. The last shows that `bas` and `BAS`
  // are the same system when duplicates are looked for.
  const cases: [object, string][] = [
    [{ system: 'A_B' }, 'bad_system'],
    [{ name: 'x' }, 'bad_name'],
    [{ name: '泵'.repeat(65) }, 'bad_name'],
    [{ kind: 'pump' }, 'bad_kind'],
    [{ sensitivity: 'P4' }, 'bad_sensitivity'],
    [{ tags: 'a' }, 'bad_tags'],
    [{ refs: 'a' }, 'bad_refs'],
    [{ system: 'bas', name: '潜污泵' }, 'duplicate_entry'],
  ];
  for (const [change, reason] of cases) {
    assert.throws(() => catalog.create({ system: 'BAS', name: 'pump 2', ...change }), { reason }, reason);
  }
  // None of the refused entries was stored.
  assert.equal(catalog.list().count, 1);
});

test('an entry goes from draft to published to archived, and never back', (t) => {
  const folder = tempDir(t);
  setEnv(t, { DATA_DIR: folder });
  const { id } = catalog.create({ system: 'BAS', name: 'pump 1' });
  const other = catalog.create({ system: 'BAS', name: 'pump 2' });
  assert.throws(() => catalog.unpublish(id), { reason: 'not_published' });
  const first = catalog.publish(id, { actor: 'li' });
  assert.deepEqual([first.before.status, first.entry.publishedBy, first.entry.version], ['draft', 'li', 1]);
  // Publishing again changes nothing, not even the publisher, though no actor is given this time.
  assert.deepEqual(catalog.publish(id).entry, first.entry);
  assert.throws(() => catalog.update(other.id, { name: 'PUMP 1' }), { reason: 'duplicate_entry' });
  // `status` and `id` in an update are ignored, so neither can be changed this way. The version
  // still goes from 1 to 2.
  const changed = catalog.update(id, { description: null, status: 'archived', id: 'x' }).entry;
  assert.deepEqual([changed.id, changed.status, changed.version], [id, 'published', 2]);
  assert.deepEqual(
    catalog.published({ q: 'PUMP', system: 'bas' }).map((entry) => entry.id),
    [id],
  );
  // The round trip through JSON drops keys that are `undefined`, as writing the entry to a file or
  // a reply would.
  assert.equal('publishedAt' in JSON.parse(JSON.stringify(catalog.unpublish(id).entry)), false);
  catalog.archive(id);
  for (const [change, reason] of [
    [catalog.publish, 'archived'],
    [catalog.unpublish, 'not_published'],
    [(one: string) => catalog.update(one, {}), 'archived'],
  ] as const) {
    assert.throws(() => change(id), { reason });
  }
  // An archived entry no longer holds its name, so a new one may take it.
  assert.equal(catalog.create({ system: 'BAS', name: 'pump 1' }).status, 'draft');
  const { count, stats } = catalog.list();
  // `count` leaves the archived entry out, while `stats` includes it.
  assert.deepEqual([count, stats], [2, { draft: 2, published: 0, archived: 1 }]);
  assert.equal(catalog.list({ includeArchived: true }).count, 3);

  // JSON that breaks off halfway reads as an empty catalogue. The next write must keep the broken
  // file under another name, or what could still be rescued from it would be lost.
  fs.writeFileSync(catalog.storePath()!, '{"entries":[');
  assert.equal(catalog.list().count, 0);
  catalog.create({ system: 'BAS', name: 'pump 3' });
  assert.ok(fs.readdirSync(path.join(folder, 'catalog')).some((name) => name.includes('.damaged-')));
});

test('administrators write the catalogue, apps see what is published, each change is recorded', async (t) => {
  const service = await startData(t);
  const { app } = await service.issue('pump-card');
  const entries = '/data/v1/catalog/entries';
  const { status, body } = await service.send('POST', entries, { system: 'BAS', name: 'pump 1' }, admin);
  assert.equal(status, 201);
  const one = `${entries}/${body.data.id}`;
  const counts = async () => {
    // The same entries as seen by an administrator, by an app and without a key. `includeArchived`
    // must gain the app nothing, which the last count, `[1, 0, 0]`, shows.
    const seen = await Promise.all([
      service.get(`${entries}?includeArchived=1`, admin),
      service.get(`${entries}?includeArchived=1`, app),
      service.get('/catalog/v1/entries'),
    ]);
    return seen.map((reply) => reply.body.data.count);
  };
  assert.deepEqual(await counts(), [1, 0, 0]);
  await service.send('POST', `${one}/publish`, undefined, admin);
  await service.send('POST', `${one}/publish`, undefined, admin);
  assert.deepEqual(await counts(), [1, 1, 1]);
  assert.equal((await service.send('PUT', one, { tags: ['x'] }, admin)).body.data.version, 2);
  assert.equal((await service.send('DELETE', one, undefined, admin)).body.data.status, 'archived');
  assert.deepEqual(await counts(), [1, 0, 0]);
  const late = await service.send('PUT', one, {}, admin);
  assert.deepEqual([late.status, late.body.reason], [409, 'archived']);
  assert.equal((await service.send('PUT', one, {}, app)).body.reason, 'admin_required');
  assert.equal((await service.get(entries)).body.reason, 'unauthorized_app');
  const { records } = (await service.get('/data/v1/audit', admin)).body.data;
  // Newest first. A change of status is recorded as its reason, so the second publish has `null`.
  // The two refused updates leave no record.
  assert.deepEqual(
    records.map((entry: Record<string, unknown>) => [entry.capabilityTitle, entry.reason]),
    [
      ['目录archive', 'published -> archived'],
      ['目录update', null],
      ['目录publish', null],
      ['目录publish', 'draft -> published'],
      ['目录create', null],
    ],
  );
});

test('two services over one data folder keep each other’s entries', async (t) => {
  const shared = { DATA_DIR: tempDir(t) };
  const services = await Promise.all([startData(t, shared), startData(t, shared)]);
  const names = Array.from({ length: 80 }, (_, at) => `pump ${at}`);
  // The 80 requests run at once and alternate between the services. If one service wrote back a
  // list it had read before the other's change, entries would be lost and the count would fall
  // short of 80.
  await Promise.all(
    names.map((name, at) => services[at % 2]!.send('POST', '/data/v1/catalog/entries', { system: 'BAS', name }, admin)),
  );
  assert.equal((await services[0]!.get('/data/v1/catalog/entries', admin)).body.data.count, names.length);
});
