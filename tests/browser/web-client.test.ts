/*
 * Drives the web client in a browser through Playwright, with a model whose replies the test
 * decides. A test starts its own client, opens a page and acts as a person would, then checks the
 * page and often the service behind it. Replies are queued in `web.model.next` before a question
 * is asked; a question with no queued reply comes back as `你说：` plus its text, which is the answer
 * that the tests wait for. With a token the client is entered through `entry` and its pages live
 * in a frame, which `framed` fetches; without one, `web-chat.html` is opened directly. The later
 * tests use `startStation`, which puts the other services behind the client.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Frame, Page } from 'playwright-core';
import { admin, startData } from '../../services/data/src/data-service.fixture.ts';
import { TOKEN as ENV_TOKEN } from '../environments.ts';
import { API, PASSWORD, startMarket } from '../market/market.ts';
import { developer } from '../market/people.ts';
import { startProduction } from '../market/production.ts';
import { publish } from '../market/versions.ts';
import { until } from '../support.ts';
import { startWebClient, type TestWebClient, TOKEN } from '../web-client.ts';
import { listen } from './accessibility.ts';
import { openPage, stopClock } from './browser.ts';

/**
 * The token travels in the query, so it is encoded to arrive unchanged whatever characters it has.
 */
const entry = ({ url }: TestWebClient) => `${url}/login?token=${encodeURIComponent(TOKEN)}`;
/**
 * Role names match by substring unless `exact` is set: `重试` would otherwise find `重试这一条` as well.
 */
const button = (page: Page | Frame, name: string) => page.getByRole('button', { name, exact: true });

/** The page inside the frame, once it is that one. */
async function framed(page: Page, name: string): Promise<Frame> {
  // The iframe may still hold the page before, or none yet. `page.frame` doesn't wait but looks
  // once, so this wait has to come first.
  await page.waitForFunction(
    (name) => document.querySelector('iframe')?.contentWindow?.location.pathname === `/${name}`,
    name,
  );
  // The pattern is bound to the end of the address, so it finds the page only in its embedded form
  // and not the shell around it.
  return page.frame({ url: new RegExp(`/${name}\\?embed=1$`) })!;
}

/**
 * `fill` replaces what the field held, and the question goes out by shortcut, so no button has to
 * be found.
 */
async function ask(chat: Page | Frame, text: string): Promise<void> {
  await chat.getByLabel('问题').fill(text);
  await chat.getByLabel('问题').press('Control+Enter');
}

/** Who said what, as the conversation shows it. */
const said = (chat: Page | Frame) => chat.locator('.bubble > .text').allInnerTexts();

/** Where the conversation shows a text. For a moment it stands elsewhere too, for those who listen. */
const inBubble = (chat: Page | Frame, text: string | RegExp) => chat.locator('.bubble').getByText(text);

// Follows one conversation through a failed answer, a restart of the service, a retry and the
// sign-out.
test('a conversation is there again after a restart, and goes on', async (t) => {
  const web = await startWebClient(t, { WEB_AUTH_TOKEN: TOKEN });
  const page = await openPage(t, entry(web));
  // The login address carries the token, so the browser must have been sent on to an address
  // without it.
  assert.equal(page.url(), `${web.url}/shell.html`);
  const chat = await framed(page, 'web-chat.html');
  await chat.getByText('还没有会话，点右上角 ＋ 新建').waitFor();
  // The tags are there to be seen as plain text. If the page took them for markup, neither the
  // wait below nor the later `said` would find them.
  await ask(chat, '一号泵 <b>在运行</b>吗？');
  await inBubble(chat, '你说：一号泵 <b>在运行</b>吗？').waitFor();
  // A queued reply serves one request only. The second question therefore fails, while its retry
  // after the restart finds the queue empty and gets the echo.
  web.model.next.push({ status: 503, body: { error: { message: '模型忙' } } });
  await ask(chat, '那二号呢？');
  await chat.getByText('这一条没成功：模型忙').waitFor();

  // After both a restart and a reload, the conversation can only come from what the service had
  // stored, the failure included.
  await web.restart();
  await page.reload();
  const again = await framed(page, 'web-chat.html');
  await again.getByText('Tarnello · 这一条没成功').waitFor();
  await button(again, '重试这一条').click();
  await inBubble(again, '你说：那二号呢？').waitFor();
  // The retry takes the place of the failed answer: two questions and two answers, with no trace
  // of the failure and no repeated question.
  assert.deepEqual(await said(again), [
    ...['一号泵 <b>在运行</b>吗？', '你说：一号泵 <b>在运行</b>吗？'],
    ...['那二号呢？', '你说：那二号呢？'],
  ]);
  // The model is sent the first question, its answer and the question asked again. A failed answer
  // among them would show up as a second `assistant`.
  assert.deepEqual(
    web.model.requests.at(-1).messages.map(({ role }: { role: string }) => role),
    ['user', 'assistant', 'user'],
  );
  // The token was typed into no page but came in by the address, and none of the frames may carry
  // it in its markup.
  for (const frame of page.frames()) assert.ok(!(await frame.content()).includes(TOKEN));
  await button(again, '新建会话').click();
  await again.getByRole('button', { name: /^查故障原因/ }).click();
  await inBubble(again, /^你说：潜污泵频繁启停/).waitFor();

  await page.getByRole('link', { name: '退出' }).click();
  await page.getByText('访问令牌不正确').waitFor();
  // Going straight to the shell shows that the sign-in itself has ended, not just that another
  // page is displayed.
  await page.goto(`${web.url}/shell.html`);
  await page.getByText('需要访问令牌').waitFor();
});

// Signs the developer in at the market directly, then hands the session to the browser, so the
// test keeps its own copy of cookie and token to try after the sign-out.
test('whoever leaves is signed out at the market too', async (t) => {
  const market = await startMarket(t);
  const web = await startWebClient(t, { WEB_AUTH_TOKEN: TOKEN, CENTER_BASE: market.url });
  const { cookie, token } = await developer(market, 'dev@example.com');
  const page = await openPage(t, entry(web));
  const [name, value] = cookie.split('=') as [string, string];
  const { url } = web;
  // The cookies are set for the client's address, since that is where the browser will send them.
  await page.context().addCookies([
    { name, value, url },
    { name: 'qz_user', value: token, url },
  ]);
  // Counts all cookies of the browser, so the client's own has to go along with the two from the
  // market.
  const left = async () => (await page.context().cookies()).length === 0;
  await page.getByRole('link', { name: '退出' }).click();
  await page.getByText('访问令牌不正确').waitFor();
  await until('the cookies to go', left);
  // Cleared cookies alone would leave the session usable. The kept token and cookie are tried one
  // by one, and the market must refuse both.
  assert.equal((await market.get(`${API}/auth/me`, { 'x-davudov-token': token })).status, 401);
  assert.equal((await market.get(`${API}/dev/me`, { cookie })).status, 401);
});

test('conversations are found, named and deleted by keyboard', async (t) => {
  const web = await startWebClient(t);
  // Both conversations are made through the service before the page opens. The later one, `风机`, is
  // the one that the page then shows.
  for (const text of ['Pump 一号', '风机']) {
    await web.send('POST', '/web/chat', { messages: [{ role: 'user', content: text }] });
  }
  const page = await openPage(t, `${web.url}/web-chat.html`);
  const titles = () => page.locator('.session .cut:first-child').allInnerTexts();
  await inBubble(page, '你说：风机').waitFor();
  await page.getByPlaceholder('搜索会话…').fill('pump');
  await page.getByText('风机', { exact: true }).first().waitFor();
  // `pump` finds `Pump 一号`, so the search ignores case.
  assert.deepEqual(await titles(), ['Pump 一号']);
  // Tab must lead from the search field to the one conversation found, and Enter must open it.
  await page.getByPlaceholder('搜索会话…').press('Tab');
  await page.keyboard.press('Enter');
  await inBubble(page, '你说：Pump 一号').waitFor();

  await page.getByPlaceholder('搜索会话…').fill('');
  await page.getByRole('button', { name: /^Pump 一号/ }).focus();
  await page.keyboard.press('F2');
  await page.getByLabel('会话名称').fill('不要这个');
  // Escape drops the name just typed. F2 then works again without a new `focus()`, so the focus
  // must have come back to the conversation.
  await page.keyboard.press('Escape');
  await page.keyboard.press('F2');
  await page.getByLabel('会话名称').fill('一号泵');
  await page.keyboard.press('Enter');
  // After the renaming the focus has to be on the entry again, because the Delete below goes to
  // whatever has it.
  await page
    .getByRole('button', { name: /^一号泵/ })
    .and(page.locator(':focus'))
    .waitFor();
  await stopClock(page); // the second press must follow the first within seconds
  await page.keyboard.press('Delete');
  await page.clock.runFor(50); // the page is drawn
  await button(page, '确认删除').waitFor();
  await page.keyboard.press('Delete');
  // Timers stand still until here, and the waits that follow need a page whose time runs.
  await page.clock.resume();
  await page.getByText('还没有对话。').waitFor();
  assert.deepEqual(await titles(), ['风机']);
  // Asks the service as well, since an entry could vanish from the page and still be stored.
  const { sessions } = (await web.get('/web/sessions')).body.data;
  assert.deepEqual([sessions.length, sessions[0].title], [1, '风机']);
});

test('an answer stays with its conversation, however slow it is', async (t) => {
  const web = await startWebClient(t);
  await web.send('POST', '/web/sessions', { title: '风机' });
  const page = await openPage(t, `${web.url}/web-chat.html`);
  await page.getByRole('button', { name: /^风机/ }).waitFor();
  // A double click must make one conversation only. The wait below would fail on two matches, and
  // the count further down expects two conversations including `风机`.
  await button(page, '新建会话').dblclick();
  await page.getByRole('button', { name: /^（未命名会话）/ }).waitFor();
  // The model holds its answer until the test resolves this, so everything in between surely
  // happens while the question is open.
  const gate = Promise.withResolvers<void>();
  web.model.next.push({ after: gate.promise });
  await ask(page, '慢慢来');
  await page.getByText('思考中…').waitFor();
  // Tries to get away from the waiting conversation and to send another question. In the end the
  // page shows the waiting one with its answer, and the new text is still in the field, unsent.
  await page.getByRole('button', { name: /^风机/ }).click();
  await page.getByLabel('问题').fill('下一个问题');
  await page.getByLabel('问题').press('Control+Enter');
  gate.resolve();
  await inBubble(page, '你说：慢慢来').waitFor();
  assert.deepEqual(await said(page), ['慢慢来', '你说：慢慢来']);
  assert.equal(await page.getByLabel('问题').inputValue(), '下一个问题');
  assert.equal((await web.get('/web/sessions')).body.data.sessions.length, 2);

  const later = Promise.withResolvers<void>();
  web.model.next.push({ after: later.promise });
  await ask(page, '再慢一点');
  await page.getByText('思考中…').waitFor();
  // `listen` collects what is read out to people who use a screen reader. The open question must
  // survive the new start of the page, and its answer must be read exactly once.
  const read = await listen(page); // opened anew, as after a look at another page of the client
  await page.getByText('思考中…').waitFor();
  later.resolve();
  await until('the answer to be read', async () => (await read()).length > 0);
  assert.deepEqual(await read(), ['你说：再慢一点']);
  // With the service gone no reply can come from it, so the message has to be the page's own.
  await web.kill();
  await ask(page, '还在吗');
  await page.getByText('这一条没成功：连不上服务，检查网络或稍后再试。').waitFor();
});

test('only the last question can be asked again, also one that nobody answers any more', async (t) => {
  const web = await startWebClient(t);
  const page = await openPage(t, `${web.url}/web-chat.html`);
  // A locator is looked up anew at each use, so this one also serves after the reload.
  const again = button(page, '重试这一条');
  web.model.next.push({ status: 503, body: { error: { message: '模型忙' } } });
  await ask(page, '一号泵呢？');
  await again.waitFor();
  await ask(page, '二号泵呢？');
  await inBubble(page, '你说：二号泵呢？').waitFor();
  // `count` doesn't wait. It is taken after the second answer has arrived, when the first question
  // is no longer the last.
  assert.equal(await again.count(), 0);

  // This promise never settles, so the third question can't get an answer before the service is
  // killed.
  web.model.next.push({ after: new Promise(() => {}) });
  await ask(page, '三号泵呢？');
  // Waits until the model has the third request, one for each question. Killing earlier could
  // catch the question before it got that far.
  await until('the question', () => web.model.requests.length === 3);
  await web.kill();
  await web.restart();
  await page.reload();
  await page.getByText('（没有拿到回复）').waitFor();
  await again.click();
  await inBubble(page, '你说：三号泵呢？').waitFor();
  // The first question keeps its failure, as it was never retried, while the third has its late
  // answer in place of the missing one.
  assert.deepEqual(await said(page), [
    ...['一号泵呢？', '模型忙', '二号泵呢？', '你说：二号泵呢？', '三号泵呢？', '你说：三号泵呢？'],
  ]);
});

test('an answer that couldn’t be kept says so', async (t) => {
  // `/dev/null` is no folder, so nothing can be created below it, whatever rights the test runs
  // with.
  const web = await startWebClient(t, { WEB_DATA_DIR: '/dev/null/chat' });
  const page = await openPage(t, `${web.url}/web-chat.html`);
  const read = await listen(page);
  await ask(page, '一号泵呢？');
  const unkept = '这条回答没能存到服务端，重新打开会话后就看不到了。';
  await inBubble(page, unkept).waitFor();
  await until('the answer to be read', async () => (await read()).length > 0);
  // Answer and warning are read as one message, so a listener learns of the loss together with the
  // answer.
  assert.deepEqual(await read(), [`你说：一号泵呢？\n${unkept}`]);
});

/** The web client before the real market, data and environment services, with a developer's environment. */
async function startStation(t: TestContext) {
  // The order follows what each part needs: the address of the data service goes into the settings
  // of market and environments, the developer's id into the environment, and all the addresses
  // into the client.
  const data = await startData(t);
  const { app } = await data.issue('web', { kind: 'dev' });
  const settings = { DATA_BASE: data.url, DATA_ADMIN_TOKEN: admin['x-data-admin'] };
  const { market, environments } = await startProduction(t, { simulated: true, settings });
  const dev = await developer(market, 'dev@example.com');
  await environments.create({ name: '联调', appId: 'pump', ownerId: dev.id });
  const web = await startWebClient(t, {
    WEB_AUTH_TOKEN: TOKEN,
    CENTER_BASE: market.url,
    DATA_BASE: data.url,
    DATA_APIKEY: app['x-data-api-key'],
    ENV_BASE: environments.url,
    ENV_TOKEN,
  });
  return { data, market, environments, web };
}

test('people work in a browser with their own rights', async (t) => {
  const { market, environments, web } = await startStation(t);
  await market.person('guest@example.com');
  const page = await openPage(t, entry(web));
  await button(page, '数据目录').click();
  const catalog = await framed(page, 'catalog.html');
  await catalog.getByText('系统数据资产').waitFor();
  assert.equal(await button(catalog, '← 返回我的数据').count(), 0);
  // A second page of the same context shares its cookies, so it is signed in to the client without
  // passing `entry`.
  const own = await page.context().newPage();
  await own.goto(`${web.url}/mydata.html?tab=apply`);
  await own.getByRole('checkbox', { name: '水位/液位' }).waitFor(); // what can be asked for is known here too
  await button(own, '刷新').click();
  await own.getByRole('tab', { name: '我的申请' }).click();
  // A missing service must not be mistaken for a refusal, so the text has to say that a 404 tells
  // nothing about rights.
  await own.getByText('数据申请服务暂时不可用（HTTP 404）；这不代表没有授权。').waitFor();
  await own.close();
  await button(page, '我的应用').click();
  await page.getByRole('heading', { name: '该页依赖本机能力，请在桌面客户端使用' }).waitFor();

  await button(page, '我的算力').click();
  assert.match(page.url(), /#env$/);
  const env = await framed(page, 'env.html');
  // Signs in at the market through the client's address, in a page of its own. The cookies are
  // shared, so the open client page takes on that person. The page is returned so that the person
  // can be signed out again.
  const signIn = async (email: string) => {
    const account = await page.context().newPage();
    await account.goto(`${web.url}/market/user/`);
    await account.getByLabel('邮箱或账号').fill(email);
    await account.getByLabel('密码', { exact: true }).fill(PASSWORD);
    await button(account, '登录').click();
    await button(account, '退出').waitFor();
    return account;
  };
  const guest = await signIn('guest@example.com');
  await button(env, '重试').first().click();
  await env.getByText('登录').first().waitFor();
  // The guest is known to the market but owns no environment, so none may be listed.
  assert.equal(await env.getByRole('article').count(), 0);
  // All pages share one set of cookies, so the guest has to leave before the developer signs in.
  await button(guest, '退出').click();
  await guest.getByLabel('邮箱或账号').waitFor();
  await signIn('dev@example.com');
  await page.reload();
  const card = (await framed(page, 'env.html')).getByRole('article', { name: '联调' });
  await card.getByRole('button', { name: '启动' }).click();
  await page.keyboard.press('Enter');
  await card.getByText('运行中').first().waitFor();
  // The environment service has to confirm the state that the card shows.
  assert.equal((await environments.ask('GET', '/env/vms')).body.data.vms[0].status, 'running');

  // Whatever the client printed during the test, no line may contain one of these.
  const secrets = [TOKEN, ENV_TOKEN, admin['x-data-admin']];
  assert.ok(!web.output.some((line) => secrets.some((secret) => line.includes(secret))));
});

test('a published app runs in the browser, but not as one of the client’s pages', async (t) => {
  const { market, web } = await startStation(t);
  // `main.js` replaces the text `starting` only if both it and the module that it imports have
  // loaded.
  const files = {
    'index.html': '<!doctype html><p>starting</p><script type="module" src="main.js"></script>',
    'main.js': "import { name } from './name.js'; document.body.textContent = name + ' from ' + self.origin;",
    'name.js': "export const name = 'pump';",
  };
  await publish(market, {}, files);
  const page = await openPage(t, entry(web));
  await page.goto(`${web.url}/market/run/pump-a/`);
  // An origin of `null` means that the app runs in an opaque origin, apart from the client's
  // pages, and so can't reach their storage or cookies.
  await page.getByText('pump from null').waitFor();
});

test('a service that is away is named where its data would be', async (t) => {
  const { data, market, web } = await startStation(t);
  // Both are gone before the browser opens, so the sign-in to the client must work without them.
  await Promise.all([data.kill(), market.kill()]);
  const page = await openPage(t, entry(web));
  await button(page, '数据目录').click();
  await (await framed(page, 'catalog.html')).getByRole('alert').getByText('/data 上游不可达：ECONNREFUSED').waitFor();
  await button(page, '我的算力').click();
  await (await framed(page, 'env.html')).getByText('/market 上游不可达：ECONNREFUSED').first().waitFor();
  await button(page, '新工作').click();
  const chat = await framed(page, 'web-chat.html');
  // Chat needs neither of the two services, so it has to answer as usual.
  await ask(chat, '还在吗？');
  await inBubble(chat, '你说：还在吗？').waitFor();
});
