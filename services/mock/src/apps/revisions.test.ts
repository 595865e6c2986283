/*
 * Exercises revisions, adoption and app state through the gateway's HTTP routes, then compares the
 * replies with the files left on disk. Tests that need a market start a publisher, whose market
 * object can be given versions, decide reviews and end sessions. Within a test each step builds on
 * the ones before: revision numbers, the ledger and the login carry over, so reordering the steps
 * changes what is expected.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startGateway, type TestGateway } from '#tests/gateway';
import { readJsonIn, startPublisher, writeApp } from './apps.fixture.ts';

/**
 * Without a summary the revision gets its numbered default, such as 修订 2.
 */
const freeze = (gateway: TestGateway, summary?: string, name = 'pump') =>
  gateway.send('POST', `/apps/${name}/revisions`, { summary });

/**
 * Boils a reply down to its status plus either the reason of a refusal or the adopted id, so one
 * table can hold both outcomes.
 */
const adopt = async (gateway: TestGateway, version: string, more: object = {}) => {
  const { status, body } = await gateway.send('POST', '/apps/pump/adopt', { version, ...more });
  return [status, body.reason ?? body.data.appId];
};

test('a revision keeps what belongs to the app, and only when something has changed', async (t) => {
  const gateway = await startGateway(t);
  const folder = writeApp(gateway, 'pump', { 'index.html': 'one', 'tests/shot.png': 'x', 'test/a.js': 'x' });
  // Merely asking for the list creates revision 1 when there is none yet, which is where the
  // summary 初始版本 comes from.
  const first = (await gateway.get('/apps/pump/revisions')).body.data;
  assert.deepEqual([first.appId, first.latest, first.revisions[0].summary], ['pump', 1, '初始版本']);
  // The digest equals that of revision 1, so the new summary is dropped and the old revision is
  // returned. Only index.html counts: one file, three bytes.
  const same = (await freeze(gateway, 'again')).body.data;
  assert.deepEqual([same.rev, same.unchanged, same.summary, same.files, same.bytes], [1, true, '初始版本', 1, 3]);
  // Neither the tests folder nor the ledger enters the digest, so adding to them is no change.
  writeApp(gateway, 'pump', { 'tests/other.png': 'x', 'adopted.json': '{}' });
  assert.equal((await freeze(gateway)).body.data.unchanged, true);
  // The contents stay the same, but names are hashed too, so a rename alone makes revision 2.
  fs.renameSync(path.join(folder, 'index.html'), path.join(folder, 'main.html'));
  const renamed = (await freeze(gateway)).body.data;
  assert.deepEqual([renamed.rev, renamed.summary, renamed.unchanged], [2, '修订 2', undefined]);
  assert.deepEqual(fs.readdirSync(path.join(folder, '.revisions/rev-0002')), ['main.html']);

  // The folder does hold a file, but only a test file, which leaves nothing to freeze.
  writeApp(gateway, 'empty', { 'tests/a.js': 'x' });
  const refused = await freeze(gateway, '', 'empty');
  assert.deepEqual(refused, {
    status: 400,
    body: { code: 400, reason: 'empty_app', message: '工作副本没有文件，无法拍修订' },
  });
  // With no files at all, reading gives an empty list instead of the refusal that freezing gives.
  fs.mkdirSync(path.join(gateway.workspace, 'apps/bare'));
  assert.deepEqual((await gateway.get('/apps/bare/revisions')).body.data.revisions, []);
  const missing = await freeze(gateway, '', 'nobody');
  assert.deepEqual([missing.status, missing.body.code, missing.body.message], [404, 4404, 'app_not_found']);
});

test('what a failed copy left does not end up in the next revision', async (t) => {
  const gateway = await startGateway(t);
  const folder = writeApp(gateway, 'pump', { 'index.html': 'one' });
  // No index names this folder, so the next revision is number 1 and lands in it. The target must
  // be emptied before copying, or half.html would survive.
  writeApp(gateway, 'pump', { '.revisions/rev-0001/half.html': 'ha' });
  await freeze(gateway);
  assert.deepEqual(fs.readdirSync(path.join(folder, '.revisions/rev-0001')), ['index.html']);
  // An index that nobody can read any more takes its copies along.
  fs.writeFileSync(path.join(folder, '.revisions/index.json'), '{"revisions": [');
  writeApp(gateway, 'pump', { 'index.html': 'two' });
  // With the index unreadable, numbering starts at 1 again. The old folder has to move away first,
  // or the new revision 1 would overwrite the old copy.
  assert.equal((await freeze(gateway)).body.data.rev, 1);
  // The rest of the name is left open, so the folder is found by its prefix.
  const kept = fs.readdirSync(folder).find((name) => name.startsWith('.revisions.damaged-'))!;
  assert.equal(fs.readFileSync(path.join(folder, kept, 'rev-0001/index.html'), 'utf8'), 'one');
});

test('twenty loose revisions stay, and every adopted one', async (t) => {
  const gateway = await startGateway(t);
  const folder = writeApp(gateway, 'pump', { 'index.html': '1' });
  await freeze(gateway);
  // Adoption freezes revision 1, which takes it out of the count of loose ones.
  assert.deepEqual(await adopt(gateway, '0.0.1'), [200, 'pump']);
  // Revisions 2 to 22 are 21 loose ones, one above the limit of 20. Number 2 goes, and 3 to 22
  // plus the frozen 1 make the 21 left.
  for (let n = 2; n <= 22; n++) {
    writeApp(gateway, 'pump', { 'index.html': String(n) });
    await freeze(gateway);
  }
  const { latest, revisions } = (await gateway.get('/apps/pump/revisions')).body.data;
  const left = revisions.map(({ rev }: { rev: number }) => rev);
  assert.deepEqual([latest, left.length, left[0], left[1]], [22, 21, 1, 3]);
  assert.equal(fs.existsSync(path.join(folder, '.revisions/rev-0002')), false);
  assert.equal(fs.existsSync(path.join(folder, '.revisions/rev-0001')), true);
});

test('adopting freezes the newest revision under a rising version and one identity', async (t) => {
  const { gateway, market } = await startPublisher(t);
  const folder = writeApp(gateway, 'pump', { 'app.json': { name: '水泵', description: '一号' }, 'index.html': '1' });
  await freeze(gateway);
  // This edit comes after the freeze and must not get into the adoption, which takes revision 1 as
  // it was.
  writeApp(gateway, 'pump', { 'index.html': 'changed since' });
  // The rows run against one ledger, and a refusal leaves it as it was. Repeating 1.0.0 is a
  // conflict, while a lower version is a bad request. 1.0.9 is refused after 1.0.10 because the
  // parts compare as numbers; compared as text it would pass. The id is fixed by the first
  // success, so pump-b is turned away.
  const steps: [string, object, number, string][] = [
    ['1.0', {}, 400, 'bad_version'],
    ['v1.0.0', {}, 400, 'bad_version'],
    ['1.0.0-rc1', {}, 400, 'bad_version'],
    ['1.0.0', { appId: 'Pump' }, 400, 'bad_app_id'],
    ['1.0.0', { appId: 'pump-a', audience: 'team' }, 200, 'pump-a'],
    ['1.0.0', {}, 409, 'version_exists'],
    ['0.9.0', {}, 400, 'version_not_increasing'],
    ['1.0.10', { appId: 'pump-b' }, 409, 'app_id_locked'],
    ['1.0.10', { appId: 'pump-a', name: '东泵' }, 200, 'pump-a'],
    ['1.0.9', {}, 400, 'version_not_increasing'],
  ];
  for (const [version, more, ...expected] of steps) assert.deepEqual(await adopt(gateway, version, more), expected);
  // The times can't be known beforehand, so history and at are checked on their own. The name
  // comes from the last request and the description from app.json. The audience is self again,
  // since team was given only with the first adoption.
  const { history, at, ...ledger } = readJsonIn(gateway, 'pump', 'adopted.json');
  assert.deepEqual(ledger, {
    appId: 'pump-a',
    name: '东泵',
    version: '1.0.10',
    rev: 1,
    category: null,
    description: '一号',
    audience: 'self',
    by: 'local',
  });
  // Both adoptions point to revision 1: adopting does not freeze the changed folder anew.
  assert.deepEqual(
    history.map(({ version, rev }: { version: string; rev: number }) => [version, rev]),
    [
      ['1.0.0', 1],
      ['1.0.10', 1],
    ],
  );
  assert.equal(history[1].at, at);
  assert.equal((await gateway.get('/apps/pump/revisions')).body.data.revisions[0].frozen, true);
  assert.equal(fs.readFileSync(path.join(folder, '.revisions/rev-0001/index.html'), 'utf8'), '1');

  // Two clicks at once are one adoption; whoever else holds the identity at the market keeps it.
  const both = await Promise.all([adopt(gateway, '2.0.0'), adopt(gateway, '2.0.0')]);
  // Either request may win, so the statuses are sorted before comparing.
  assert.deepEqual(both.map(([status]) => status).sort(), [200, 409]);
  market.versions.push({
    appId: 'fan',
    version: '0.0.1',
    owner: 'other@x',
    status: 'published',
    uploadedAt: '2027-01-01',
    reviews: [],
    bytes: Buffer.from('x'),
    manifest: { name: 'x', version: '0.0.1' },
  });
  writeApp(gateway, 'fan', { 'index.html': 'x' });
  const refused = await gateway.send('POST', '/apps/fan/adopt', { version: '0.0.1' });
  assert.deepEqual(
    [refused.status, refused.body.reason, refused.body.appId, refused.body.suggestion],
    [409, 'app_id_taken', 'fan', 'fan-2'],
  );
  // Nothing was uploaded in this test, so the first entry is the fan version pushed above. Only
  // its owner changes, which shows that ownership decided the refusal.
  market.versions[0]!.owner = 'dev@x';
  assert.equal((await gateway.send('POST', '/apps/fan/adopt', { version: '0.0.2' })).status, 200, 'their own app');
});

test('the state of an app follows the market, and rests on the ledger while that is silent', async (t) => {
  const { gateway, market } = await startPublisher(t);
  writeApp(gateway, 'pump', { 'app.json': { name: '水泵', entry: 'index.html' }, 'index.html': '1' });
  const state = async () => {
    const { state, market, appId } = (await gateway.get('/apps/pump/status')).body.data;
    return [state, market.loggedIn, market.online, market.found, appId];
  };
  // Without a ledger the folder name serves as the id.
  assert.deepEqual(await state(), ['draft', false, false, false, 'pump']);
  await adopt(gateway, '1.0.1', { appId: 'pump-a' });
  assert.deepEqual(await state(), ['adopted', false, false, false, 'pump-a']);
  // This request brings the login about; the status route alone did not.
  await gateway.get('/apps/market/session');
  assert.deepEqual(await state(), ['adopted', true, true, false, 'pump-a']);
  // The note has exactly four characters, the fewest that are accepted.
  assert.equal((await gateway.send('POST', '/apps/pump/submit', { note: '第一版本' })).status, 200);
  assert.deepEqual(await state(), ['submitted', true, true, true, 'pump-a']);
  // A rejected version shows as returned because it is back in dev with a reject among its
  // reviews.
  market.decide('pump-a', '1.0.1', 'reject');
  assert.equal((await state())[0], 'returned');
  // The market doesn't know 1.0.2 yet, so the state still comes from the rejected 1.0.1.
  await adopt(gateway, '1.0.2');
  assert.equal((await state())[0], 'returned', 'the newest one that the market has');
  await gateway.send('POST', '/apps/pump/submit', { note: '第二版本' });
  market.decide('pump-a', '1.0.2', 'approve');
  assert.equal((await state())[0], 'published');
  // The version remains published at the market, but without a session only the ledger can be
  // consulted, and that says adopted.
  market.endSessions();
  assert.deepEqual(await state(), ['adopted', false, false, false, 'pump-a']);
});
