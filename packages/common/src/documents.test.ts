/*
 * Exercises the JSON document store on real files in temporary folders, comparing what the store
 * returns with the text on disk. Most tests open a store with `namesIn` as its check, change the
 * document by one of the store's routes, and read it back. Several stores on one path act as one,
 * since turns go by path and parsed documents are remembered by path and check function.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { DamagedDocument, documentStore, isRecord, runChild } from '#common';
import { isPrivate, tempDir } from '#tests/support';

interface Names {
  names: string[];
}

/**
 * A missing file arrives as `undefined` and gets the default, made anew at each call, so freezing
 * one result spoils no other. Null marks the content as damaged.
 */
const namesIn = (found: unknown = { names: [] }): Names | null =>
  isRecord(found) && Array.isArray(found.names) ? { names: found.names.map(String) } : null;

test('changes that wait for something follow one another, and one that fails leaves nothing', async (t) => {
  const file = path.join(tempDir(t), 'deep', 'names.json');
  // Each call makes its own store, so the order can only come from the turns kept for the path.
  const add = (name: string) =>
    documentStore(file, namesIn).change(async ({ names }) => {
      const count = names.push(name);
      await nextTurn();
      if (name === 'no') throw new Error('refused');
      return count;
    });
  // 'no' is pushed to a copy that is dropped when `edit` throws, so 'b' becomes the second name
  // and counts 2, not 3.
  const outcomes = await Promise.allSettled(['a', 'no', 'b', 'c'].map(add));
  assert.deepEqual(
    outcomes.map((outcome) => (outcome.status === 'fulfilled' ? outcome.value : outcome.reason.message)),
    [1, 'refused', 2, 3],
  );
  assert.equal(fs.readFileSync(file, 'utf8'), '{\n  "names": [\n    "a",\n    "b",\n    "c"\n  ]\n}\n');
});

test('a document is parsed once, until its file changes, and nobody spoils it for others', async (t) => {
  const file = path.join(tempDir(t), 'names.json');
  const store = documentStore(file, namesIn, { private: true });
  assert.throws(() => store.read().names.push('x'), TypeError);
  store.changeNow(({ names }) => names.push('a'));
  assert.ok(isPrivate(file));
  const first = store.read();
  // `equal` is strict here: the other store must return the very same object, although it was made
  // without `private`.
  assert.equal(documentStore(file, namesIn).read(), first);
  // Whole milliseconds could hide a quick second write, so the time is compared in nanoseconds.
  const { mtimeNs } = fs.statSync(file, { bigint: true });
  await store.change(({ names }) => names.length);
  assert.equal(fs.statSync(file, { bigint: true }).mtimeNs, mtimeNs, 'nothing changed, nothing written');
  fs.writeFileSync(file, '\uFEFF{"names":["from outside"]}');
  assert.deepEqual(store.read(), { names: ['from outside'] });
  fs.rmSync(file);
  assert.deepEqual(store.read(), { names: [] });
});

test('a damaged document is never replaced unseen', async (t) => {
  // One text breaks off, one is empty, and one is sound JSON but a list, which `namesIn` refuses.
  for (const text of ['{"names": ["a"', '', '["a"]']) {
    const folder = tempDir(t);
    const file = path.join(folder, 'names.json');
    fs.writeFileSync(file, text);
    const strict = documentStore(file, namesIn);
    assert.throws(() => strict.read(), DamagedDocument);
    // `write` loads the old content before it replaces anything, so it fails as well.
    assert.throws(() => strict.write({ names: [] }), DamagedDocument);
    await assert.rejects(
      strict.change(({ names }) => names.push('b')),
      DamagedDocument,
    );
    await assert.rejects(
      strict.changeParts((document) => Object.assign(document, { names: ['b'] })),
      DamagedDocument,
    );
    assert.equal(fs.readFileSync(file, 'utf8'), text);

    const lenient = documentStore(file, namesIn, { damaged: 'set-aside' });
    assert.deepEqual(lenient.read(), { names: [] });
    // Reading left the damaged file in its place; this change moves it aside. Because the file is
    // damaged, `changeParts` takes the ordinary route through a copy here.
    await lenient.changeParts((document) => {
      document.names = ['b'];
    });
    assert.deepEqual(strict.read(), { names: ['b'] });
    const kept = fs.readdirSync(folder).find((name) => name.startsWith('names.json.damaged-'));
    assert.equal(fs.readFileSync(path.join(folder, kept!), 'utf8'), text);
  }
});

test('the remains of a private document are private', (t) => {
  const folder = tempDir(t);
  const file = path.join(folder, 'keys.json');
  fs.writeFileSync(file, '{"key": "sk-123"', { mode: 0o644 });
  // Two files remain, the new document and the one set aside. The latter began as readable to
  // others, so its mode must be tightened too.
  documentStore(file, namesIn, { private: true, damaged: 'set-aside' }).write({ names: [] });
  assert.deepEqual(
    fs.readdirSync(folder).map((name) => isPrivate(path.join(folder, name))),
    [true, true],
  );
});

test('the fault of a private document quotes none of it', (t) => {
  const file = path.join(tempDir(t), 'keys.json');
  fs.writeFileSync(file, '{"key": sk-123}');
  const faults: string[] = [];
  const onDamage = (fault: string) => faults.push(fault);
  // The check is written inside the loop, so each pass has a new function. With a shared one, the
  // second read would find the remembered result and `onDamage` would stay silent.
  for (const isPrivate of [true, false])
    documentStore(file, (found: unknown = {}) => found, { private: isPrivate, damaged: 'set-aside', onDamage }).read();
  assert.deepEqual(
    faults.map((fault) => fault.includes('sk-123')),
    [false, true],
  );
});

test('a file that cannot be read at all is not taken for an empty one', async (t) => {
  const file = path.join(tempDir(t), 'names.json');
  // A folder in the file's place makes reading fail with something other than a syntax error or a
  // missing file. `read` falls back to the beginning, but a change must pass the error on.
  fs.mkdirSync(file);
  const store = documentStore(file, namesIn, { damaged: 'set-aside' });
  assert.deepEqual(store.read(), { names: [] });
  await assert.rejects(
    store.change(({ names }) => names.push('a')),
    { code: 'EISDIR' },
  );
});

test('a large document is changed in parts, and written as any other', async (t) => {
  interface People {
    names: readonly { name: string; tags: string[] }[];
    none: readonly string[];
    by?: string | undefined;
  }
  const file = path.join(tempDir(t), 'deep', 'people.json');
  const check = (found: unknown = { names: [], none: [] }) => found as People;
  const store = documentStore(file, check, { private: true });
  // 450 records make three pieces, of 200, 200 and 50, so both seams between pieces are tested.
  // The line break and quote in each name must stay escaped when the pieces are indented.
  const names = Array.from({ length: 450 }, (_, i) => ({ name: `李 ${i}\n"`, tags: i % 2 ? ['a', 'b'] : [] }));
  const stored = () => fs.readFileSync(file, 'utf8');
  const asUsual = (document: unknown) => `${JSON.stringify(document, null, 2)}\n`;

  const filling = store.changeParts((people) => {
    people.names = names;
  });
  // Lets the queued change start, but not finish, before `changeNow` is tried.
  await nextTurn();
  assert.throws(() => store.changeNow(() => {}), /is being changed/);
  await filling;
  assert.equal(stored(), asUsual({ names, none: [] }));
  assert.ok(isPrivate(file));
  assert.throws(() => names[3]!.tags.push('c'), TypeError, 'what was put in is frozen as well');

  const { mtimeNs } = fs.statSync(file, { bigint: true });
  assert.equal(await store.changeParts((people) => people.names.length), 450);
  assert.equal(fs.statSync(file, { bigint: true }).mtimeNs, mtimeNs, 'nothing changed, nothing written');

  let times = 0;
  await store.changeParts((people) => {
    // Rewriting the file during the first call changes its version, so the finished pieces are not
    // wanted and `edit` runs again on the new content. The result therefore keeps 'by hand' and
    // gains `by`.
    if (times++ === 0) fs.writeFileSync(file, asUsual({ names: [], none: ['by hand'] }));
    people.by = 'li';
  });
  assert.equal(stored(), asUsual({ names: [], none: ['by hand'], by: 'li' }));
  assert.deepEqual(fs.readdirSync(path.dirname(file)), ['people.json']);
});

test('a change at once refuses while another one waits', async (t) => {
  const store = documentStore(path.join(tempDir(t), 'names.json'), namesIn);
  const waiting = Promise.withResolvers<void>();
  const change = store.change(async ({ names }) => {
    names.push('slow');
    await waiting.promise;
  });
  // The path counts as being changed only once `edit` has run and returned its promise, which
  // needs this turn.
  await nextTurn();
  assert.throws(() => store.changeNow(({ names }) => names.push('quick')), /is being changed/);
  waiting.resolve();
  await change;
  store.changeNow(({ names }) => names.push('quick'));
  assert.deepEqual(store.read(), { names: ['slow', 'quick'] });
});

test('changes at once come between others that do not wait', async (t) => {
  for (const shared of [false, true]) {
    const store = documentStore(path.join(tempDir(t), 'names.json'), namesIn, { shared });
    const changes = Array.from({ length: 5 }, () => store.change(({ names }) => names.push('in turn')));
    // Awaiting null lets the queued changes advance a little between two changes at once. The 5 in
    // turn and 20 at once must add up to 25.
    for (let i = 0; i < 20; i++) {
      store.changeNow(({ names }) => names.push('at once'));
      await null;
    }
    await Promise.all(changes);
    assert.equal(store.read().names.length, 25);
  }
});

test('processes that share a document lose no change', async (t) => {
  const file = path.join(tempDir(t), 'names.json');
  // With `-e` there is no script path, so the file is `argv[1]`. The wait inside `change` keeps
  // the lock held while the other processes try to get in.
  const add = `const { documentStore } = await import('#common');
    const { setTimeout: wait } = await import('node:timers/promises');
    const store = documentStore(process.argv[1], (found = { names: [] }) => found, { shared: true });
    for (let i = 0; i < 15; i++) {
      await store.change(async ({ names }) => { await wait(1); names.push('slow'); });
      store.changeNow(({ names }) => names.push('quick'));
    }`;
  const runs = [1, 2, 3].map(() => runChild(process.execPath, ['--input-type=module', '-e', add, file]));
  for (const run of await Promise.all(runs)) assert.equal(run.code, 0, run.stderr);
  // 3 processes, 15 rounds and 2 names a round make 90.
  assert.equal(documentStore(file, namesIn).read().names.length, 90);
});

test('in a folder that people list, a damaged document is kept out of sight', async (t) => {
  const folder = tempDir(t);
  const file = path.join(folder, 'app.json');
  fs.writeFileSync(file, '{"names": [');
  const store = documentStore(file, namesIn, { damaged: 'set-aside', hideRemains: true });
  await store.change(({ names }) => names.push('a'));
  // A dot sorts before letters, so the hidden remains come first.
  const [kept, ...others] = fs.readdirSync(folder).sort();
  assert.match(kept!, /^\.app\.json\.damaged-\d+$/);
  assert.deepEqual(others, ['app.json']);
  assert.equal(fs.readFileSync(path.join(folder, kept!), 'utf8'), '{"names": [');
});
