/*
 * Drives the built console in a browser and compares what a person sees, focuses or hears with
 * what the service was asked. Tests of the console begin with openConsole, which gives each its
 * own service and page, and then steer that service through its shared fields pumps, signedIn and
 * instead. Where the moment of an answer matters, holdBack keeps the request open while the page
 * is acted upon. Steps wait for a text or a dialog before going on, since the page changes in its
 * own time. The test of reading aloud does without the console and loads the speaking code into a
 * blank page.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { buildSync } from 'esbuild';
import type { Page } from 'playwright-core';
import { codeRoot } from '#common';
import { until } from '../support.ts';
import { openPage } from './browser.ts';
import { type KitService, type Refusal, startKitService } from './kit-service.ts';

const rows = (page: Page) => page.locator('tbody tr');
const dialog = (page: Page, name: string) => page.getByRole('dialog', { name });
const SIGN_IN = '登录泵房值守台';

/**
 * The sign-in state is set before the page opens, so the page's first questions already meet it.
 * The address is what follows the page's name: a query such as ?poll, a hash such as #/pumps, or
 * both.
 */
async function openConsole(t: TestContext, address: string, signedIn = true) {
  const service = await startKitService(t);
  service.signedIn = signedIn;
  const page = await openPage(t, `${service.url}/console.html${address}`);
  return { service, page };
}

/** Holds back the answers of a path until the function is called, perhaps with a refusal. */
function holdBack(service: KitService, path: string): (refusal?: Refusal) => void {
  const { promise, resolve } = Promise.withResolvers<void>();
  // The service notes a question first, then waits for this promise, then looks into the map
  // again. A test can therefore see in service.asked that the question has arrived while its
  // answer is still held.
  service.instead.set(path, promise);
  return (refusal) => {
    // What stands in the map when the service looks again decides the answer: a refusal is sent as
    // it is, no entry means the usual answer. A refusal stays for later questions too, until the
    // test clears the map.
    if (refusal) service.instead.set(path, refusal);
    else service.instead.delete(path);
    resolve();
  };
}

/**
 * The service accepts any account whose request contains this password. Waiting until the dialog
 * is gone keeps the following steps from acting on a page that is still covered.
 */
async function signIn(page: Page): Promise<void> {
  const screen = dialog(page, SIGN_IN);
  await screen.getByLabel('账号').fill('li');
  await screen.getByLabel('密码').fill('geheim');
  await page.keyboard.press('Enter');
  await screen.waitFor({ state: 'detached' });
}

test('a shift is worked with the keyboard alone', async (t) => {
  const { service, page } = await openConsole(t, '', false);
  const { keyboard } = page;
  const press = async (...keys: string[]) => {
    for (const key of keys) await keyboard.press(key);
  };
  await dialog(page, SIGN_IN).waitFor();
  // Neither Escape may close the log-in. Two are pressed because a browser can let a page prevent
  // the first and still close the dialog on the second. Enter then sends the empty form, which
  // shows that the dialog is there and has the focus.
  await press('Escape', 'Escape', 'Enter');
  await page.getByText('请输入账号').waitFor();
  await keyboard.type('li');
  await press('Tab');
  await keyboard.type('falsch');
  await press('Enter');
  await page.getByText('账号或密码不对').waitFor();
  await press('Shift+Tab', 'Tab'); // the field is chosen whole
  await keyboard.type('geheim');
  await press('Enter');
  await page.getByText('李工').waitFor();

  // Focus is set by script just to have a known starting point; from here Tab must lead to the
  // link of the pumps and Enter must open it.
  await page.getByRole('link', { name: '概览' }).focus();
  await press('Tab', 'Enter');
  await rows(page).first().waitFor();
  assert.match(page.url(), /#\/pumps$/);
  await press('Tab');
  // Both words have to match the same row. Alarms are the pumps at index 0 to 2, while this
  // station first comes at index 5, so nothing is left.
  await keyboard.type('沥滘 高水位');
  await page.getByText('没有符合条件的条目').waitFor();
  await press('Control+a');
  // Typed over the selected text. Ids carry four digits, so 0002 fits one pump alone, the one at
  // index 1, whose name begins with (1 % 4) + 1 = 2.
  await keyboard.type('0002');
  await page.getByText('共 1 / 5000 条').waitFor();

  await page.getByRole('button', { name: '刷新' }).focus();
  await press('Tab', 'Space'); // ticks the page
  await page.getByText('已选 1 条').waitFor();
  await rows(page).first().focus();
  await press('Enter');
  await dialog(page, '2 号潜污泵').waitFor();
  // Closing the drawer must give the focus back to its row, otherwise the three Tabs through tick
  // box, note and button would end somewhere else.
  await press('Escape', 'Tab', 'Tab', 'Tab', 'Enter');
  await dialog(page, '停泵').waitFor();
  await press('Enter'); // the way back has the focus
  await dialog(page, '停泵').waitFor({ state: 'detached' });
  // The focus is back on the row's button: Enter asks again, Tab goes from the way back to the
  // action, Enter confirms. The single request found below proves that the first, cancelled round
  // sent nothing.
  await press('Enter', 'Tab', 'Enter');
  await page.getByText('已停泵').waitFor();
  assert.deepEqual(
    service.asked.filter((line) => line.includes('stop')),
    ['POST /api/stop ["S9901AB-DUV-0002"]'],
  );
});

test('rows that come while somebody types leave the typing, the ticks and the place alone', async (t) => {
  // With poll in the query the table loads again 50 ms after each answer, without anybody pressing
  // a button.
  const { service, page } = await openConsole(t, '?poll#/pumps');
  const row = rows(page).filter({ hasText: 'S9901AB-DUV-0041' });
  await row.getByRole('checkbox').check();
  await row.getByLabel('备注').click();
  await page.keyboard.type('泵体');
  const place = await row.boundingBox();
  for (const [at, text] of ['异响', '，已', '报修'].entries()) {
    const fresh = { id: `新 ${at}`, name: '新接入', station: '客村', state: 'alarm', level: 9 } as const;
    // Every round puts a new alarm in front and replaces all the other pumps by copies with
    // another station. Seeing that station in the row proves that an answer was drawn between two
    // pieces of typing.
    service.pumps = [fresh, ...service.pumps.map((pump) => ({ ...pump, station: `第 ${at} 次` }))];
    await row.getByText(`第 ${at} 次`).waitFor();
    // Typed without clicking again, so the text arrives in the note only if the redraw left the
    // focus and the caret where they were.
    await page.keyboard.type(text);
  }
  assert.equal(await row.getByLabel('备注').inputValue(), '泵体异响，已报修');
  assert.equal(await row.getByRole('checkbox').isChecked(), true);
  // Three rows now come before this one in the data, yet it must not have moved on the screen.
  assert.deepEqual(await row.boundingBox(), place);

  await page.getByText('已选 1 条').waitFor();
  await page.getByLabel('搜索').fill('0042');
  await page.getByText('共 1 / 5003 条').waitFor(); // what a search hides isn't changed along with what is seen
});

test('a table says that it waits, has failed or may not be seen, and keeps what it has', async (t) => {
  const { service, page } = await openConsole(t, '');
  // Held before the link is clicked, because the view asks for its rows as soon as it is entered.
  const answer = holdBack(service, '/api/pumps');
  await page.getByRole('link', { name: '潜污泵' }).click();
  await page.getByText('加载中…').waitFor();
  answer();
  await rows(page).first().waitFor();
  // Of the 5000 pumps, 100 are drawn at a time.
  assert.equal(await rows(page).count(), 100);

  const refuse = holdBack(service, '/api/pumps');
  const asked = service.asked.length;
  await page.getByRole('button', { name: '刷新' }).dblclick();
  await until('the second question', () => service.asked.length > asked);
  // After a failure such as 502 the old rows stay under the message. The 403 further down is the
  // other case: who may not see the data must not keep seeing the rows either, so their count
  // falls to 0.
  refuse({ status: 502, message: '上游没有应答' });
  await page.getByText('上游没有应答。上面是之前的内容。').waitFor();
  assert.equal(service.asked.length, asked + 1, 'a double click asks once');
  assert.equal(await rows(page).count(), 100);
  service.instead.clear();
  await page.getByRole('button', { name: '重试' }).click();
  await page.getByText('共 5000 条').waitFor();

  service.instead.set('/api/pumps', { status: 403, message: '没有数据权限，请联系管理员' });
  await page.getByRole('button', { name: '刷新' }).click();
  await page.getByText('没有数据权限，请联系管理员').waitFor();
  assert.equal(await rows(page).count(), 0);
  service.instead.clear();
  service.pumps = [];
  await page.getByRole('button', { name: '重试' }).click();
  await page.getByText('还没有接入潜污泵').waitFor();
});

test('whose log-in expires finds everything as it was, even a dialog half filled in', async (t) => {
  const { service, page } = await openConsole(t, '#/pumps');
  await page.getByRole('button', { name: '上报缺陷' }).click();
  const report = dialog(page, '上报缺陷');
  await report.getByLabel('缺陷描述').fill('3 号泵异响');
  const answer = holdBack(service, '/api/defects');
  await report.getByRole('button', { name: '上报' }).click();
  // The service checks the sign-in after the wait, so a question sent while signed in is now
  // answered with 401. That is a log-in running out under an open form.
  service.signedIn = false;
  await until('the report is under way', () => service.asked.some((line) => line.includes('defects')));
  answer();
  await page.getByText('登录已过期，请重新登录').waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await signIn(page);
  assert.equal(await report.getByLabel('缺陷描述').inputValue(), '3 号泵异响');
  // The same dialog, with its text, can be sent again after the log-in; nothing had to be opened
  // or typed anew.
  await report.getByRole('button', { name: '上报' }).click();
  await report.waitFor({ state: 'detached' });

  await page.getByLabel('搜索').fill('客村');
  const leave = () => page.getByRole('button', { name: '退出登录' }).click();
  // Answered inside the browser, once: the service never hears of this attempt and stays signed
  // in. The second attempt goes through to it.
  await page.route('**/api/logout', (route) => route.fulfill({ status: 503, body: '' }), { times: 1 });
  await leave();
  await page.getByText('退出失败').waitFor();
  await leave();
  await page.getByText('已退出').waitFor();
  // Leaving on purpose is the opposite of a log-in that expired: the search typed above must be
  // gone, as somebody else may sign in next.
  await signIn(page);
  await rows(page).first().waitFor();
  assert.equal(await page.getByLabel('搜索').inputValue(), '', 'the next one starts afresh');
});

test('a question from before the log-in signs nobody out', async (t) => {
  const { service, page } = await openConsole(t, '#/pumps');
  await rows(page).first().waitFor();
  service.signedIn = false;
  const answerLate = holdBack(service, '/api/stop');
  await page.getByRole('button', { name: '停泵' }).first().click();
  await dialog(page, '停泵').getByRole('button', { name: '停泵' }).click();
  await until('the late question', () => service.asked.some((line) => line.includes('stop')));
  // The path of the pumps is not held back, so this question gets its 401 at once and brings up
  // the log-in, while the one about stopping is still open.
  await page.getByRole('button', { name: '刷新' }).click();
  await dialog(page, SIGN_IN).waitFor();
  await signIn(page);
  // The 401 has to be given by hand, since the service counts as signed in again and would answer
  // 200. It belongs to the time before the log-in, so it may fail the stopping but must not ask
  // for another log-in.
  answerLate({ status: 401, message: '未登录' });
  await page.getByText('停泵失败：未登录').waitFor();
  assert.equal(await dialog(page, SIGN_IN).count(), 0);
});

test('what is read aloud is read whole and in its order, where it can be heard', async (t) => {
  const page = await openPage(t, 'about:blank');
  await page.setContent('<p>泵房</p><iframe title="水位"></iframe><dialog>停泵？</dialog>');
  // Bundled in memory, as write is false, and put on window so that scripts run by the test can
  // call both functions.
  const { outputFiles } = buildSync({
    stdin: {
      contents: `import { sayAloud } from './say-aloud.ts'; import { toast } from './toast.ts'; Object.assign(window, { sayAloud, toast })`,
      resolveDir: path.join(codeRoot, 'packages/page-kit/src'),
    },
    bundle: true,
    write: false,
  });
  await page.addScriptTag({ content: outputFiles[0]!.text });
  // Must come before the first sayAloud, because the observer sees just those changes that happen
  // after it has started.
  await page.evaluate(noteWhatIsSaid);
  const said = () => page.evaluate<string[]>('said');
  // Six characters 2000 times make 12000, enough to be given out in several pieces.
  const long = '水位正常。\n'.repeat(2000);
  await page.evaluate(`sayAloud('已停'); sayAloud('已停'); sayAloud(${JSON.stringify(long)})`);
  await until('all of it', async () => (await said()).join('').length >= long.length);
  const [first, second, ...pieces] = await said();
  assert.deepEqual([first?.trim(), second?.trim()], ['已停', '已停']);
  assert.notEqual(first, second, 'readers pass over what they have just read');
  // One no-break space may have been added to a piece to make it differ from the one before.
  // Without it the pieces must join to the exact text, line breaks included.
  assert.equal(pieces.map((piece) => piece.replace('\u00a0', '')).join(''), long);

  await until('silence', () => page.evaluate(`!document.querySelector('[role=log]').textContent`));
  // An open modal dialog makes the rest of the page inert, and a text there would not be read.
  // What was said just before the opening must therefore turn up inside the dialog.
  await page.evaluate(`sayAloud('二号泵已停'); document.querySelector('dialog').showModal()`);
  await page.locator('dialog > [role=log]').getByText('二号泵已停').waitFor();
  assert.equal(await page.locator('body > [role=log]').innerText(), '', 'it would be read again after the dialog');

  await page.evaluate(`toast('已提交'); document.querySelector('dialog').close(); sayAloud('完')`);
  await until('the end', async () => (await said()).some((text) => text.trim() === '完'));
  assert.doesNotMatch((await said()).join(), /已提交/, 'the toast itself is heard');

  await page.evaluate(`document.querySelector('dialog').showModal()`);
  // The first frame is the page itself, the second the iframe. It lies under the modal dialog, and
  // the observer watches the outer document alone, so the text is noted only if it is handed up to
  // there.
  const inside = page.frames()[1]!;
  await inside.addScriptTag({ content: outputFiles[0]!.text });
  await inside.evaluate(`sayAloud('水位高')`);
  await until('what a page under the dialog says', async () => (await said()).some((text) => text.trim() === '水位高'));
});

/** Runs in the page. */
function noteWhatIsSaid(): void {
  // The function is sent to the page as source text, so it can use nothing from outside itself.
  // The array is shared through globalThis and goes on growing after the call has returned.
  const said: string[] = [];
  Object.assign(globalThis, { said });
  // The whole document is watched, since the element with the log role may be created later or
  // stand in a dialog.
  new MutationObserver((changes) => {
    for (const { target, addedNodes } of changes) {
      if ((target as Element).role === 'log') for (const { textContent } of addedNodes) said.push(textContent ?? '');
    }
  }).observe(document, { childList: true, subtree: true });
}

test('a form sends once, and says what is wrong where it is wrong', async (t) => {
  const { service, page } = await openConsole(t, '#/releases');
  const upload = page.getByRole('button', { name: '上传', exact: true });
  const days = page.getByLabel('有效期（天）');
  // Typed key by key, because fill refuses text that is no number in a number field. An unfinished
  // 1e must be reported as such and not pass for an empty field.
  await days.pressSequentially('1e');
  await upload.click();
  await page.getByText('请填写数字').waitFor();
  await days.fill('');
  await page.getByText('先选制品文件').waitFor();
  await page.getByText('版本号必须是 X.Y.Z-dev.N').waitFor();
  const file = { name: '泵房卡片.vapp', mimeType: '', buffer: Buffer.alloc(300_000) };
  await page.locator('input[type=file]').setInputFiles({ ...file, name: '泵房.exe' });
  await page.getByText('只接受 .vapp、.zip 文件').waitFor();
  await page.locator('input[type=file]').setInputFiles(file);
  const version = page.getByLabel('版本号');
  await version.fill('0.5.0-dev.1');
  await page.getByText('版本号必须是').waitFor({ state: 'detached' });
  await page.getByLabel('平台').selectOption('harmony');

  const answer = holdBack(service, '/api/builds/0.5.0-dev.1');
  // Two clicks and an Enter while the first upload is under way must add up to one request, which
  // is counted below.
  await upload.dblclick();
  await version.press('Enter');
  await page.getByText('已传完，等待服务确认…').waitFor();
  await page.getByRole('button', { name: '取消上传' }).click();
  await page.getByText('上传失败：已取消').waitFor();
  answer();
  assert.equal(service.asked.filter((line) => line.includes('builds')).length, 1);

  // The reason lets the form show this refusal at the version field and move the focus there. The
  // other fields keep their values, so clearing the refusal and pressing the button again is
  // enough.
  service.instead.set('/api/builds/0.5.0-dev.1', { status: 409, reason: 'version_taken', message: '这个版本已经有了' });
  await upload.click();
  await page.locator('.wrong').getByText('这个版本已经有了').waitFor();
  await page.locator('[name=version]:focus').waitFor();
  assert.equal(await page.getByLabel('平台').inputValue(), 'harmony');
  service.instead.clear();
  await upload.click();
  await page.getByText('已上传 0.5.0-dev.1').waitFor();
  assert.equal(service.asked.at(-1), 'PUT /api/builds/0.5.0-dev.1 300000 bytes');

  await page.getByRole('tab', { name: '上传开发版' }).press('ArrowRight');
  await page.getByLabel('评审人').fill('李工');
  await page.getByLabel('评审人').press('Enter'); // chooses neither of the two ways
  await page.getByRole('button', { name: '驳回' }).click();
  await page.getByText('驳回必须写原因').waitFor();
  await page.getByLabel('评审意见').fill('缺少回退说明');
  await page.getByRole('button', { name: '驳回' }).click();
  await page.getByText('已驳回').waitFor();
  // One request in all: neither the Enter in the reviewer's field nor the rejection without a
  // reason has reached the service.
  assert.deepEqual(
    service.asked.filter((line) => line.includes('review')),
    ['POST /api/review {"reviewer":"李工","comment":"缺少回退说明","decision":"reject"}'],
  );
});

test('a browser that is too old says which version the page needs', async (t) => {
  const { page } = await openConsole(t, '');
  // An init script runs before the page's own scripts, but from the next navigation on, hence the
  // reload. Without popover the browser looks like an old one, and preventDefault keeps the errors
  // that follow from being reported.
  await page.addInitScript(`
    delete HTMLElement.prototype.popover;
    addEventListener('error', (event) => event.preventDefault());`);
  await page.reload();
  await page.getByText('这个浏览器太旧，打不开本页。请更新到 Edge / Chrome 114、Firefox 128 或更新的版本。').waitFor();
});

test('names of facts stand beside their values, in one column', async (t) => {
  const { page } = await openConsole(t, '');
  await page.getByRole('button', { name: '查看配置' }).click();
  // Searched among the definitions alone, as the driver's text also stands in the dialog's
  // subtitle.
  const place = async (text: string) => (await page.getByRole('definition').getByText(text).boundingBox())!;
  const [driver, address] = [await place('duv-pump@1.2.0'), await place('http://10.20.30.40')];
  const name = (await page.getByRole('term').getByText('驱动').boundingBox())!;
  // The same y puts name and value on one line; the same x puts both values in one column.
  assert.deepEqual([name.y, driver.x], [driver.y, address.x]);
  assert.ok(name.x + name.width < driver.x);
});

test('the bar says where one is and leads elsewhere, and of a long list the list alone scrolls', async (t) => {
  const { page } = await openConsole(t, '?column#/pumps');
  await rows(page).first().waitFor();
  const bar = page.getByRole('banner');
  await bar.getByRole('img', { name: 'Dorvane' }).waitFor();
  assert.match(
    await bar.innerText(),
    /^泵房值守台\s+三号线 · 运行与检修\s+环境 dev-gz\s+市场控制台 ↗\s+数据资产审批 ↗\s+版本发布台 ↗\s+李工.*\s+退出登录$/,
  );
  // Gathers what overflows in height and may scroll. One pixel is allowed for rounding.
  const scrolling = await page.evaluate(() =>
    [...document.querySelectorAll('body, main *')]
      .filter((one) => one.scrollHeight > one.clientHeight + 1 && getComputedStyle(one).overflowY === 'auto')
      .map(({ className }) => className),
  );
  assert.deepEqual(scrolling, ['frame']);
});

test('on a narrow screen the page never scrolls sideways, and every action is in reach', async (t) => {
  const { page } = await openConsole(t, '?column#/pumps');
  await page.setViewportSize({ width: 900, height: 700 });
  await rows(page).first().waitFor();
  // The page starts on the pumps, so each click changes the view, and the last one returns to the
  // table needed below.
  for (const view of ['概览', '版本', '潜污泵']) {
    await page.getByRole('navigation').getByRole('link', { name: view }).click();
    await page.locator('section:focus').waitFor();
    // The section just opened has the focus, so it is the active element. 0 means that nothing in
    // it sticks out, 900 that the document is as wide as the window.
    const over = 'document.activeElement.scrollWidth - document.activeElement.clientWidth';
    assert.deepEqual(await page.evaluate(`[${over}, document.documentElement.scrollWidth]`), [0, 900], view);
  }
  const box = await page.getByRole('button', { name: '停泵' }).first().boundingBox();
  assert.ok(box && box.x + box.width <= 900);

  // The buttons cover other columns, and say so until these have been scrolled into sight.
  const shade = "getComputedStyle(document.querySelector('td.actions'), '::before').opacity";
  await page.waitForFunction(`${shade} === '1'`);
  // Goes further than possible on purpose; the browser stops at the right end.
  await page.locator('.frame').evaluate((frame) => frame.scrollTo(frame.scrollWidth, 0));
  // Where scroll timelines are not supported the shade cannot follow the scrolling, and the
  // condition holds at once.
  await page.waitForFunction(`${shade} === '0' || !CSS.supports('animation-timeline', 'scroll()')`);
});
