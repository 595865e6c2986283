/*
 * Exercises the frame of the client: its list of sessions, navigation, keyboard, menus, theme and
 * side column, with the pages that it shows inside. Sessions from earlier days are written
 * straight into the gateway's database before the page opens, while new ones come from chatting
 * with a scripted model. The page is spoken to through clicks, keys and the same messages that
 * inner pages send, and `framed` tells which page the content frame has reached. Reads such as
 * `rows` and `title` don't wait, so the tests put something that waits before them.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Page } from 'playwright-core';
import { closeChatStore, openChatStore } from '../../services/mock/src/store/index.ts';
import { modelScript } from '../doubles/model.ts';
import { freePort, until } from '../support.ts';
import { openPage } from './browser.ts';
import { startPlainClient, type TestClient } from './client.ts';

/**
 * The title is matched as a substring, so a session can be found by the beginning of a longer
 * message.
 */
const row = (page: Page, title: string) => page.locator('.session', { hasText: title });
/**
 * Titles in the order in which they are shown, folders included.
 */
const rows = (page: Page) => page.locator('.session .title').allInnerTexts();
const title = (page: Page) => page.locator('#viewTitle').innerText();
/** Waits until the content frame shows a page. */
const framed = (page: Page, address: string) =>
  until(address, () => page.frames()[1]?.url().endsWith(`/${address}`) || undefined);
/** Says something to the frame page, as the pages inside it do. */
const tell = (page: Page, message: object) => page.evaluate(`postMessage(${JSON.stringify(message)}, '*')`);
const dialog = (page: Page) => page.getByRole('dialog');

/** Leaves a session behind, as a turn of another day did. */
let lastTalk = Date.now();

async function talk(client: TestClient, title: string): Promise<void> {
  const at = ++lastTalk; // two in one millisecond would keep the order in which they were made
  // Goes past the gateway into its database file. The store is closed again after each talk, so
  // the next call opens the file of whichever client it is given.
  const store = await openChatStore({ file: path.join(client.gateway.userData, 'chat/davudov-chat.db') });
  const id = `session-${randomUUID()}`;
  // The session comes before its messages, which refer to it, and all three share one time. Later
  // calls get later times and stand higher in the list.
  await store.upsertSession({ id, title, at });
  await store.appendMessage({ sessionId: id, role: 'user', text: title, at });
  await store.appendMessage({ sessionId: id, role: 'assistant', text: '好', at });
  await closeChatStore();
}

async function openFrame(t: TestContext, client: TestClient, address = 'shell.html'): Promise<Page> {
  const page = await openPage(t, client.page(address));
  // A digit means that the list has been read, since a failed read shows '—'. From here on the
  // rows can be read without waiting.
  await page.locator('#sessCount').getByText(/\d/).waitFor();
  return page;
}

test('a chat in the frame shows up in the list, runs on elsewhere and says that it has news', async (t) => {
  const client = await startPlainClient(t);
  await talk(client, '昨天的报警');
  const page = await openFrame(t, client);
  await framed(page, 'chat.html?embed=1');
  const chat = page.frameLocator('#frame');
  await chat.locator('#input:focus').waitFor(); // whoever begins to write writes there
  // The script travels in the message itself. The answer stops after '高' until the test releases
  // `away`, so the job is sure to be running while another session is opened.
  await chat.locator('#input').fill(`今天的水位 ${modelScript(['高', { held: 'away' }, '了'])}`);
  await chat.locator('#input').press('Enter');
  await row(page, '今天的水位').locator('.live').waitFor();
  assert.match(await title(page), /^今天的水位/);
  assert.match(await page.locator('#sessCount').innerText(), /^2 · 1 运行中$/);

  // Opening another session must not end the job of the first. Its answer is completed while
  // nobody looks at it.
  await row(page, '昨天的报警').click();
  assert.equal(await title(page), '昨天的报警');
  await chat.locator('.msg.user').getByText('昨天的报警').waitFor();
  client.model.release('away');
  await row(page, '今天的水位').getByText('已完成').waitFor();
  // The session that was open is shown again after a reload, not the one with news.
  await page.reload();
  await chat.locator('.msg.user').getByText('昨天的报警').waitFor();

  await row(page, '今天的水位').click();
  await chat.locator('.msg.bot').getByText('高了').waitFor();
  assert.equal(await row(page, '今天的水位').locator('.news').count(), 0);
  // This answer never ends by itself, which is why the job is looked up and cancelled through the
  // gateway at the end.
  await chat.locator('#input').fill(`明天的呢 ${modelScript([{ hang: true }])}`);
  await chat.locator('#input').press('Enter');
  await row(page, '今天的水位').locator('.live').waitFor({ state: 'attached' }); // the pointer rests there
  await page.locator('#newChat').click();
  await framed(page, 'chat.html?embed=1&new=1');
  assert.equal(await title(page), '新工作');

  const sessionId = await row(page, '今天的水位').getAttribute('data-session');
  const { job } = (await client.gateway.get(`/chat/jobs/latest?sessionId=${sessionId}`)).body.data;
  await client.gateway.send('POST', `/chat/jobs/${job.id}/cancel`);
  // The list learns of the cancelled job although another chat is on show.
  await row(page, '今天的水位').getByText('未完成').waitFor();
});

test('new work is new also where the chat before it gets its name only while the page loads', async (t) => {
  const client = await startPlainClient(t);
  const page = await openFrame(t, client);
  const chat = page.frameLocator('#frame');
  // A gate for the new chat's page: the request is held until `goOn`, so the old chat is sure to
  // get its name in between.
  const { promise: named, resolve: goOn } = Promise.withResolvers<void>();
  await page.route('**/chat.html?embed=1&new=1', async (route) => {
    await named;
    await route.continue();
  });
  await chat.locator('.empty-state').waitFor();
  await chat.locator('#input').fill('水位');
  await chat.locator('#input').press('Enter');
  await page.locator('#newChat').click();
  // The name has arrived while the click on new work is still pending. It must not draw the frame
  // back to the old chat, which the title and the address then prove.
  await row(page, '水位').waitFor();
  goOn();
  await framed(page, 'chat.html?embed=1&new=1');
  assert.equal(await title(page), '新工作');
  await row(page, '水位').click();
  await chat.locator('.msg.user').getByText('水位').waitFor();
});

test('sessions are renamed, filed, searched and deleted where they stand', async (t) => {
  const client = await startPlainClient(t);
  for (const message of ['水泵', '风机', 'Camera']) await talk(client, message);
  const page = await openFrame(t, client);
  // Newest first, the reverse of the order in which they were made.
  assert.deepEqual(await rows(page), ['Camera', '风机', '水泵']);

  await row(page, '水泵').focus();
  await page.keyboard.press('F2');
  // A title of blanks is refused and the dialog stays open, so the same field can be filled again.
  await dialog(page).locator('input').fill('  ');
  await page.keyboard.press('Enter');
  // The tags have to appear as plain text. Taken as markup they would vanish from the row, and the
  // search for the full title would fail.
  await dialog(page).locator('input').fill('三号线 <b>水泵</b>');
  await page.keyboard.press('Enter');
  await row(page, '三号线 <b>水泵</b>').waitFor();
  assert.equal(await page.evaluate('document.activeElement.className'), 'session', 'the focus went back');

  await page.locator('#newFolder').click();
  const name = dialog(page).locator('input');
  // One character over the limit of 20.
  await name.fill('字'.repeat(21));
  await page.keyboard.press('Enter');
  await dialog(page).getByText('文件夹名称最多 20 个字').waitFor();
  // Outer blanks are cut off and inner ones shrink to one, so this becomes '巡检 一组'. The same name
  // typed cleanly is then refused as taken.
  await name.fill('  巡检   一组 ');
  await page.keyboard.press('Enter');
  const folder = page.locator('.folder', { hasText: '巡检 一组' });
  await folder.getByText('这个文件夹还没有会话').waitFor();
  await page.locator('#newFolder').click();
  await name.fill('巡检 一组');
  await page.keyboard.press('Enter');
  await dialog(page).getByText('已经有叫「巡检 一组」的文件夹了').waitFor();
  await page.keyboard.press('Escape');

  // Three ways to file a session: by the menu, by dragging it onto the folder, and out again by
  // dropping it on a row that lies in no folder.
  await row(page, '风机').click({ button: 'right' });
  await page.getByRole('menu').getByText('巡检 一组').click();
  await folder.locator('.session', { hasText: '风机' }).waitFor();
  await row(page, 'Camera').dragTo(folder);
  await folder.locator('.session', { hasText: 'Camera' }).waitFor();
  await row(page, '风机').dragTo(row(page, '三号线'));
  // The child selector picks the list directly under the session list, which leaves out the lists
  // inside folders.
  await page.locator('#sessionList > [role=list] .session', { hasText: '风机' }).waitFor();

  // The wait is set up before typing, as the request could otherwise be over before anyone
  // listens.
  const search = page.waitForRequest('**/sessions?limit=200&q=camera'); // also finds what the short list leaves out
  await page.locator('#sessSearch').fill('camera');
  await search;
  // Results are shown without folders. Their disappearance marks the moment from which the rows
  // are those of the search, and 'camera' has to find 'Camera'.
  await page.locator('.folder').waitFor({ state: 'detached' });
  assert.deepEqual(await rows(page), ['Camera']);
  await page.locator('#sessSearch').fill('zz');
  await page.getByText('没有匹配的会话').waitFor();
  await page.locator('#sessSearchClear').click();

  await folder.locator('.folder-head').click({ button: 'right' });
  await page.getByRole('menu').getByText('解散文件夹').click();
  await dialog(page).getByRole('button', { name: '解散' }).click();
  // Dissolving removes the folder but not its content: the count at the end is 2, three sessions
  // less the one deleted by hand.
  await folder.waitFor({ state: 'detached' });

  const id = await row(page, '风机').getAttribute('data-session');
  await row(page, '风机').click();
  await client.gateway.send('POST', `/sessions/${id}/rename`, { title: '风机 2' }); // as another window does
  // The frame knows nothing of the new name yet. The message makes it read the list again, and the
  // title of the open session has to follow.
  await tell(page, { type: 'davudov:sessions-cleared' });
  await page.locator('#viewTitle').getByText('风机 2').waitFor();
  await row(page, '风机').press('Delete');
  await dialog(page).getByRole('button', { name: '删除' }).click();
  await row(page, '风机').waitFor({ state: 'detached' });
  // The deleted session was the open one, so the frame moves on to a new chat.
  await framed(page, 'chat.html?embed=1&new=1');
  assert.equal((await client.gateway.get('/sessions')).body.data.sessions.length, 2);
});

test('a gateway that is away leaves a frame that can be used and says what is wrong', async (t) => {
  // The port is settled beforehand, so the gateway can come back where the page looks for it.
  const client = await startPlainClient(t, { MOCK_PORT: String(await freePort()) });
  await talk(client, '水泵');
  const page = await openFrame(t, client);
  await row(page, '水泵').focus();
  // The row has the focus before the gateway goes, so the Delete key still meets a list that was
  // read.
  await client.gateway.kill();
  await page.keyboard.press('Delete');
  await dialog(page).getByRole('button', { name: '删除' }).click();
  await dialog(page).getByText('网关不可达，稍后再试').waitFor();
  await page.keyboard.press('Escape');
  await tell(page, { type: 'davudov:sessions-cleared' }); // asks at once
  await page.getByText('会话列表不可用').waitFor();
  // No number rather than 0, since the list could not be read. The rows themselves stay, as the
  // click on '水泵' below needs one.
  assert.equal(await page.locator('#sessCount').innerText(), '—');
  await page.locator('#statText').getByText('本地服务未响应').waitFor();
  // Help has to open without the gateway.
  await page.locator('#menuHelp').click();
  await page.getByRole('menuitem', { name: '使用说明' }).click();
  await page.frameLocator('#frame').getByRole('heading', { name: '使用说明' }).waitFor();

  await row(page, '水泵').click();
  await page.frameLocator('#frame').getByText('历史回放失败').waitFor();
  // The list is read again after the restart, and the row must keep the focus through that. The
  // class is matched at its start because further classes may follow.
  await row(page, '水泵').focus();
  await client.gateway.restart();
  await tell(page, { type: 'davudov:sessions-cleared' });
  await page.locator('#statText').getByText('就绪').waitFor();
  assert.equal(await page.locator('#sessCount').innerText(), '1');
  assert.match(await page.evaluate('document.activeElement.className'), /^session\b/, 'the focus is where it was');
  assert.equal(await page.locator('#toolbarModel').innerText(), '模型 deepseek-flash');
  await row(page, '水泵').click();
  await page.frameLocator('#frame').locator('.msg.user').getByText('水泵').waitFor();
});

test('everything is reached from the keyboard, however long the list is', async (t) => {
  const client = await startPlainClient(t);
  for (const message of ['水泵', '风机', 'Camera']) await talk(client, message);
  const page = await openFrame(t, client);
  // Names the focused element by its id, or by its session if it is a row without one.
  const focused = () => page.evaluate<string>(`document.activeElement.id || document.activeElement.dataset.session`);
  const ids = await page.locator('.session').evaluateAll((all) => all.map((row) => row.getAttribute('data-session')));
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await page.locator('#newChat').focus();
  // The rows run Camera, 风机, 水泵, so `ids[1]` is 风机 and `ids[2]` is 水泵.
  await press('Tab', 'ArrowDown');
  assert.equal(await focused(), ids[1]);
  // Delete opens the confirmation, Tab moves to its button and Enter presses it.
  await press('Delete', 'Tab', 'Enter');
  await row(page, '风机').waitFor({ state: 'detached' });
  assert.equal(await focused(), ids[2], 'the next row takes the place');
  // A single Tab leads from a row out of the list, so a long list doesn't have to be walked
  // through.
  await press('Tab');
  assert.equal(await focused(), 'splitter');

  await press('Control+n');
  const chat = page.frameLocator('#frame');
  await chat.locator('#input:focus').waitFor();
  await page.locator('#account').click();
  await page.getByRole('menuitem', { name: '语言字号调整' }).click();
  // The key is pressed inside the content frame, yet the palette opens in the outer page. Escape
  // has to hand the focus back across that border to the button.
  await chat.getByRole('button', { name: 'English' }).press('Control+k');
  await dialog(page).locator('input').press('Escape');
  await chat.locator('button:focus').waitFor();
});

test('a key that is pressed while a page loads is not lost', async (t) => {
  const client = await startPlainClient(t);
  const page = await openFrame(t, client, 'shell.html?view=display');
  const shown = page.frameLocator('#frame');
  await page.route('**/js/settings.js', () => {}); // never answered: the page goes on loading
  await shown.getByRole('button', { name: 'English' }).press('Control+6');
  // The address has changed but the page can't finish loading. The next key falls into that gap
  // and must still bring up its view.
  await framed(page, 'settings.html?embed=1');
  await page.keyboard.press('Control+7');
  await shown.getByText('服务商', { exact: true }).waitFor();
});

test('every view has its address, its place in the navigation and a word when it is not there yet', async (t) => {
  const client = await startPlainClient(t);
  const current = (page: Page) => page.locator('#navigation [aria-current=page]').allInnerTexts();
  // An unknown view falls back to a new chat, `section` works like `view`, and the audit page is
  // reachable without lighting up an entry in the navigation.
  const starts: [address: string, page: string, highlighted: string[]][] = [
    ['shell.html?view=audit', 'audit.html', []],
    ['shell.html?section=catalog', 'catalog.html', ['我的数据']],
    ['shell.html?view=nowhere', 'chat.html', ['新工作']],
  ];
  for (const [address, shown, highlighted] of starts) {
    const page = await openFrame(t, client, address);
    await framed(page, `${shown}?embed=1`);
    assert.deepEqual(await current(page), highlighted, address);
  }
  const page = await openFrame(t, client);
  // The page answers 404, and the frame has to put its own words and a way back in its place.
  await page.route('**/cap.html*', (route) => route.fulfill({ status: 404, contentType: 'text/plain', body: '404' }));
  await tell(page, { type: 'davudov:goto', view: 'cap' });
  await page.getByText('页面现在打不开，稍后再试。').waitFor();
  assert.equal(await page.locator('#toolbar').isVisible(), false);
  await page.getByText('返回新工作').click();
  await page.frameLocator('#frame').locator('#input').waitFor();

  await page.keyboard.press('Control+4');
  await page.getByText('还没有设置应用市场的地址').waitFor();
  // A view that failed doesn't count as loaded: the same key again must send a new request.
  const again = page.waitForRequest('**/market/?embed=1');
  await page.keyboard.press('Control+4');
  await again;
  await page.getByRole('button', { name: '去设置' }).click();
  await framed(page, 'settings.html?embed=1');

  // The address ends in two slashes, and the request must go to `/shop/` with one. It is enough
  // that the request is sent, so nothing has to answer there.
  await page.evaluate(`localStorage.setItem('davudov.market', 'http://127.0.0.1:1/shop//')`);
  const storefront = page.waitForRequest('http://127.0.0.1:1/shop/?embed=1');
  await page.keyboard.press('Control+4');
  await storefront;
  await page.locator('#marketAdmin').click();
  await page.getByText('还没有设置应用市场的地址').waitFor();
  assert.equal(await title(page), '应用市场');

  await page.keyboard.press('Control+k');
  // The interface is Chinese here, and the palette still finds the settings by their English
  // letters.
  await page.keyboard.type('sett');
  await page.keyboard.press('Enter');
  await framed(page, 'settings.html?embed=1');
});

test('menus and the palette give the focus back to what the user was writing', async (t) => {
  const client = await startPlainClient(t);
  const page = await openFrame(t, client);
  const input = page.frameLocator('#frame').locator('#input');
  await input.fill('水泵');
  await input.press('Control+k');
  await dialog(page).locator('input').press('Escape');
  // Typed without a click, so it lands after '水泵' only if field and caret are as they were before
  // the palette.
  await page.keyboard.type('？');
  assert.equal(await input.inputValue(), '水泵？');
  // Opening the menu takes the focus out of the frame, and the command must act on the field there
  // nevertheless.
  const edit = async (command: string) => {
    await page.locator('#menuEdit').click();
    await page.getByRole('menuitem', { name: command }).click();
  };
  await edit('全选');
  await edit('剪切');
  assert.equal(await input.inputValue(), '');
  await edit('撤销');
  assert.equal(await input.inputValue(), '水泵？');
});

test('Ctrl+P prints the page in the frame, wherever the focus is', async (t) => {
  const client = await startPlainClient(t);
  const page = await openFrame(t, client);
  await framed(page, 'chat.html?embed=1');
  const input = page.frameLocator('#frame').locator('#input');
  // Replaces printing inside the frame by a counter, which avoids a real dialog and proves that
  // the inner window is the one printed, not the outer page.
  await input.evaluate('window.printed = 0; window.print = () => printed++');
  await input.press('Control+p');
  await page.locator('#newChat').press('Control+p');
  assert.equal(await input.evaluate('printed'), 2);
});

test('a view that is loaded stays as it is until the configuration changed', async (t) => {
  const client = await startPlainClient(t);
  const page = await openFrame(t, client);
  // Counts how often the view's page is fetched; the second click on the same view must leave it
  // at 1.
  let loads = 0;
  await page.route('**/mydata.html*', (route) => {
    loads++;
    return route.fulfill({ contentType: 'text/html', body: '<p>data' });
  });
  const open = async () => {
    await page.locator('[data-view=mydata]').click();
    await page.frameLocator('#frame').getByText('data').waitFor();
  };
  await open();
  await open();
  assert.equal(loads, 1);
  // The message alone marks what is loaded as out of date, so the next click on the view has to
  // fetch it again.
  await tell(page, { type: 'davudov:config-changed' });
  const again = page.waitForRequest('**/mydata.html*');
  await page.locator('[data-view=mydata]').click();
  await again;
});

test('language, text size and theme hold in every document at once and come back the same', async (t) => {
  const client = await startPlainClient(t);
  const page = await openFrame(t, client);
  // All text of the title bar and the side column as one string. It reads at once, so each switch
  // of language is awaited by a known label first.
  const chrome = () =>
    page.evaluate<string>(`[...document.querySelectorAll('.title-bar, .side')].map((e) => e.innerText).join()`);
  const chinese = await chrome();
  await page.locator('#account').click();
  await page.getByRole('menuitem', { name: '语言字号调整' }).click();
  const inside = page.frameLocator('#frame');
  const choose = (name: string) => inside.getByRole('button', { name }).click();
  await choose('English');
  await page.getByText('My apps').waitFor();
  const english = await chrome();
  // The range covers the common Chinese characters, so a single label left untranslated fails
  // here.
  assert.doesNotMatch(english, /[\u4e00-\u9fff]/, 'everything that the frame says has its English');
  assert.equal(await inside.getByRole('heading').first().innerText(), 'Language & text size');
  await choose('简体中文');
  await page.getByText('我的应用').waitFor();
  // Going back must restore the text exactly; a label that was translated in one direction only
  // would differ.
  assert.equal(await chrome(), chinese);
  await choose('English');
  await page.getByText('My apps').waitFor();
  assert.equal(await chrome(), english);

  await choose('Large 115%');
  await page.locator('html[data-font=lg]').waitFor({ state: 'attached' });
  // 14px × 1.15 = 16.1px, so the size really reaches the outer page and not just its attribute.
  assert.equal(await page.evaluate('getComputedStyle(document.body).fontSize'), '16.1px');
  // Set inside the frame and awaited outside. 'huge' is no known size and leaves `lg` as it was.
  await page.frames()[1]?.evaluate(`davudovPrefs.setFont('huge'); davudovTheme.apply('classic')`);
  await page.locator('html[data-theme=classic][data-font=lg]').waitFor({ state: 'attached' });
  // Now the other way round: set outside, awaited inside. `apply` returns the theme that took
  // effect, and 'dark' ends up as 'brand'.
  assert.equal(await page.evaluate(`davudovTheme.apply('dark')`), 'brand');
  await inside.locator('html[data-theme=brand]').waitFor({ state: 'attached' });
});

test('the side column keeps the width that the user gave it', async (t) => {
  const client = await startPlainClient(t);
  const page = await openFrame(t, client);
  const width = () => page.locator('.side').evaluate((side) => side.getBoundingClientRect().width);
  // The grip lies at the right edge of the column, so the column's width is also the x where the
  // drag begins. `end` decides whether the drag is finished or given up.
  const drag = async (to: number, end: () => Promise<void>) => {
    await page.mouse.move(await width(), 400);
    await page.mouse.down();
    await page.mouse.move(to, 400, { steps: 3 });
    await end();
  };
  await drag(400, () => page.mouse.up());
  assert.equal(Math.round(await width()), 400);
  // Escape ends the drag and puts back 400. The button is still held down then and is released
  // afterwards, which must not set 300 after all.
  await drag(300, () => page.keyboard.press('Escape'));
  await page.mouse.up();
  assert.equal(Math.round(await width()), 400);
  await page.setViewportSize({ width: 700, height: 800 });
  // In a window of 700 the column shrinks to 180 to leave room for the content.
  await until('the column has given way', async () => (await width()) === 180);
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.reload();
  // The forced 180 was never taken for the user's choice: with the wide window back, a reload
  // restores 400.
  assert.equal(Math.round(await width()), 400);
  // A double click drops the chosen width and returns to the default of 232.
  await page.locator('#splitter').dblclick();
  assert.equal(await width(), 232);
});
