/*
 * Checks who may open the back office for environments, what the page is told about them, and how
 * signing out works. `startBackOffice` serves the routes from this process with small pages of its
 * own, over the data folder of a market started beside it, so accounts made through the market can
 * sign in here. The last test needs no such page and asks the market itself.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { createService } from '#server';
import { admin, cookieOf, startMarket } from '#tests/market/market';
import { asking } from '#tests/service';
import { setEnv, tempDir } from '#tests/support';
import { entrance, STATUSES, serviceForm } from '../entrance.ts';
import { signEnvPass } from '../envpass.ts';
import { createParts } from '../parts.ts';
import { envAdminRoutes } from '../routes/environments/back-office.ts';
import { readSettings } from '../settings.ts';

/**
 * The module script matters: `opened` expects the facts about the visitor to be inserted right
 * before it, after the other script.
 */
const PAGE = `<body><script>1</script>
<script type="module" src="/env/admin/assets/env-admin.js"></script></body>`;
const SIGN_IN = '/market/user/?redirect=%2Fenv%2Fadmin%2F';

/** The market's own routes over a page of the test's. */
async function startBackOffice(t: TestContext, dataRoot: string) {
  const pages = tempDir(t);
  const folder = path.join(pages, 'env-admin');
  fs.mkdirSync(folder);
  fs.mkdirSync(path.join(pages, 'js'));
  fs.writeFileSync(path.join(folder, 'index.html'), PAGE);
  // The script lies in `js`, beside the page's folder, yet is asked for under `assets/`.
  fs.writeFileSync(path.join(pages, 'js/env-admin.js'), 'start()');
  // This file exists only so that asking for it under `assets/` must give 404: the page's own
  // folder is not served there.
  fs.writeFileSync(path.join(folder, 'login.html'), '');
  // The shared data folder makes the market's accounts and sessions known here, and the shared
  // token lets the `admin` headers in.
  const settings = readSettings({ MARKET_DATA: dataRoot, MARKET_TOKEN: admin['x-market-token'] });
  const service = createService({
    ...entrance(settings),
    routes: envAdminRoutes(createParts(settings), folder),
    envelope: serviceForm(''),
    statuses: STATUSES,
  });
  const { url, stop } = await service.listen({ port: 0 });
  t.after(stop);
  return asking(url);
}

test('the back office opens for accounts with a right to environments, and says who came', async (t) => {
  // Set in this process before anything is signed, since both `signEnvPass` and the back office
  // run here.
  setEnv(t, { MARKET_ENV_PASS_SECRET: 'pass' });
  const market = await startMarket(t);
  const office = await startBackOffice(t, market.dataRoot);
  const pass = (sub: string, env: string, ttlSec = 90) => {
    const issued = signEnvPass({ sub, env, ttlSec });
    // If signing fails, the cookie holds the word `false`, and the cases that use it fail.
    return { cookie: `qz_env_admin=${'token' in issued && issued.token}` };
  };
  const keeper = await market.person('keeper@example.com', { env: 'admin' });
  const viewer = await market.person('viewer@example.com', { env: 'viewer' });
  const { headers: nobody } = await market.person('nobody@example.com');

  // Sums up a visit in one line: the status and target of a redirect, or what the page was told,
  // with `readonly` when the second script variable is there.
  const opened = async (who: Record<string, string>) => {
    const reply = await office.get('/env/admin/', who);
    if (reply.status !== 200) return `${reply.status} ${reply.headers.get('location')}`;
    const found = /<script>window\.ENV_AUTH=(\{.*\});(window\.ENV_RO=true;)?<\/script>\n<script type="module"/.exec(
      reply.body,
    );
    const { mode, env, name, minutes } = JSON.parse(found![1]!);
    return [mode, env, name, minutes, found![2] ? 'readonly' : ''].join(' ').trim();
  };
  // A pass goes before the market's token: with both, the name and the 2 minutes come from the
  // pass, not the token's 30. A lifetime of 90 seconds is 1.5 minutes and shows as 2. A malformed
  // pass redirects even when the token beside it is good. The name with markup in it must come
  // back unchanged from the JSON.
  const cases: [who: Record<string, string>, expected: string][] = [
    [{}, `302 ${SIGN_IN}`],
    [nobody, '302 /market/user/?switch=1&redirect=%2Fenv%2Fadmin%2F&denied=env'],
    [keeper.headers, 'sso admin keeper 30'],
    [viewer.headers, 'sso viewer viewer 30 readonly'],
    [admin, 'sso admin token 30'],
    [pass('</script><b>', 'viewer'), 'sso viewer </script><b> 2 readonly'],
    [{ ...admin, ...pass('token', 'admin') }, 'sso admin 管理员 2'],
    [{ ...admin, cookie: 'qz_env_admin=a.b.c' }, '302 /env/admin/'],
  ];
  for (const [who, expected] of cases) assert.equal(await opened(who), expected);
  // The redirect has to clear the bad cookie, or the browser would bring it along again and be
  // redirected without end. The path must be the cookie's own, for a browser removes it only under
  // the same one.
  const cleared = await office.get('/env/admin', { cookie: 'qz_env_admin=a.b.c' });
  assert.match(cleared.headers.get('set-cookie')!, /^qz_env_admin=; Path=\/env\/; .*Max-Age=0$/);

  // All of these are sent without signing in. The slashes in `..%2F..%2Fsecret.js` are encoded
  // because plain `../` would be resolved before the request is sent. No such file exists, so 403
  // instead of 404 shows that the path is judged before the disk is asked.
  const requests: [request: string, expected: string][] = [
    ['GET /env/admin/sso', '302 /env/admin/'],
    ['POST /env/admin/sso/', '405 method_not_allowed'],
    ['GET /env/admin/login', `302 ${SIGN_IN}`],
    ['POST /env/admin/login/', '410 login_retired'],
    ['PUT /env/admin/logout', '405 method_not_allowed'],
    ['GET /env/admin/assets/env-admin.js', '200 start()'],
    ['GET /env/admin/assets/login.html', '404 not_found'],
    ['GET /env/admin/assets/none.css', '404 not_found'],
    ['GET /env/admin/assets/..%2F..%2Fsecret.js', '403 forbidden'],
    ['GET /env/admin/assets/', '403 forbidden'],
  ];
  for (const [request, expected] of requests) {
    const [method, place] = request.split(' ') as [string, string];
    const { status, headers, body } = await office.send(method, place);
    // Takes whichever the reply has first: a redirect's target, a refusal's reason, or the plain
    // text of a file.
    assert.equal(`${status} ${headers.get('location') ?? body.error ?? body}`, expected, request);
  }
});

test('signing out of the back office ends the session everywhere', async (t) => {
  const market = await startMarket(t);
  const { headers } = await market.person('keeper@example.com', { env: 'admin' });
  // The token that `person` hands out as a header is sent as a cookie here, the way a browser
  // holds the session.
  const browser = { cookie: `qz_user=${headers['x-davudov-token']}` };
  // Shows that the session works beforehand, so the 401 after signing out can only come from its
  // end.
  assert.equal((await market.get('/market/api/v1/users/me', browser)).status, 200);
  const left = await market.get('/env/admin/logout', browser);
  assert.deepEqual([left.status, left.headers.get('location')], [302, SIGN_IN]);
  assert.equal(cookieOf(left).cookie, 'qz_user=; qz_env_admin=');
  // The old cookie is sent again on purpose: emptying it in the browser is not enough, the session
  // itself must be gone.
  assert.equal((await market.get('/market/api/v1/users/me', browser)).status, 401);
  assert.equal((await market.send('POST', '/env/admin/logout')).status, 302, 'also for whoever has none');
});
