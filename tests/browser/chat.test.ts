/*
 * Drives the chat page in a browser, with a scripted model behind the agent. Each test starts its
 * own client with the plugins off, opens a page and asks through `say`, whose arguments after the
 * question are the model's replies, used up one per request. A reply with `hang` stays open, so
 * its turn runs until it is stopped. What the user would see is then read from the page, while
 * `client.model.requests` tells what reached the model. Page updates arrive late, so a wait for
 * some text stands before most checks that depend on it.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { gzipSync } from 'node:zlib';
import { serve, until } from '../support.ts';
import { openPage, stopClock } from './browser.ts';
import { answers, interrupt, press, questions, say, status } from './chat-page.ts';
import { startPlainClient } from './client.ts';

test('a new chat streams its answer, writes a file and is still there tomorrow', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1&embed=1'));
  assert.equal(await page.locator('.chat-head').isVisible(), false);
  // The path is relative and has to land in the gateway's workspace, where the file is read back
  // below.
  const written = { tool: 'write', input: { file_path: '水泵.md', content: '# 水泵\n两台' } };
  // Two requests make this turn: the first gets the tool call, the second the text. The text comes
  // in three pieces that form one Markdown answer, so the bold words arrive apart from what
  // precedes them.
  await say(page, '写一份水泵说明', written, ['写好了：', '**两台水泵**', '\n```js\nlet a = 1;\n```']);
  await status(page).getByText('已完成').waitFor();
  assert.equal(await answers(page).locator('strong').innerText(), '两台水泵');
  assert.match(await page.locator('.msg.bot .meta').innerText(), /^执行了 1 步/);
  assert.equal(fs.readFileSync(path.join(client.gateway.workspace, '水泵.md'), 'utf8'), '# 水泵\n两台');
  // Reading the clipboard from a script needs a permission that nobody is there to grant by hand.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await stopClock(page);
  await page.locator('.msg.bot .msg-copy').press('Enter');
  await page.locator('.msg-copy.tip-now').waitFor();
  const copied = await page.evaluate<string>('navigator.clipboard.readText()');
  // Splitting at line breaks with the space around them makes the number of blank lines
  // irrelevant. Two parts remain, without the asterisks and the code fence. A label copied from a
  // button in the answer would add to them.
  assert.deepEqual(copied.split(/\s*\n\s*/), ['写好了：两台水泵', 'let a = 1;'], 'without the words of its buttons');
  // The address has changed from `new=1` to the session's own, which is why the reload below finds
  // this conversation again and doesn't begin another.
  assert.match(page.url(), /session=session-/);
  assert.doesNotMatch(page.url(), /new=1/);

  await page.reload();
  await answers(page).getByText('写好了').waitFor();
  assert.equal(await page.locator('.msg.user').count(), 1);
  // One question and one answer make two; the tool step is not counted as a message.
  assert.match(await page.locator('.history-divider').innerText(), /以上 2 条为历史记录/);
});

test('the field grows with what is written, and is small again once it was sent', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const input = page.locator('#input');
  const height = async () => (await input.boundingBox())!.height;
  const small = await height();
  await input.fill('一号泵\n二号泵\n三号泵\n四号泵\n五号泵');
  assert.ok((await height()) > small);
  // If the content were higher than the visible part, the field would scroll and hide some of the
  // five lines.
  assert.ok(
    await input.evaluate(({ scrollHeight, clientHeight }) => scrollHeight <= clientHeight),
    'all of it is seen',
  );
  await input.press('Enter');
  // Sending is asynchronous, so the height is measured only after the question has appeared in the
  // chat.
  await questions(page).getByText('五号泵').waitFor();
  assert.equal(await height(), small);
});

test('messages wait their turn; one can be put first, and one can interrupt', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  await say(page, '第一条', ['开始', { hang: true }]);
  // The first turn must be running before more is sent, for only then do the next three messages
  // have something to wait for.
  await answers(page).getByText('开始').waitFor();
  for (const text of ['第二条', '第三条', '第四条']) await say(page, text, '好');
  const row = (text: string) => page.locator('.queue-item', { hasText: text });
  // The queue goes from 2, 3, 4 to 4, 2, 3.
  await row('第四条').getByText('插队').press('Enter');
  assert.equal(await row('第四条').locator('button:focus').innerText(), '插队', 'the focus moves with the row');
  await page.locator('.queue-item').first().getByText('第四条').waitFor();
  // The third message stops the running turn and takes its place, which leaves 4, 2 in the queue.
  // The order asked is therefore 1, 3, 4, 2.
  await interrupt(row('第三条'));
  await page.locator('.run-text').first().getByText('已停止').waitFor();
  await page.locator('#queueTray').waitFor({ state: 'hidden' });
  // Counted from zero, this is the fourth and last answer, so every question is on the page when
  // they are read.
  await answers(page).nth(3).getByText('好').waitFor();
  const asked = await questions(page).allInnerTexts();
  assert.deepEqual(
    asked.map((text) => text.slice(0, 3)),
    ['第一条', '第三条', '第四条', '第二条'],
  );
});

test('a stop holds the queue until the user says so, whatever page is loaded meanwhile', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  await say(page, '第一条', ['开始', { hang: true }]);
  await answers(page).getByText('开始').waitFor();
  // The second reply is taken only if this question leads to a second request, which the count of
  // requests further down rules out.
  await say(page, '第二条', '好', '又好');
  await say(page, '第三条', '也好');
  await page.click('#stop');
  await page.getByText('队列已暂停').waitFor();
  await status(page).getByText('已停止').waitFor();
  // Editing takes the third message out of the queue and into the field, so only the second is
  // left to go on with.
  await page.locator('.queue-item').last().getByText('编辑').click();
  assert.match(await page.inputValue('#input'), /^第三条/);
  assert.equal(await questions(page).count(), 1);
  // Both the waiting message and the pause have to outlive the page.
  await page.reload();
  await page.locator('.history-divider').waitFor();
  await page.getByText('继续队列').click();
  // Without `exact`, the other replies 又好 and 也好 would match as well.
  await answers(page).getByText('好', { exact: true }).waitFor();
  assert.match(await questions(page).last().innerText(), /^第二条/);
  // One request for the first message and one for the second. The third was taken back and never
  // asked.
  assert.equal(client.model.requests.length, 2);

  await say(page, '第四条', { hang: true });
  await say(page, '第五条');
  await page.click('#stop');
  // This empties the queue, yet the pause must still be there after the reload.
  await page.locator('.queue-item').getByText('删除').click();
  await page.reload();
  await page.getByText('队列已暂停').waitFor(); // scheduled tasks wait as well
});

test('a stopped turn can be carried on, a failed one sent again', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  // The replies serve two turns: the first is stopped in the middle of its text, and the one that
  // carries it on takes the tool call and then the last text.
  await say(page, '写长文', ['第一段', { hang: true }], { tool: 'ls', input: { path: '.' } }, [
    '第二段',
    { hang: true },
  ]);
  await answers(page).getByText('第一段').waitFor();
  await page.click('#stop');
  await status(page).getByText('已停止').waitFor();
  await press(page, '.msg-continue');
  // The entry is undefined until the second request has come in, and `until` hands it over once it
  // is there.
  const second = await until('the turn that goes on', () => client.model.requests[1]);
  // The model is told of the stop and of the text it had already written, while the user's bubble
  // shows only the short sentence checked next. As JSON the message has no real line breaks, so
  // `.*` can span it.
  assert.match(JSON.stringify(second.body.messages.at(-1)), /上一轮被用户停止.*第一段/);
  assert.equal(await questions(page).last().innerText(), '继续这一轮');
  await answers(page).last().getByText('第二段').waitFor();
  await page.click('#stop');
  await status(page).getByText('已停止').waitFor();
  await page.reload();
  await status(page).getByText('已停止 · 过程可展开（1 步）').waitFor();

  // The error is given once, so the retry gets the reply behind it.
  await say(page, '出错', [{ error: 402, times: 1, message: 'no credit left' }, '好了']);
  await status(page).getByText('执行失败').waitFor();
  await press(page, '.msg-retry');
  await answers(page).last().getByText('好了').waitFor();
  // The long text, its continuation and the failed question. A retry of the last turn adds no
  // fourth.
  assert.equal(await questions(page).count(), 3);
});

test('a question from the address waits for the user to send it, for a website may have led there', async (t) => {
  const client = await startPlainClient(t);
  const location = client.page(`chat.html?new=1&q=${encodeURIComponent('你好')}`);
  // The page is reached through a redirect from another server, as a link on a website could do
  // it.
  const page = await openPage(t, await serve(t, (_req, res) => res.writeHead(302, { location }).end()));
  await page.getByText('运行时就绪').waitFor();
  await page.reload();
  await page.getByText('运行时就绪').waitFor();
  assert.equal(await page.inputValue('#input'), '你好');
  assert.equal(client.model.requests.length, 0);
  await page.press('#input', 'Enter');
  await answers(page).getByText('你好').waitFor();
  // If the question stayed in the address, the reload below would offer it again although it has
  // been sent.
  assert.doesNotMatch(page.url(), /[?&]q=/);
  await page.reload();
  await page.locator('.history-divider').waitFor();
  assert.equal(await page.locator('.msg.user').count(), 1);

  // Playwright's keyboard has no way to compose text, so the composition is made through the
  // DevTools protocol. It is still open when Enter is pressed, and that Enter must not send.
  const keyboard = await page.context().newCDPSession(page);
  await page.focus('#input');
  await keyboard.send('Input.imeSetComposition', { text: 'shui', selectionStart: 4, selectionEnd: 4 });
  await page.keyboard.press('Enter');
  assert.match(await page.inputValue('#input'), /^shui/, 'an input method takes its word with Enter');
  assert.equal(await page.locator('.msg.user').count(), 1);
});

test('an older failure is tried again at the end, and leaves other answers alone', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  await say(page, '会失败', [{ error: 401, message: 'invalid api key' }]);
  await status(page).getByText('执行失败').waitFor();
  await say(page, '别的', '别的回答');
  await status(page).getByText('已完成').waitFor();
  const tried = () => questions(page).getByText('会失败').count();
  // Another answer has followed the failed one, so the question is asked a second time at the end.
  await press(page, '.msg-retry');
  await until('the question is asked again', async () => (await tried()) === 2);
  await status(page).getByText('执行失败').waitFor();
  assert.equal(await answers(page).getByText('别的回答').count(), 1);
  // Now the failure is the last turn and is replaced where it stands: the question still appears
  // twice, not three times.
  await press(page, '.msg-retry');
  // The failure, the other answer and the two retries make four.
  await until('its answer is made anew', async () => client.model.requests.length >= 4);
  assert.equal(await tried(), 2, 'in its place');

  await page.reload();
  await page.locator('.history-divider').waitFor();
  assert.equal(await answers(page).getByText('别的回答').count(), 1);
});

test('a long answer arrives whole, and the page can be used meanwhile', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const scripts: Promise<Buffer>[] = [];
  // The listener is set before the reload, so that it sees the scripts being loaded. Each is
  // compressed by itself and the sizes are added up; a sum of zero would mean that no address
  // matched.
  page.on('response', (reply) => reply.url().includes('/js/') && scripts.push(reply.body()));
  await page.reload();
  const sizes = (await Promise.all(scripts)).map((script) => gzipSync(script).length);
  const size = sizes.reduce((sum, one) => sum + one, 0);
  assert.ok(size > 0 && size < 120_000, `the page's scripts have ${size} bytes, compressed`);

  const shorter = [{ hang: true as const }]; // the answer is longer than the reply mode allows
  // Each of the 5000 repetitions holds one bold word, so counting these shows whether anything was
  // lost. The reply that hangs keeps the turn running while the field is filled.
  await say(page, '长文', { text: '水位 **正常**，没有告警。\n\n', times: 5000 }, shorter);
  await until('all of it', async () => (await answers(page).locator('strong').count()) === 5000);
  await page.fill('#input', '还在');
  await page.click('#stop');
  await status(page).getByText('已停止').waitFor();
  assert.equal(await page.inputValue('#input'), '还在');
});

test('the results dock is as wide as its user made it, with the mouse or the keyboard', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const splitter = page.locator('#splitter');
  const width = () => page.locator('#side').evaluate((dock) => dock.getBoundingClientRect().width);
  await page.locator('body[style*=dock-width]').waitFor(); // whose width it is has been asked
  await splitter.press('ArrowLeft');
  // From 384, the width a double click restores, one key press leads to 400.
  await until('16 pixels wider', async () => (await width()) === 400);
  await page.mouse.move((await splitter.boundingBox())!.x + 3, 400);
  await page.mouse.down();
  // The dock reaches from the splitter to the right edge at 1280, so 1280 - 680 gives 600. The
  // steps produce moves in between, as a real drag does.
  await page.mouse.move(680, 400, { steps: 3 });
  await page.mouse.up();
  assert.equal(await width(), 600);
  await page.reload();
  await until('the same as before', async () => (await width()) === 600);
  await splitter.dblclick();
  assert.equal(await width(), 384);
});

test('a dock that lies over the chat gives way to it', async (t) => {
  const client = await startPlainClient(t);
  // At this width the dock covers the chat, so it has to close on Escape and also when one of its
  // suggestions is sent.
  const page = await openPage(t, client.page('chat.html?new=1'), { viewport: { width: 900, height: 700 } });
  const dock = page.locator('#side');
  await page.click('#panelBtn');
  await dock.waitFor();
  await page.keyboard.press('Escape');
  await dock.waitFor({ state: 'hidden' });
  await page.click('#panelBtn');
  await dock.getByText('鸿蒙页面上显示水位').click();
  await dock.waitFor({ state: 'hidden' });
  await questions(page).getByText('鸿蒙页面上显示水位').waitFor();
});

test('a long session opens at its end, in order, with the time of each message', async (t) => {
  const client = await startPlainClient(t);
  const at = Date.parse('2026-03-01T09:05:00+08:00');
  const messages = Array.from({ length: 500 }, (_, n) => ({
    role: n % 2 ? 'assistant' : 'user',
    text: `第 ${n} 条`,
    at,
  }));
  // Another page comes first, so that the route is in place before the chat asks for its session.
  const page = await openPage(t, client.page('help.html'));
  await page.route('**/sessions/session-12345678', (route) =>
    route.fulfill({
      json: { code: 0, data: { source: 'db', messages } },
      headers: { 'access-control-allow-origin': '*' },
    }),
  );
  await page.goto(client.page('chat.html?session=session-12345678'));
  const bodies = page.locator('#msgs > .msg > .body');
  await until('all messages', async () => (await bodies.count()) === 500);
  assert.deepEqual(
    await bodies.allTextContents(),
    messages.map((message) => message.text),
  );
  // The messages were made at 09:05 in UTC+8, so this holds only while the page shows times in
  // that zone.
  assert.match(await page.locator('.msg-head').last().innerText(), /3\/1 09:05$/);
  await page.locator('.history-divider').getByText('以上 500 条').waitFor();
  // Zero means scrolled to the very end. Scroll positions may be fractions while the heights are
  // rounded, hence the small allowance.
  const left = await page.locator('#msgs').evaluate((list) => list.scrollHeight - list.scrollTop - list.clientHeight);
  assert.ok(left < 2, `${left} pixels from the end`);
});
