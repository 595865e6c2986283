/*
 * Runs the console's interface against a market started afresh for each test, and checks answers,
 * stored results and journal together. Apps are put straight into the store by stock(), while
 * accounts and decisions mostly go through requests, as a browser would send them. Within a test
 * the steps build on each other, so moving one can change what later ones expect. Refusals are
 * compared as a status and an error code in one string, such as `409 not_pending`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AdminCatalogView, AdminOverview } from '#contracts/market-admin';
import type { VersionMeta } from '#contracts/market-apps';
import { API, admin, cookieOf, PASSWORD, said, startMarket, type TestMarket } from '#tests/market/market';
import { newVersion } from '#tests/market/versions';
import { readAudit } from '../audit.ts';
import { sso } from '../devs.ts';
import { putArtifact } from '../store.ts';

/** Puts versions into the market as uploads would leave them: `app@version status`. */
async function stock({ dataRoot }: TestMarket, names: string[], more: Partial<VersionMeta> = {}): Promise<void> {
  for (const name of names) {
    const [appId = '', version = '', status = ''] = name.split(/[@ ]/);
    const manifest = { name: `应用 ${appId}`, type: 'web' };
    const meta = newVersion({ appId, version, status: status as VersionMeta['status'], manifest, ...more });
    await putArtifact(dataRoot, meta, Buffer.from(name));
  }
}

/**
 * Turned round so that the oldest entry comes first and `at(-1)` is the latest.
 */
const journal = async (market: TestMarket) =>
  (await readAudit(market.dataRoot)).map(({ actor, action, detail }) => [actor, action, detail]).reverse();

test('the console lets its own accounts in, and tells the others why not', async (t) => {
  // Started without a password for `ops`, so even the right one is answered with 503 rather than
  // 401.
  const closed = await startMarket(t);
  const signIn = (market: TestMarket, user: string, password = PASSWORD) =>
    market.send('POST', `${API}/console/login`, { user, password });
  assert.equal(await said(signIn(closed, 'ops')), '503 login_disabled');

  const market = await startMarket(t, { MARKET_OPS_PASS: PASSWORD });
  await market.person('li@example.com');
  await market.send('POST', `${API}/users/register`, { email: 'new@example.com', password: PASSWORD });
  // The account that waits for approval appears twice: only the right password brings out
  // `pending_approval`, while a wrong one gets the same answer as anywhere else. So the state of
  // an account isn't told to somebody who can't sign in to it.
  const cases: [user: string, password: string, expected: string][] = [
    ['ops', 'wrong', '401 bad_credentials'],
    ['li@example.com', PASSWORD, '403 admin_required'],
    ['new@example.com', PASSWORD, '403 pending_approval'],
    ['new@example.com', 'wrong', '401 bad_credentials'],
  ];
  for (const [user, password, expected] of cases) assert.equal(await said(signIn(market, user, password)), expected);
  assert.equal((await signIn(market, 'ops', 'wrong')).body.message, '账号或密码不对');

  // Capitals don't matter in the name: `OPS` signs in as `ops`. The session lasts 28,800 seconds,
  // which is 8 hours, and the cookie's Max-Age has to say the same.
  const session = await signIn(market, 'OPS');
  assert.deepEqual([session.body.role, session.body.expiresInSec], ['ops', 28_800]);
  assert.match(session.headers.get('set-cookie')!, /^qz_admin=\d+\.[^.]+\.[0-9a-f]{64}; .*Max-Age=28800$/);
  const me = async (headers: Record<string, string>) => (await market.get(`${API}/console/me`, headers)).body;
  const browser = cookieOf(session);
  assert.deepEqual([(await me(browser)).user, (await me(browser)).builtin], ['ops', true]);
  // The helper's `admin` headers work without a console login. They carry the role `ops` but are
  // no built-in account, unlike the session above.
  assert.deepEqual(await me(admin), { ok: true, user: 'admin', role: 'ops', builtin: false, account: null });
  assert.equal(await said(market.get(`${API}/admin/overview`)), '401 admin_required');
  assert.equal(await said(market.send('POST', `${API}/console/logout`, undefined, browser)), '200');
  // Sends the old cookie once more after the logout. The 401 shows that the server itself has
  // ended the session, and that it doesn't rely on the browser to drop the cookie.
  assert.equal(await said(market.get(`${API}/console/me`, browser)), '401 unauthorized');
  assert.deepEqual((await journal(market)).at(-1), ['ops', 'admin.logout', undefined]);
});

test('administrators see what waits for them, and find every app', async (t) => {
  const market = await startMarket(t);
  const { user } = await market.person('dev@example.com', { market: 'developer' });
  // Owners of apps are developer profiles, not accounts, so the profile's id is fetched first and
  // then used as `ownerId`.
  const { dev } = await sso(market.dataRoot, user);
  // `more` applies to both versions, so each counts 3 downloads; that makes the 6 in the overview.
  await stock(market, ['pump@1.0.0 published', 'pump@1.1.0 review'], { ownerId: dev.id, downloads: 3 });
  await stock(market, [
    'fan@1.0.0 published',
    'fan@2.0.0 offline',
    'old@1.0.0 dev',
    'old@1.1.0 offline',
    'raw@1.0.0 dev',
  ]);
  await market.send('POST', `${API}/users/register`, { email: 'new@example.com', password: PASSWORD });

  const get = async <T>(path: string) => (await market.get(`${API}/admin/${path}`, admin)).body as T;
  const overview = await get<AdminOverview>('overview');
  // Four ids make 4 apps, although seven versions are in stock. `pump` and `fan` each have a
  // published version, which makes 2. The 2 users include the one who still waits for approval.
  assert.deepEqual(overview.counts, {
    apps: 4,
    publishedApps: 2,
    reviewVersions: 1,
    devs: 1,
    pendingDevs: 0,
    users: 2,
    pendingUsers: 1,
    downloads: 6,
  });
  assert.deepEqual(
    overview.todos.map(({ title }) => title),
    ['应用 pump 1.1.0 待审', '使用者 new@example.com 待批准'],
  );
  assert.equal(overview.todos[0]!.href, '#/reviews?open=pump@1.1.0');

  // Sorted here, so these searches check which apps are found and not in what order.
  const found = async (query: string) =>
    (await get<{ apps: { appId: string }[] }>(`apps?${query}`)).apps
      .map(({ appId }) => appId)
      .sort()
      .join(' ');
  // One status stands for the whole app: a published version outweighs an offline one (`fan`), and
  // an offline one outweighs `dev` (`old`). `review` is asked separately, so `pump` is found under
  // it and under `published` too. The search for `DEV@example` matches the owner's address,
  // whatever the case.
  const searches: [query: string, expected: string][] = [
    ['', 'fan old pump raw'],
    ['q=DEV@example', 'pump'],
    ['status=review', 'pump'],
    ['status=published', 'fan pump'],
    ['status=offline', 'old'],
    ['status=dev', 'raw'],
    ['category=other&type=web', 'fan old pump raw'],
    ['category=ops', ''],
  ];
  for (const [query, expected] of searches) assert.equal(await found(query), expected, query);
  assert.equal(await said(market.get(`${API}/admin/apps/none`, admin)), '404 app_not_found');
  assert.equal((await market.get(`${API}/admin/apps?sort=__proto__`, admin)).status, 200); // no order of that name
  const { app } = (await market.get(`${API}/admin/apps/pump`, admin)).body;
  assert.deepEqual(
    [app.owner.email, app.delivery.runPath, app.versions.length],
    ['dev@example.com', '/market/run/pump/', 2],
  );

  // The right to review is enough for the queue, without an administrator's headers; a request
  // with no session gets 403.
  const reviewer = await market.person('judge@example.com', { market: 'reviewer' });
  assert.equal(
    (await market.get(`${API}/admin/review-queue`, reviewer.headers)).body.rows[0].owner.name,
    'dev@example.com',
  );
  assert.equal(await said(market.get(`${API}/admin/review-queue`)), '403 review_required');
});

test('the catalogue changes as a whole or not at all', async (t) => {
  const market = await startMarket(t);
  // `idle` has no published version, which is what the refusals for featuring it need; `plug`
  // keeps the category `connector` in use.
  await stock(market, ['pump@1.0.0 published', 'idle@1.0.0 dev'], {});
  await stock(market, ['plug@1.0.0 published'], { kind: 'connector' });
  const ask = (method: string, path: string, body?: object) => market.send(method, `${API}/admin/${path}`, body, admin);
  const tags = ['pump', 'station', 'mobile', 'data'];
  // The rows run from top to bottom in one market. `water` must exist before `pump` can move into
  // it, and `extra` before it can be a tag. Six different tags are too many, but the next row also
  // lists six and passes, because `data` stands there twice and counts once. `data` can't be
  // deleted at the end, since `pump` carries it by then.
  const cases: [method: string, path: string, body: object | undefined, expected: string][] = [
    ['POST', 'catalog/categories', { id: 'Ops', name: 'x' }, '400 bad_category_id'],
    ['POST', 'catalog/categories', { id: 'ops', name: 'x' }, '409 category_exists'],
    ['POST', 'catalog/categories', { id: 'water', name: ' 水务 ', order: 12.7 }, '200'],
    ['PUT', 'catalog/categories/water', { name: '水', order: 'abc' }, '400 bad_order'],
    ['DELETE', 'catalog/categories/other', undefined, '409 category_builtin'],
    ['DELETE', 'catalog/categories/connector', undefined, '409 category_in_use'],
    ['DELETE', 'catalog/categories/none', undefined, '404 category_not_found'],
    ['POST', 'catalog/tags', { id: 'red', name: 'x', color: 'red' }, '400 bad_color'],
    ['POST', 'catalog/tags', { id: 'extra', name: 'x' }, '200'],
    ['POST', 'catalog/featured', { appIds: ['pump', 'pump'] }, '400 duplicate_app'],
    ['POST', 'catalog/featured', { appIds: ['none'] }, '400 app_not_found'],
    ['POST', 'catalog/featured', { appIds: ['idle'] }, '400 app_not_published'],
    ['POST', 'catalog/featured', { appIds: [' pump '] }, '200'],
    ['POST', 'catalog/announcement', { text: 'x'.repeat(201) }, '400 bad_announcement'],
    ['POST', 'catalog/announcement', { text: ' 周六检修 ', enabled: true }, '200'],
    ['PUT', 'apps/none/catalog', {}, '404 app_not_found'],
    ['PUT', 'apps/pump/catalog', { categoryId: 'water', tagIds: [...tags, 'extra', 'sixth'] }, '400 too_many_tags'],
    ['PUT', 'apps/pump/catalog', { categoryId: 'water', tagIds: [...tags, 'extra', 'data'] }, '200'],
    ['PUT', 'apps/idle/catalog', { categoryId: 'water', featured: true }, '400 app_not_published'],
    ['DELETE', 'catalog/tags/data', undefined, '409 tag_in_use'],
  ];
  for (const [method, path, body, expected] of cases)
    assert.equal(await said(ask(method, path, body)), expected, `${method} ${path}`);
  const view: AdminCatalogView = (await ask('GET', 'catalog')).body;
  const water = view.categories.find(({ id }) => id === 'water');
  // The order 12.7 was cut to 12 and the name trimmed. It is still 水务, so the change with the bad
  // order left nothing behind, not even its valid name. A count of 1 shows that `idle` wasn't
  // moved either when featuring it was refused.
  assert.deepEqual(water, { id: 'water', name: '水务', order: 12, builtin: false, appCount: 1, publishedCount: 1 });
  assert.deepEqual(view.announcement, { text: '周六检修', enabled: true });
  assert.deepEqual(
    view.featured.map(({ appId, available }) => [appId, available]),
    [['pump', true]],
  );
  // Two refused requests came after this change, yet it is the latest entry: refusals aren't
  // noted. `featured` is true thanks to the earlier row that featured `pump`; the request itself
  // didn't mention it.
  const last = (await journal(market)).at(-1)!;
  assert.deepEqual(last, [
    'admin',
    'app.catalog.update',
    { categoryId: 'water', tags: [...tags, 'extra'], featured: true, changelogLength: 0 },
  ]);
});

test('accounts are approved, given rights and apps, and get their developer profile', async (t) => {
  const market = await startMarket(t, { MARKET_OPS_PASS: PASSWORD, MARKET_ADMIN_PASS: PASSWORD });
  await stock(market, ['pump@1.0.0 published', 'idle@1.0.0 dev']);
  const signedIn = async (user: string) =>
    cookieOf(await market.send('POST', `${API}/console/login`, { user, password: PASSWORD }));
  const operator = await signedIn('admin');
  const registration = { email: 'li@example.com', password: PASSWORD };
  const { id } = (await market.send('POST', `${API}/users/register`, registration)).body.user;
  // Acts as `admin` on the new account unless told otherwise; the last two arguments swap who acts
  // and on whom.
  const act = (action: string, body: object, who = operator, whom = id) =>
    market.send('POST', `${API}/users/${whom}/${action}`, body, who);

  assert.equal(await said(act('approve', {}, {})), '401 admin_required');
  // A rejection without a reason changes nothing, so the account is still pending and the approval
  // below goes through. The second approval then finds nothing to decide.
  assert.equal(await said(act('reject', {})), '400 comment_required');
  assert.equal(await said(act('approve', {})), '200');
  assert.equal(await said(act('approve', {})), '409 not_pending');
  assert.equal(await said(act('services', { services: { market: 'king' } })), '400 bad_services');
  assert.equal(await said(act('services', { services: { market: 'developer' } })), '200');
  // Each call replaces the whole list: the second one drops `idle` and adds `gone`, an id without
  // an app. The account's own list later shows `pump` alone.
  await act('grants', { appIds: ['pump', 'idle'] });
  await act('grants', { appIds: ['pump', 'gone'] });
  // `admin` may approve accounts and give rights, but only `ops` may reset a password. The new one
  // comes back in the answer, and signing in with it shows that it works.
  assert.equal(await said(act('password-reset', {})), '403 ops_required');
  const reset = await act('password-reset', {}, await signedIn('ops'));
  const browser = cookieOf(
    await market.send('POST', `${API}/users/login`, { ...registration, password: reset.body.password }),
  );
  const { apps } = (await market.get(`${API}/users/apps`, browser)).body;
  assert.deepEqual(
    apps.map(({ appId, action }: { appId: string; action: string }) => [appId, action]),
    [['pump', 'run']],
  );

  // Expects a built-in account at the head of the list; its status can't be changed even by an
  // administrator.
  const builtin = (await market.get(`${API}/users`, operator)).body.users[0].id;
  assert.equal(await said(act('status', { status: 'disabled' }, operator, builtin)), '409 builtin_immutable');
  assert.equal(await said(act('status', { status: 'disabled' })), '200');
  // The cookie was good a moment ago: disabling an account also ends the sessions it already has.
  assert.equal(await said(market.get(`${API}/users/apps`, browser)), '401 unauthorized');

  // The refused attempts from above are missing from this list. The right `developer` adds an
  // entry of its own for the profile, straight after `user.services`.
  const noted = (await journal(market)).filter(([, action]) => /^(user|dev)\./.test(String(action)));
  assert.deepEqual(
    noted.map(([actor, action]) => `${actor} ${action}`),
    [
      'admin user.approve',
      'admin user.services',
      'admin dev.profile.ensure',
      'admin user.grants',
      'admin user.grants',
      'ops user.password_reset',
      'admin user.status',
    ],
  );
  // Entry 4 is the second call for grants: two ids in the new list, with the difference from the
  // list before.
  assert.deepEqual(noted[4]![2], { count: 2, added: ['gone'], removed: ['idle'] });
  // The journal may say that a password was reset, but never what it is.
  assert.equal(JSON.stringify(noted).includes(reset.body.password), false);
});

test('a developer asks for more apps, and a quota that covers it settles that', async (t) => {
  const market = await startMarket(t, { MARKET_OPS_PASS: PASSWORD });
  const { headers } = await market.person('dev@example.com', { market: 'developer' });
  const session = await market.send('POST', `${API}/dev/sso`, undefined, headers);
  const developer = cookieOf(session);
  const { id } = session.body.dev;
  await stock(market, ['pump@1.0.0 dev'], { ownerId: id });
  // Asks as the developer by default; `wantApps` is the total wanted, not the number to add.
  const apply = (wantApps: number, who = developer) =>
    market.send('POST', `${API}/dev/apply`, { wantApps, reason: '三个站' }, who);
  assert.equal(await said(apply(1)), '400 bad_want');
  // Laying an administrator's headers over the developer's own doesn't make a valid request from a
  // developer.
  assert.equal(await said(apply(3, { ...developer, ...admin })), '401 unauthorized');
  assert.equal(await said(apply(3)), '201');
  // One request at a time: while the one for 3 is open, another is refused, whatever its number.
  assert.equal(await said(apply(4)), '400 apply_pending');

  const administer = (path: string, body: object) => market.send('POST', `${API}/${path}`, body, admin);
  assert.equal(await said(administer(`devs/${id}/quota`, { quota: 2.5 })), '400 bad_quota');
  // A quota of 3 covers the 3 apps asked for, so setting it also approves the open request and
  // returns its id.
  const { closedApplies } = (await administer(`devs/${id}/quota`, { quota: 3 })).body;
  assert.equal(closedApplies.length, 1);
  // Closing a settled request is harmless: the answer says that nothing changed, and the approval
  // stands despite `reject`. The route without `/close` refuses the same decision outright.
  const closed = await administer(`dev-applies/${closedApplies[0]}/close`, { decision: 'reject' });
  assert.deepEqual([closed.body.changed, closed.body.apply.status], [false, 'approved']);
  assert.equal(
    await said(administer(`dev-applies/${closedApplies[0]}`, { decision: 'reject' })),
    '400 already_decided',
  );
  const [dev] = (await market.get(`${API}/devs`, admin)).body.devs;
  // One app in stock uses 1 of the 3.
  assert.deepEqual([dev.quota, dev.used, dev.apps], [3, 1, ['pump']]);

  assert.equal(await said(administer(`devs/${id}/status`, { status: 'disabled' })), '200');
  // The developer's cookie stops working as soon as the profile is disabled.
  assert.equal(await said(apply(5)), '401 unauthorized');
});
