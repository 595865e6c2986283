import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { PASSWORD, startMarket } from '../market/market.ts';
import { serve, setEnv } from '../support.ts';
import { openPage } from './browser.ts';
import { answers, say } from './chat-page.ts';
import { startClient } from './client.ts';

/** A page that tries every way in which a browser sends a request. */
const hostilePage = (gateway: string, pages: string, referrer: string) => `<!doctype html>
  <meta name="referrer" content="${referrer}">
  <img src="${gateway}/schedules/due">
  <iframe src="${gateway}/about"></iframe>
  <iframe name="reply"></iframe>
  <form method="post" enctype="text/plain" action="${gateway}/auth/setup" target="reply">
    <input name='{"username":"mallory","password":"secret1","x":"' value='"}'>
  </form>
  <script>
    document.forms[0].submit();
    const body = '{"username":"mallory","password":"secret1"}';
    const quiet = (request) => request.catch(() => {});
    Promise.all([
      quiet(fetch('${gateway}/auth/login', { method: 'POST', body, mode: 'no-cors' })),
      quiet(fetch('${gateway}/chat', { method: 'POST', body, headers: { 'content-type': 'application/json' } })),
      quiet(fetch('${gateway}/cap/list')),
      quiet(fetch('${pages}/env/vms', { mode: 'no-cors', credentials: 'include' })),
    ]).then(() => (document.title = 'done'));
  </script>`;

test('no page but the client’s own acts as the user, whatever it tries', async (t) => {
  const tokens: unknown[] = [];
  const environments = await serve(t, (req, res) => {
    tokens.push(req.headers['x-env-token']);
    res.end('{}');
  });
  setEnv(t, { ENV_BASE: environments, ENV_TOKEN: 'secret' });
  const client = await startClient(t);
  const gateway = client.gateway.url;
  const pages = new URL(client.page('')).origin;
  const elsewhere = await serve(t, (_req, res) => res.end());
  const task = { name: '巡检', prompt: '看看水泵', expression: '每天 9:00' };
  const { id } = (await client.gateway.send('POST', '/schedules', task)).body.data.item;
  // Leaves one run due. The page's picture asks for `/schedules/due`, and the check after the loop
  // finds the run still there.
  await client.gateway.send('POST', `/schedules/${id}/run`);

  // The number is the status expected from `/cap/list`, the one answer that depends on where the
  // page comes from.
  const cases: [who: string, address: string, data: number][] = [
    ['another program’s page', elsewhere, 200],
    ['a website', elsewhere.replace('127.0.0.1', 'website.example'), 401],
    ['a page of the gateway’s own origin', `${gateway}/auth/market-callback?registered=1`, 200],
  ];
  // Each of the three origins is tried with and without a referrer, six pages in all, so leaving
  // the header out must not change the outcome.
  const tries = cases.flatMap((one) => ['no-referrer', 'unsafe-url'].map((referrer) => [...one, referrer] as const));
  for (const [who, address, data, referrer] of tries) {
    const page = await openPage(t, address);
    // Has to listen before the content is set, as the page sends its requests at once.
    const statuses = statusesOf(page, gateway);
    await page.setContent(hostilePage(gateway, pages, referrer));
    await page.waitForFunction('document.title === "done"');
    // The title changes when the fetches are over, but the submitted form is not among them. Its
    // answer lands in the frame named reply, so that is awaited separately.
    await page.frameLocator('iframe[name=reply]').getByText('unauthorized').waitFor();
    const refused = { '/about': 401, '/auth/login': 401, '/auth/setup': 401, '/chat': 401 };
    // Spreading the seen statuses first leaves paths without an expectation alone, while a listed
    // path that was never answered still fails, because it is then missing on one side.
    assert.deepEqual(statuses, { ...statuses, ...refused, '/cap/list': data }, `${who}, ${referrer}`);
  }
  assert.equal((await client.gateway.get('/schedules/due')).body.data.items.length, 1, 'no picture takes a run away');
  // An exact set with undefined in it says two things: at least one request did arrive there, and
  // none carried the token.
  assert.deepEqual(new Set(tokens), new Set([undefined]), 'no page borrows the environment token');
  assert.equal((await client.gateway.get('/auth/status')).body.data.initialized, false);
});

test('no other page puts a question to the agent, nor has the client’s pages or the market’s do it', async (t) => {
  const market = await startMarket(t);
  await market.person('li@example.com');
  setEnv(t, { MARKET_BASE: market.url });
  const client = await startClient(t);
  // Encoded, so that the inner `?q=` stays part of the outer parameter instead of becoming a
  // parameter of the outer page.
  const question = encodeURIComponent('/chat.html?q=hello');
  // Each address is paired with the start of the address that is expected to load in the end.
  const ways: [address: string, shown: string][] = [
    ['chat.html?q=hello', 'chat.html'],
    [`shell.html?embed=1&src=${question}`, 'catalog.html'],
    [`embed-demo.html?market=${question}`, 'market/'],
    [`market/user/?redirect=${question}`, 'chat.html'],
  ];
  const elsewhere = await serve(t, (_req, res) => {
    const links = ways.map(([address]) => `<a href="${client.page(address)}">${address}</a>`);
    res.writeHead(200, { 'content-type': 'text/html' }).end(links.join(' '));
  });
  const page = await openPage(t, client.page('market/user/'));
  const person = { identifier: 'li@example.com', password: PASSWORD };
  // `page.request` shares its cookies with the page, so this signs the browser in and the redirect
  // after login can be tried as well.
  const signedIn = await page.request.post(client.page('market/api/v1/users/login'), { data: person });
  assert.equal(signedIn.status(), 200);
  const questions: string[] = [];
  page.on('response', (reply) => {
    // Counts only successful answers whose own address has a `q`. A redirect that drops the
    // question is fine, and a `q` nested inside another parameter is not a hit.
    if (reply.ok() && new URL(reply.url()).searchParams.has('q')) questions.push(reply.url());
  });
  for (const [address, shown] of ways) {
    // The link is clicked on a page of another site each time; typing the address or calling
    // `goto` would not count as coming from there.
    await page.goto(elsewhere.replace('127.0.0.1', 'website.example'));
    // Set up before the click, since a quick answer would otherwise be missed.
    const arrived = page.waitForResponse((reply) => reply.ok() && reply.url().startsWith(client.page(shown)));
    await page.getByText(address, { exact: true }).click();
    await (await arrived).finished();
  }
  await page.waitForFunction('document.readyState === "complete"');
  assert.deepEqual(questions, []);
});

test('the client’s page shows and opens what the gateway keeps for the user', async (t) => {
  const client = await startClient(t);
  const dataBase64 = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  const upload = { name: 'pump.png', mime: 'image/png', dataBase64 };
  const { relPath } = (await client.gateway.send('POST', '/upload', upload)).body.data;
  const address = `${client.gateway.url}/${relPath}`;
  const page = await openPage(t, client.page('chat.html?new=1'));
  await say(page, '画一张图', `![水泵](${address}) [原图](${address})`);
  // A picture that failed to load has a natural width of 0, so 1 shows that this one was fetched
  // and decoded.
  await page.waitForFunction('document.querySelector(".md-img img")?.naturalWidth === 1');
  // Listens on the whole context, which also covers a link that opens in a new tab. The filter
  // passes over the loading of the picture, which has the same address.
  const opened = page.context().waitForEvent('response', (reply) => reply.request().isNavigationRequest());
  await answers(page).getByText('原图').click();
  assert.deepEqual([(await opened).url(), (await opened).status()], [address, 200]);
});

test('the market brings the user back to the gateway', async (t) => {
  const client = await startClient(t);
  const callback = `${client.gateway.url}/auth/market-callback?registered=1`;
  const market = await serve(t, (_req, res) => {
    res.writeHead(200, { 'content-type': 'text/html' }).end(`<a href="${callback}">back</a>`);
  });
  // The way back starts on another site, yet unlike the requests of the first test this plain
  // navigation has to be let through.
  const page = await openPage(t, market.replace('127.0.0.1', 'market.example'));
  await page.getByText('back').click();
  await page.getByText('注册申请已提交').first().waitFor();
});

/** How the gateway answered each path. */
function statusesOf(page: Page, gateway: string): Record<string, number> {
  // Returned while still empty; the listener goes on filling it for as long as the page lives, and
  // a later answer for a path replaces the earlier one.
  const statuses: Record<string, number> = {};
  page.on('response', (reply) => {
    const { origin, pathname } = new URL(reply.url());
    // A preflight has the same path as the request that it precedes, so it is left out.
    if (origin === gateway && reply.request().method() !== 'OPTIONS') statuses[pathname] = reply.status();
  });
  return statuses;
}
