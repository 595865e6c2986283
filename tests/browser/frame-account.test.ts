/*
 * Checks the frame around the views as to account, reachability of services, first start and
 * embedding in another page. Small servers made with `serve` play the market or the data service,
 * and a flag in the test decides whether they answer or drop the connection. The client is started
 * with their addresses, so they have to exist before it. Visible texts are waited for, while
 * counts and visibility are read at once and therefore come after such a wait.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serve, setEnv, until } from '#tests/support';
import { openPage, stopClock } from './browser.ts';
import { startClient } from './client.ts';

const HTML = { 'content-type': 'text/html' };

test('the user signs in at the market, comes back to the same view and signs out', async (t) => {
  const asked: string[] = [];
  const market = await serve(t, (req, res) => {
    const url = new URL(req.url!, 'http://x');
    // Keeps each request that reached the market, to prove at the end that signing out was passed
    // on.
    asked.push(`${req.method} ${url.pathname}`);
    if (url.pathname === '/market/user/') {
      const redirect = url.searchParams.get('redirect');
      const back = url.searchParams.get('return');
      // The code is appended with `&`, so the `redirect` address must already carry a query.
      // `return` is followed unchanged, and with neither the account page is shown.
      if (redirect) return res.writeHead(302, { location: `${redirect}&code=${'a'.repeat(36)}` }).end();
      if (back) return res.writeHead(302, { location: back }).end();
      return res.writeHead(200, HTML).end('<p>账号</p>');
    }
    const user = { name: '李工', role: 'ops' };
    if (url.pathname.endsWith('/sso/exchange'))
      return res.end(JSON.stringify({ ok: true, token: 'b'.repeat(64), user }));
    // Everything else is missing at this market, and the frame has to get along with that.
    return res.writeHead(404).end('{}');
  });
  const client = await startClient(t, { CENTER_BASE: market, MARKET_BASE: market });
  const page = await openPage(t, client.page('shell.html?view=display'));
  await page.locator('#accGo').getByText('去登录').waitFor();
  await page.locator('#account').press('ArrowDown');
  // Counts just the items on show, leaving out any that are in the document but hidden.
  assert.deepEqual(await page.getByRole('menuitem').locator('visible=true').count(), 5);
  await page.getByRole('menuitem', { name: '去登录' }).click();

  await page.locator('#accName').getByText('李工').waitFor();
  // The view has survived the way to the market and back.
  assert.equal(new URL(page.url()).searchParams.get('view'), 'display');
  await page.locator('#account').click();
  await page.locator('.user-box').getByText('运维').waitFor();
  await page.getByRole('menuitem', { name: '退出登录' }).click();
  await page.locator('#accName').getByText('未登录').waitFor();
  // The page can say '未登录' before the market has the message, so this is polled.
  await until('the market to hear of it', () => asked.includes('POST /market/api/v1/auth/logout'));
});

test('the frame hears of a registration, and of a sign-in that went through another browser', async (t) => {
  // Each request gets the answer of a successful exchange, whatever its path.
  const market = await serve(t, (_, res) =>
    res.end(JSON.stringify({ ok: true, token: 'b'.repeat(64), user: { name: '李工', role: 'ops' } })),
  );
  const client = await startClient(t, { CENTER_BASE: market, MARKET_BASE: market });
  const page = await openPage(t, client.page('shell.html?view=display&registered=1'));
  await page.getByText('注册申请已提交。管理员审批通过后，即可用这个账号登录Tarnello。').waitFor();
  // The flag is taken out of the address, so a reload has nothing to announce a second time.
  assert.equal(new URL(page.url()).search, '?view=display');
  await page.locator('#statText').getByText('就绪').waitFor();
  // The callback goes to the gateway directly, as from another browser. This page isn't told, and
  // the focus event below makes it ask again.
  await client.gateway.get(`/auth/market-callback?code=${'a'.repeat(36)}`);
  await page.evaluate(`window.dispatchEvent(new Event('focus'))`);
  await page.locator('#accName').getByText('李工').waitFor();
});

test('nobody is led to a market that does not answer', async (t) => {
  let away = true;
  // Destroying the response cuts the connection without any status, which is how a server that is
  // away looks. The flag is read per request, so clearing it brings the same address back.
  const market = await serve(t, (_, res) => (away ? res.destroy() : res.writeHead(200, HTML).end('<p>账号</p>')));
  const client = await startClient(t, { CENTER_BASE: market });
  const page = await openPage(t, client.page('shell.html'));
  const signIn = async () => {
    await page.locator('#account').click();
    await page.getByRole('menuitem', { name: '去登录' }).click();
  };
  await signIn();
  await page.getByText('应用市场现在连不上，稍后再试。').waitFor();
  away = false;
  await signIn();
  await page.waitForURL(`${market}/market/user/**`);
});

test('a server that stays away is told apart from a fault of the client', async (t) => {
  let away = true;
  const data = await serve(t, (req, res) => {
    if (away) return res.destroy();
    if (req.url!.startsWith('/market/?')) return res.writeHead(200, HTML).end('<p>水泵大屏</p>');
    res.end('{"code":0,"data":{}}');
  });
  setEnv(t, { MARKET_BASE: data }); // the page server runs in this process
  // With a cache time of 0 each health check asks the service anew; an older answer could
  // otherwise hide that it is back.
  const client = await startClient(t, { DATA_BASE: data, DATA_APIKEY: 'k', SERVICES_HEALTH_CACHE_MS: '0' });
  const page = await openPage(t, client.page('shell.html'));
  await page
    .locator('#netBanner')
    .getByText(/^连不上：.*数据服务.*不是客户端故障。$/)
    .waitFor();
  await page.locator('#statText').getByText('网络不可达 · 服务端').waitFor();
  await page.keyboard.press('Control+4');
  await page.getByText('应用市场现在连不上，稍后再试。').waitFor();
  away = false;
  // One retry has to do both: clear the banner and load the view that failed in the frame.
  await page.locator('#netRetry').click();
  await page.frameLocator('#frame').getByText('水泵大屏').waitFor();
  await page.locator('#netBanner').waitFor({ state: 'hidden' });
  await page.locator('#statText').getByText('就绪').waitFor();
});

test('two probes that fail with a good one between them raise no alarm', async (t) => {
  const client = await startClient(t);
  // A blank page first, so that the clock and the route are set before the frame's own scripts
  // run.
  const page = await openPage(t, 'about:blank');
  await stopClock(page);
  const results = [false, true, false];
  let probes = 0;
  await page.route('**/services/health', (route) => {
    const services = [{ name: 'data', label: '数据服务', ok: results[probes++] }];
    return route.fulfill({ json: { code: 0, data: { configured: true, services } } });
  });
  await page.goto(client.page('shell.html'));
  await until('the first probe', () => probes === 1);
  await page.locator('#statText').getByText('就绪').waitFor();
  await page.locator('#newChat').click(); // asks again
  await until('the second probe', () => probes === 2);
  // Runs what is due in the next five seconds. The fetch after it makes a whole trip to the
  // server, which gives a probe sent by those timers time to be counted.
  await page.clock.runFor(5000);
  await page.evaluate(`fetch('shell.html').then((reply) => reply.text())`);
  assert.equal(probes, 2);
  assert.equal(await page.locator('#netBanner').isVisible(), false);
});

test('a machine without a project is led to the settings, and asked only once', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('shell.html'), { firstRun: true });
  const card = page.getByRole('dialog', { name: '先配置工程与服务' });
  await card.getByRole('button', { name: '去配置' }).click();
  await page.locator('#viewTitle[title=设置]').waitFor({ state: 'attached' });
  // Going to the settings doesn't settle the question: the card is back after this reload. '稍后'
  // does, and the next reload stays without it.
  await page.reload();
  await card.getByRole('button', { name: '稍后' }).click();
  await page.reload();
  await page.locator('#statText').getByText('就绪').waitFor();
  assert.equal(await card.count(), 0);
});

test('another system shows a view as a block of its page and steers it', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('embed-demo.html'));
  await page.locator('#log').getByText('子框架就绪').waitFor();
  // The frame can be picked out by its address once the log has reported it ready; before that
  // there might be none.
  const block = page.frames().find((frame) => frame.url().includes('section=apps'))!;
  await page.getByRole('button', { name: '经典深色（仅顶栏）' }).click();
  await block.locator('html[data-theme=classic]').waitFor();
  // The chosen look hides the side column inside the block while the content stays.
  assert.equal(await block.locator('.side').isVisible(), false);
  assert.equal(await block.locator('#frame').isVisible(), true);
  await block.evaluate(
    `parent.frames[1].postMessage({ type: 'davudov:host', action: 'navigate', section: 'display' }, '*')`,
  );
  await page.locator('#log').getByText('子框架内部导航到：display').waitFor();
  await block.frameLocator('#frame').getByText('语言').first().waitFor();
});
