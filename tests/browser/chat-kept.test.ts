/*
 * Checks what outlives a reload, a copied tab or a lost connection: the running turn, the queue
 * behind it, unfinished text, and questions that were never delivered. Tests bring the page into
 * such a state with held answers, blocked requests or changed storage, then load it again and
 * compare what is drawn. Where sending twice would do harm, they also count the requests that
 * reached the model.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { codeRoot } from '#common';
import { tempDir, until } from '../support.ts';
import { openPage } from './browser.ts';
import { answers, interrupt, questions, say, status, UNDER_WAY } from './chat-page.ts';
import { startPlainClient } from './client.ts';

test('a reload takes up a turn that has no session yet and what waits behind it, and nothing is asked twice', async (t) => {
  const folder = tempDir(t);
  const ready = path.join(folder, 'ready');
  const slowAgent = path.join(folder, 'agent.mjs');
  // A gate before the real agent: it looks every 20 ms for the file ready and only then loads the
  // agent. Until the test writes that file, the turn has a job but no session. The path goes in
  // through JSON.stringify to become a valid string literal, and import gets a file URL because an
  // absolute Windows path would not do.
  fs.writeFileSync(
    slowAgent,
    `import fs from 'node:fs';
     import { setTimeout as wait } from 'node:timers/promises';
     while (!fs.existsSync(${JSON.stringify(ready)})) await wait(20);
     await import(${JSON.stringify(pathToFileURL(path.join(codeRoot, 'apps/agent/main.mjs')).href)});`,
  );
  const client = await startPlainClient(t, { DAVUDOV_DSH_BIN: slowAgent });
  const page = await openPage(t, client.page('shell.html'));
  const chat = page.frameLocator('#frame');
  await page.locator('#newChat').click();
  await chat.locator('.empty-state').waitFor();
  await say(chat, '请启动三号泵', [{ held: 'first' }, '好']);
  await status(chat).getByText(UNDER_WAY).waitFor();
  await until('the turn has a job', () => page.evaluate(`sessionStorage.getItem('davudov.chat.job')`));
  // First the whole window is loaded again, then only the chat inside it; frames()[0] is the
  // window itself. The job must be in sessionStorage before this, hence the wait above.
  for (const reload of [() => page.reload(), () => page.frames()[1]!.evaluate('location.reload()')]) {
    await reload();
    await status(chat).getByText(UNDER_WAY).waitFor();
    await chat.locator('#stop').waitFor();
    // The question must not come back as unfinished text, where it could be sent a second time.
    assert.equal(await chat.locator('#input').inputValue(), '');
  }
  await say(chat, '再看二号泵', '正常');
  const waiting = chat.locator('.queue-item', { hasText: '再看二号泵' });
  await waiting.waitFor();
  // Opens the gate. The session appears in the list, and the next reload finds a turn that has
  // one, with the second message still waiting.
  fs.writeFileSync(ready, '');
  await page.locator('.session.active', { hasText: '请启动三号泵' }).waitFor();
  await page.reload();
  await waiting.waitFor();
  client.model.release('first');
  await answers(chat).getByText('好').waitFor();
  await answers(chat).getByText('正常').waitFor();
  assert.equal(await questions(chat).count(), 2);
  assert.equal(client.model.requests.length, 2);
  assert.equal(await page.evaluate(`sessionStorage.getItem('davudov.chat.job')`), null);
});

test('what waits in a tab goes out once, also when the tab is copied', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  await say(page, '看水泵', [{ held: 'first' }, '好']);
  await status(page).getByText(UNDER_WAY).waitFor();
  // The copy is opened from the address, so the address has to name the session first.
  await until('the session has a name', () => page.url().includes('session='));
  await say(page, '启动三号泵', '启动了');
  await say(page, '停止四号泵', '停了');
  // The wait is set up before the tab opens and awaited after, or the event could be missed.
  const copied = page.context().waitForEvent('page');
  await page.evaluate('void window.open(location.href)');
  const copy = await copied;
  await copy.locator('#stop').waitFor(); // it follows the turn
  // A tab opened this way begins with a copy of sessionStorage, yet it must not take over the
  // queue, neither now nor after its own reload.
  await copy.locator('#queueTray').waitFor({ state: 'hidden' });
  await copy.reload();
  await copy.locator('#stop').waitFor();
  await page.reload();
  await page.locator('.queue-item').nth(1).waitFor();
  client.model.release('first');
  await answers(page).getByText('停了').waitFor();
  await copy.locator('#stop').waitFor({ state: 'hidden' });
  assert.equal(await questions(copy).count(), 1);
  // One request for the held turn and one for each of the two waiting messages. A copy that sent
  // the queue as well would raise the count.
  assert.equal(client.model.requests.length, 3);
});

test('the same order is no double click for a clock that was put back', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const order = () => say(page, '停止三号泵', '停了');
  await order();
  await status(page).getByText('已完成').waitFor();
  await page.locator('#stop').waitFor({ state: 'hidden' });
  // Moves the last sending an hour (3,600,000 ms) into the future, as it looks after the clock was
  // put back. The time since then is negative, which a plain "less than so long ago" would take
  // for a double click.
  await page.evaluate(`{
    const sent = JSON.parse(localStorage.getItem('davudov.lastSend'));
    localStorage.setItem('davudov.lastSend', JSON.stringify({ ...sent, at: sent.at + 3_600_000 }));
  }`);
  await order();
  await questions(page).nth(1).waitFor();
});

test('what was being written comes back with its session; new work begins empty', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('shell.html'));
  const chat = page.frameLocator('#frame');
  const input = chat.locator('#input');
  const row = (title: string) => page.locator('.session', { hasText: title });
  await say(chat, '水泵', '两台');
  await answers(chat).getByText('两台').waitFor();
  await status(chat).getByText('已完成').waitFor();
  await input.fill('其中哪一台');
  // Two unfinished texts are in play from here: one belongs to the session of 水泵, the other to the
  // chat that has no session yet. Neither may show up in the other's place.
  await page.locator('#newChat').click();
  await chat.locator('.empty-state').waitFor();
  assert.equal(await input.inputValue(), '');
  await input.fill('风机');
  await page.reload();
  await chat.locator('.empty-state').waitFor();
  assert.equal(await input.inputValue(), '风机');
  await row('水泵').click();
  await answers(chat).getByText('两台').waitFor();
  assert.equal(await input.inputValue(), '其中哪一台');
  // An emptied composer has to replace the kept text, or the old words would return with the
  // reload.
  await input.fill('');
  await page.reload();
  await answers(chat).getByText('两台').waitFor();
  assert.equal(await input.inputValue(), '', 'what was sent or deleted stays away');
});

test('what never reached the gateway is there after a reload, where it was asked, until it is asked again', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  // Sends texts while the stream's address is blocked and waits for each to fail before the next.
  // The block is lifted at the end, so later steps reach the gateway again.
  const away = async (...texts: string[]) => {
    await page.route('**/chat/stream', (route) => route.abort());
    for (const text of texts) {
      await say(page, text);
      await questions(page).last().getByText(text, { exact: true }).waitFor();
      await status(page).getByText('接回失败').waitFor();
    }
    await page.unroute('**/chat/stream');
  };
  // No answer is given to say here; the reply is expected to contain the question itself.
  const heard = async (text: string) => {
    await say(page, text);
    await answers(page).last().getByText(text).waitFor();
    await page.locator('#stop').waitFor({ state: 'hidden' });
  };
  const reloaded = async (...texts: string[]) => {
    await page.reload();
    const last = questions(page).nth(texts.length - 1); // the oldest are drawn last
    await last.waitFor();
    assert.deepEqual(await questions(page).allInnerTexts(), texts);
  };
  const askAgain = async (text: string) => {
    // The plus sign picks the bot message directly after the question, so the button pressed is
    // the one of that question.
    await page.locator('.msg.user', { hasText: text }).locator('+ .msg.bot').getByText('重试这一条').click();
    await answers(page).last().getByText(text).waitFor();
    await page.locator('#stop').waitFor({ state: 'hidden' });
  };

  await away('水泵呢', '继续');
  await reloaded('水泵呢', '继续'); // the chat has no session yet
  await askAgain('继续');
  await away('风机呢', '继续');
  await heard('相机呢');
  await reloaded('水泵呢', '继续', '风机呢', '继续', '相机呢');
  await askAgain('风机呢');
  // Four were lost: 水泵呢, 继续, 风机呢 and 继续. The first 继续 and 风机呢 have been asked again, so two
  // buttons are left.
  assert.equal(
    await page.getByText('重试这一条').count(),
    2,
    'what was asked again can’t be sent once more by mistake',
  );
  // 风机呢 has moved to the end, where it was asked the second time; the two still undelivered keep
  // their places.
  await reloaded('水泵呢', '继续', '继续', '相机呢', '风机呢');
});

test('files that found no gateway go with their message on the second try', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  // Blocks both the upload and the message, so the single press on 再试一次 has to bring the file and
  // then the question.
  const roads = /\/(upload|chat\/stream)$/;
  await page.route(roads, (route) => route.abort());
  await page.setInputFiles('input[type=file]', { name: '水位.csv', mimeType: 'text/csv', buffer: Buffer.from('1,2') });
  await say(page, '看这个表');
  await page.getByText('「水位.csv」上传失败').waitFor();
  await status(page).getByText('接回失败').waitFor();
  await page.unroute(roads);
  await page.getByText('再试一次').click();
  await answers(page).last().getByText('【附件1】水位.csv').waitFor();
  await page.locator('.msg.user', { hasText: '看这个表' }).getByText('水位.csv').waitFor();
  // The second try uses the message already there and doesn't add another.
  assert.equal(await questions(page).count(), 1);
});

test('a long answer leaves its state in sight and its reader alone', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const list = page.locator('#msgs');
  const long = { text: '水位正常，没有告警。\n\n', times: 80 };
  // The answer hangs after its eighty paragraphs, so the turn is still running while the state
  // line is measured.
  await say(page, '说得长一些', [long, { hang: true }]);
  await answers(page).locator('.md-p').nth(79).waitFor();
  const line = await page.locator('.run-line').boundingBox();
  assert.ok(line!.y >= 0 && line!.y < 100, `the state stands at ${line!.y}`);
  assert.equal(await page.evaluate('document.documentElement.scrollHeight'), 800, 'the page is as high as its window');

  await say(page, '再说', '短');
  await list.evaluate((element) => element.scrollTo(0, 300));
  await interrupt(page.locator('.queue-item'));
  // Waits only for the element to exist, since a reader at 300 px need not have the new answer in
  // view.
  await answers(page).getByText('短', { exact: true }).waitFor({ state: 'attached' });
  assert.equal(await list.evaluate((element) => element.scrollTop), 300);
});

test('of what only the browser kept, a failure alone can be tried again, whatever an answer begins with', async (t) => {
  const client = await startPlainClient(t);
  // Any page of the same origin will do to reach localStorage; this one is open before the chat
  // first reads what was kept.
  const page = await openPage(t, client.page('help.html'));
  // The text begins with the same sign as a failure. Where the entry has a failed field, that
  // field decides; without one, the button is offered.
  const answer = { role: 'bot', text: '✗ 三号泵没有启动', meta: '' };
  const cases: [object, number][] = [
    [{ ...answer, failed: false }, 0],
    [{ ...answer, failed: true }, 1],
    [answer, 1], // kept by an older version
  ];
  for (const [entry, buttons] of cases) {
    const kept = JSON.stringify([{ role: 'user', text: '三号泵呢', meta: '' }, entry]);
    await page.evaluate((text) => localStorage.setItem('davudov.chat.cache.session-12345678', text), kept);
    await page.goto(client.page('chat.html?session=session-12345678'));
    await page.getByText('以上 2 条为本地缓存').waitFor();
    assert.equal(await page.getByText('重试这一条').count(), buttons, JSON.stringify(entry));
  }
});
