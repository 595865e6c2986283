/*
 * Exercises the app routes over HTTP. Each test starts a gateway of its own, writes apps straight
 * into its workspace folder and, where identities matter, puts a market double beside it. Within a
 * test the order counts, because later expectations rest on the folders, manifests and revisions
 * that earlier requests left behind. Refusals are checked by status, mostly with a reason or
 * message, and some tests finish by reading the directory to show what was really created or
 * removed.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { AppListItem } from '#contracts/apps';
import { startMarket } from '#tests/doubles/market';
import { startGateway } from '#tests/gateway';
import { readJsonIn, writeApp } from './apps.fixture.ts';

test('the list shows every folder as what it holds, the one changed last first', async (t) => {
  const gateway = await startGateway(t);
  assert.deepEqual((await gateway.get('/apps')).body.data.apps, []);
  // Only `notes.txt` and `b.HTM` count, hence `files: 2` below: names with a leading dot are left
  // out at any depth, and so is the symlink added later. The entry is found despite its capital
  // extension.
  writeApp(gateway, 'loose', { 'notes.txt': 'x', 'b.HTM': '<p>', '.git/config': 'x', 'sub/.secret': 'x' });
  // The 3000 characters and 39 bytes of manifest make 3039 bytes, about 2.97 KB, which is listed
  // as 3. The few bytes of `loose` are listed as 0, so sizes are rounded and not raised.
  writeApp(gateway, 'card', { 'app.json': { entry: 'Index.ets', dataKeyId: 'k_1' }, 'Index.ets': 'x'.repeat(3000) });
  writeApp(gateway, 'damaged', { 'app.json': '{"name": ' });
  // A link to a folder is not an app: `linked` is missing from the expected list.
  fs.symlinkSync(gateway.install, path.join(gateway.workspace, 'apps/linked'));
  fs.symlinkSync('/etc/passwd', path.join(gateway.workspace, 'apps/loose/passwd'));
  for (const [name, time] of Object.entries({ card: 3000, loose: 2000, damaged: 1000 })) {
    const folder = path.join(gateway.workspace, 'apps', name);
    for (const file of [...fs.readdirSync(folder), '.']) {
      // `utimesSync` follows links, so without this exception it would try to change the system's
      // own file. Times are in seconds: 3000 becomes an `updatedAt` of 3,000,000 milliseconds. The
      // untouched `sub/.secret` keeps its fresh time, which must not show in `loose`.
      if (file !== 'passwd') fs.utimesSync(path.join(folder, file), time, time);
    }
  }
  const { apps, workspace, startedAt } = (await gateway.get('/apps')).body.data;
  assert.equal(workspace, gateway.workspace);
  assert.ok(startedAt <= Date.now() && startedAt > Date.now() - 600_000);
  const none = { manifest: null, hasManifest: false, adopted: null, latestRev: 0, revisions: 0 };
  const bare = (name: string) => ({ ...none, name, appId: name, type: 'web', dataKeyId: null, dataKeySource: null });
  assert.deepEqual(apps, [
    {
      ...bare('card'),
      type: 'arkts',
      entry: 'Index.ets',
      files: 2,
      sizeKB: 3,
      updatedAt: 3_000_000,
      manifest: { entry: 'Index.ets', dataKeyId: 'k_1' },
      hasManifest: true,
      dataKeyId: 'k_1',
      dataKeySource: 'app',
    },
    { ...bare('loose'), entry: 'b.HTM', files: 2, sizeKB: 0, updatedAt: 2_000_000 },
    { ...bare('damaged'), entry: null, files: 1, sizeKB: 0, updatedAt: 1_000_000 },
  ]);
});

test('an app begins as a template, under an identity of its own', async (t) => {
  const market = await startMarket(t);
  const gateway = await startGateway(t, { MARKET_BASE: market.url, DAVUDOV_SYSTEM_KEY_ID: 'k_project' });
  const { templates } = (await gateway.get('/apps/templates')).body.data;
  assert.deepEqual(
    templates.map(({ key }: { key: string }) => key),
    ['alarm-board', 'arkts-pump-card', 'cs-station-panel', 'pump-card', 'station-overview'],
  );
  assert.ok(templates.every((template: object) => !('appId' in template) && 'description' in template));

  const create = (template: string, name?: string) => gateway.send('POST', '/apps/from-template', { template, name });
  // The identity is derived from the name and would start with the digit. The directory listing at
  // the end of the test also shows that this refusal left no folder.
  assert.deepEqual((await create('pump-card', '1 号泵房 Pump')).body.code, 4409, 'an identity begins with a letter');
  const made = await create('pump-card', 'East Pump');
  const folder = path.join(gateway.workspace, 'apps/East Pump');
  assert.deepEqual(made.body.data, {
    name: 'East Pump',
    appId: 'east-pump',
    path: folder,
    inheritedKeyId: 'k_project',
    marketChecked: true,
    warning: null,
  });
  // The wanted name sets the folder and the identity only; the display name in the manifest is
  // still the template's.
  const { appId, dataKeyId, name } = readJsonIn(gateway, 'East Pump');
  assert.deepEqual({ appId, dataKeyId, name }, { appId: 'east-pump', dataKeyId: 'k_project', name: '水泵监控卡片' });

  // A name without Latin letters or digits yields no identity, so the fallback `demo-app` is used.
  // The next such name, in the last case below, therefore collides and is offered `demo-app-2`.
  assert.equal((await create('pump-card', '一号泵房')).body.data.appId, 'demo-app');
  market.versions.push({ ...uploaded, appId: 'alarm-board' });
  // Template, wanted name, status, start of the message, suggestion. `...` leaves an empty key,
  // hence the message with nothing after the colon. `East Pump` meets an existing folder, whereas
  // `east pump` gets past that check and fails on the shared identity. Without a name the
  // template's key serves as one.
  const cases: [string, string | undefined, number, string, string?][] = [
    ['nowhere', 'a', 404, 'template_not_found: nowhere'],
    ['...', 'a', 404, 'template_not_found: '],
    ['pump-card', 'East Pump', 409, '应用目录「East Pump」已存在（appId east-pump），', 'east-pump-2'],
    ['pump-card', 'east pump', 409, '应用 ID「east-pump」在本机工作区已被占用（目录 East Pump），', 'east-pump-2'],
    ['alarm-board', undefined, 409, '应用 ID「alarm-board」已在应用中心被占用，', 'alarm-board-2'],
    ['pump-card', '二号泵房', 409, '应用 ID「demo-app」在本机工作区已被占用（目录 一号泵房），', 'demo-app-2'],
  ];
  for (const [template, wanted, status, message, suggestion] of cases) {
    const refused = await create(template, wanted);
    assert.deepEqual([refused.status, refused.body.suggestion], [status, suggestion]);
    assert.ok(refused.body.message.startsWith(message), refused.body.message);
  }
  assert.deepEqual(fs.readdirSync(path.join(gateway.workspace, 'apps')), ['East Pump', '一号泵房']);
});

/**
 * The test above reaches this constant only after its first awaits, when the module has been
 * evaluated to its end. The owner is not signed in here, so the market's app counts as somebody
 * else's.
 */
const uploaded = {
  appId: 'pump-a',
  version: '0.0.1',
  owner: 'somebody@x',
  status: 'published' as const,
  uploadedAt: '2027-01-01',
  reviews: [],
  bytes: Buffer.from('x'),
  manifest: { name: 'x', version: '0.0.1' },
};

test('an identity is judged here and at the market, and an adopted one counts as it was adopted', async (t) => {
  const market = await startMarket(t);
  const gateway = await startGateway(t, { MARKET_BASE: market.url });
  market.versions.push(uploaded);
  // The adopted identity `one-a` outranks the manifest's `was-one`, which is why `was-one` is
  // reported as free further down.
  writeApp(gateway, 'One', { 'app.json': { appId: 'was-one' }, 'adopted.json': { appId: 'one-a', version: '0.0.1' } });
  writeApp(gateway, 'Two', { 'app.json': { id: 'two' } });
  // 38 characters, so a suffix such as `-2` would make 40 and exceed the limit of 39. The
  // suggestion then keeps the first 34 characters, an `a` and 33 times `b`, and adds a hyphen and
  // four base-36 characters: 39 in all.
  const long = `a${'b'.repeat(37)}`;
  writeApp(gateway, 'Long', { 'app.json': { appId: long } });
  const listed: AppListItem[] = (await gateway.get('/apps')).body.data.apps;
  assert.deepEqual(new Set(listed.map(({ appId }) => appId)), new Set(['one-a', 'two', long]));
  const ask = async (query: string) => {
    const { status, body } = await gateway.get(`/apps/app-id-availability?${query}`);
    const { ok, scope, marketChecked } = body.data;
    return [status, body.reason, body.suggestion, ok, scope, marketChecked];
  };
  assert.deepEqual(await ask('appId=free'), [200, undefined, undefined, true, undefined, true]);
  assert.deepEqual(await ask('appId=was-one'), [200, undefined, undefined, true, undefined, true]);
  // A clash in the workspace is answered before the market is asked, hence `marketChecked` false.
  // With `self=One` the app's own folder no longer counts against it.
  assert.deepEqual(await ask('appId=one-a'), [409, 'app_id_taken', 'one-a-2', false, 'local', false]);
  assert.deepEqual(await ask('appId=one-a&self=One'), [200, undefined, undefined, true, undefined, true]);
  assert.deepEqual(await ask('name=Two'), [409, 'app_id_taken', 'two-2', false, 'local', false]);
  assert.deepEqual(await ask('appId=pump-a'), [409, 'app_id_taken', 'pump-a-2', false, 'market', true]);
  assert.deepEqual(await ask('appId=1st'), [400, 'bad_app_id', undefined, false, undefined, false]);
  const [, , suggestion] = await ask(`appId=${long}`);
  assert.match(suggestion as string, /^ab{33}-[0-9a-z]{4}$/);

  // Without a market address the identity still passes, with a warning that it could not be
  // checked globally.
  const alone = await startGateway(t);
  const { body } = await alone.get('/apps/app-id-availability?appId=pump-a');
  assert.equal(body.data.marketChecked, false);
  assert.equal(body.data.warning, '应用中心不可达，未能校验全局唯一性（还没有配置应用中心地址）；发布时市场仍会兜底');
});

test('a manifest changes field by field, and what a person could still repair is kept out of sight', async (t) => {
  const gateway = await startGateway(t);
  const folder = writeApp(gateway, 'pump', { 'app.json': { name: '水泵', version: '1.0.0' } });
  writeApp(gateway, 'fan', { 'app.json': { name: ' 风机 ' } });
  const rename = async (app: string, name: unknown) => {
    const { status, body } = await gateway.send('POST', `/apps/${encodeURIComponent(app)}/rename`, { name });
    return [status, body.reason ?? body.data.displayName];
  };
  // The character `𠮷` takes two UTF-16 units, so 40 of them have a length of 80 and still pass:
  // the limit counts whole characters. Keeping one's own name is no clash, but another app's
  // display name, compared without its outer spaces, and another app's folder name both are.
  const cases: [string, unknown, number, string][] = [
    ['pump', ' 一号水泵 ', 200, '一号水泵'],
    ['pump', '一号水泵', 200, '一号水泵'],
    ['pump', '𠮷'.repeat(40), 200, '𠮷'.repeat(40)],
    ['pump', '𠮷'.repeat(41), 400, 'name_too_long'],
    ['pump', '  ', 400, 'name_required'],
    ['pump', 7, 400, 'name_required'],
    ['pump', 'a/b', 400, 'bad_name'],
    ['pump', 'a..b', 400, 'bad_name'],
    ['pump', '风机', 409, 'name_exists'],
    ['pump', 'fan', 409, 'name_exists'],
    ['.pump', 'x', 400, 'bad_app_name'],
    ['nobody', 'x', 404, 'app_not_found'],
  ];
  for (const [app, name, ...expected] of cases) assert.deepEqual(await rename(app, name), expected);
  const merged = await gateway.send('POST', '/apps/pump/manifest', { dataKeyId: 'k_2', name: '水泵' });
  assert.deepEqual(readJsonIn(gateway, 'pump'), merged.body.data);
  const { updatedAt, ...rest } = merged.body.data;
  assert.deepEqual(rest, { name: '水泵', version: '1.0.0', dataKeyId: 'k_2' });
  assert.ok(Date.parse(updatedAt));
  assert.equal((await gateway.send('POST', '/apps/pump/manifest', ['x'])).status, 400);

  // Cut off in the middle, the manifest makes a rename fail, while the field-by-field change
  // starts a new one and keeps the damaged text beside it.
  fs.writeFileSync(path.join(folder, 'app.json'), '{"name": "水泵", ');
  assert.deepEqual(await rename('pump', 'x'), [400, 'bad_manifest']);
  await gateway.send('POST', '/apps/pump/manifest', { name: '水泵' });
  const kept = fs.readdirSync(folder).find((name) => name.startsWith('.app.json.damaged-'));
  assert.equal(fs.readFileSync(path.join(folder, kept!), 'utf8'), '{"name": "水泵", ');
  // One file, although the folder also holds the damaged copy: its leading dot keeps it out of the
  // export.
  const exported = await gateway.get('/apps/pump/export');
  assert.deepEqual(exported.body.files.length, 1);
  assert.equal(exported.headers.get('content-disposition'), 'attachment; filename="pump.manifest.json"');
  fs.rmSync(path.join(folder, 'app.json'));
  assert.deepEqual(await rename('pump', 'x'), [404, 'manifest_missing']);
});

test('the preview gets an app’s files and nothing else', async (t) => {
  const gateway = await startGateway(t);
  const folder = writeApp(gateway, 'pump', { 'index.html': '<p>1</p>', 'a.svg': '<svg/>', 'x/Index.ets': 'struct' });
  // The folder name starts with `pump` too, so comparing paths by plain prefix would wrongly take
  // its files for those of `pump`.
  writeApp(gateway, 'pump-secret', { 'app.json': { name: 'other' } });
  fs.symlinkSync(gateway.install, path.join(folder, 'install'));
  // Revision 1 stores the page before it is overwritten, so `rev=1` must still give the old text
  // and a request without a revision the new one. An empty `rev` also means the current files.
  await gateway.send('POST', '/apps/pump/revisions', {});
  fs.writeFileSync(path.join(folder, 'index.html'), '<p>2</p>');
  const get = async (query: string) => {
    const { status, body, headers } = await gateway.get(`/apps/pump/file?${query}`);
    return [status, typeof body === 'string' ? body : body.message, headers.get('content-type')];
  };
  const json = 'application/json; charset=utf-8';
  assert.deepEqual(await get('path=/index.html'), [200, '<p>2</p>', 'text/html; charset=utf-8']);
  assert.deepEqual(await get('path=index.html&rev=1'), [200, '<p>1</p>', 'text/html; charset=utf-8']);
  assert.deepEqual(await get('path=x/Index.ets&rev='), [200, 'struct', 'text/plain; charset=utf-8']);
  for (const rev of ['0', '-1', '1.5', 'abc', '2', '1/../..']) {
    assert.deepEqual(await get(`path=index.html&rev=${rev}`), [404, 'revision_not_found', json]);
  }
  // A neighbouring folder, the parent, a link that leads out and a null byte are all answered
  // alike, before the question whether such a file exists.
  for (const outside of ['../pump-secret/app.json', '..', 'install/package.json', '%00']) {
    assert.deepEqual(await get(`path=${outside}`), [400, 'outside_app', json]);
  }
  // A folder, a name too long for the file system and an absent path end as an ordinary 404
  // instead of a server error.
  for (const missing of ['path=x', 'path=.', `path=${'x'.repeat(300)}`, ''])
    assert.deepEqual(await get(missing), [404, 'not_found', json]);
  // An SVG can carry scripts when opened as a page, so its response has to come with the sandbox
  // policy.
  const svg = await gateway.get('/apps/pump/file?path=a.svg');
  assert.match(svg.headers.get('content-security-policy')!, /^sandbox; default-src 'self'/);
  assert.equal(svg.headers.get('cache-control'), 'no-store');
});

test('deleting takes one app, and an adopted one only on purpose', async (t) => {
  const gateway = await startGateway(t);
  writeApp(gateway, 'draft', { 'index.html': 'x' });
  // The adoption record is unreadable, yet its presence is enough to protect the app: deletion
  // gives 409 until `force=1` is sent.
  writeApp(gateway, 'mine', { 'index.html': 'x', 'adopted.json': '{' });
  const remove = async (name: string) => (await gateway.send('DELETE', `/apps/${name}`)).status;
  assert.deepEqual([await remove('...'), await remove('%2E%2E%2F'), await remove('nobody')], [404, 404, 404]);
  assert.deepEqual([await remove('draft'), await remove('mine'), await remove('mine?force=1')], [200, 409, 200]);
  assert.deepEqual(fs.readdirSync(path.join(gateway.workspace, 'apps')), []);
});

test('an app’s own page reaches its files, and none of what the user may do', async (t) => {
  const gateway = await startGateway(t, { WEB_PORT: '1' });
  writeApp(gateway, 'pump', { 'index.html': 'x' });
  // The app's page shares the gateway's origin, so `same-origin` alone cannot tell it from the
  // user's own pages; the referer names the app file it came from.
  const asApp = { referer: `${gateway.url}/apps/pump/file?path=index.html`, 'sec-fetch-site': 'same-origin' };
  const status = async (method: string, target: string) =>
    (await gateway.send(method, target, undefined, asApp)).status;
  assert.equal(await status('GET', '/apps/pump/file?path=index.html'), 200);
  // Reading counts as well as changing: the list of apps and the market session are refused just
  // like deletion, adoption and submission.
  for (const [method, target] of [
    ['GET', '/apps'],
    ['DELETE', '/apps/pump'],
    ['POST', '/apps/pump/adopt'],
    ['GET', '/apps/market/session'],
    ['POST', '/apps/pump/submit'],
  ]) {
    assert.equal(await status(method!, target!), 401, target);
  }
});
