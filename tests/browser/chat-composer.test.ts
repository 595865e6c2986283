/*
 * Drives the chat page in a browser against a running client gateway and a scripted model, to
 * check what the composer collects, sends, keeps and gives back. A test starts its own client,
 * opens a new session and talks through `say`, which takes the words to send and usually the
 * model's scripted reply. Results are checked at both ends: in the page's elements, and in what
 * went out, either as the page's own requests (`turnsOf`) or as the last message the model got
 * (`told`). Answers stream in, so a test waits for a visible sign before it asserts or goes on.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import type { TurnRequest } from '#contracts/chat';
import { tempDir, until } from '../support.ts';
import { openPage } from './browser.ts';
import { answers, press, questions, say, status } from './chat-page.ts';
import { startPlainClient, type TestClient } from './client.ts';

/**
 * Must be a picture the browser can really decode: the first test reads its natural width after a
 * reload and expects 1, where an image that fails to load gives 0.
 */
const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
const picture = { name: '泵房.png', mimeType: 'image/png', buffer: PNG };
const table = { name: '巡检.csv', mimeType: 'text/csv', buffer: Buffer.from('泵,水位\n1,2.3') };

/** What the page has asked the gateway for, turn by turn. */
function turnsOf(page: Page): TurnRequest[] {
  // The array is returned empty and grows while the page lives, so call this before the first
  // message and read it once the turn has gone out. Requests made earlier are not seen.
  const turns: TurnRequest[] = [];
  page.on('request', (request) => {
    if (request.url().endsWith('/chat/stream')) turns.push(request.postDataJSON());
  });
  return turns;
}

/** All that the model was told last. */
const told = (client: TestClient) => JSON.stringify(client.model.requests.at(-1)?.body.messages.at(-1));

/** Changes the model's settings as somebody does who edits the file. */
function setModel(client: TestClient, settings: object): void {
  // The folder may not exist yet, and the recursive call also accepts one that does. The file is
  // replaced as a whole, so a setting left out of `settings` does not survive from an earlier
  // call.
  const folder = path.join(client.gateway.install, 'config');
  fs.mkdirSync(folder, { recursive: true });
  fs.writeFileSync(path.join(folder, 'model.json'), JSON.stringify(settings));
}

// A picture takes one of two ways. Without vision its text is read and put into the message; with
// `vision: true` the model is told to look at it with read_image.
test('a picture and a document reach the model, by the text in it or to be looked at', async (t) => {
  const bin = tempDir(t); // stands for the operating system's own engine
  // Prints a language line ending in CRLF, then the text. The match below wants 三号泵停机 directly
  // after the picture's heading, so the language line has to be split off. The mode makes the
  // script executable.
  fs.writeFileSync(path.join(bin, 'powershell'), '#!/bin/sh\nprintf "LANG=zh\\r\\n三号泵停机"', { mode: 0o755 });
  // The folder comes first in PATH, so this script is found before another program called
  // `powershell`.
  const client = await startPlainClient(t, { PATH: `${bin}:${process.env.PATH}` });
  const page = await openPage(t, client.page('chat.html?new=1'));
  await page.locator('#attachCap').getByText('OCR').waitFor();
  await page.setInputFiles('#fileInput', [picture, table, { ...table, name: '多余.csv' }]);
  await page.locator('.attach-chip', { hasText: '多余' }).getByLabel('移除附件').click();
  assert.deepEqual(await page.locator('.attach-name').allInnerTexts(), ['泵房.png', '巡检.csv']);
  await say(page, '看看', '看到了');
  await answers(page).getByText('看到了').waitFor();
  const stored = fs.readdirSync(path.join(client.gateway.workspace, 'uploads'));
  // Names are read from the disk, so the test does not depend on how the gateway names what it
  // stores. An upload left there that the model was not told of fails here, except for `.txt`
  // files, which are not checked.
  for (const file of stored.filter((name) => !name.endsWith('.txt'))) assert.ok(told(client).includes(file), file);
  // `told` returns JSON, in which a line break is a backslash and an n; hence the doubled
  // backslash in the pattern.
  assert.match(
    told(client),
    /【附件1】泵房\.png（image，.*【附件2】巡检\.csv（text，.*【图片1 的文字内容：泵房\.png】\\n三号泵停机/,
  );
  // The bubble starts with the typed words and the script that `say` sends along, not with the
  // attachment notes the model was given.
  assert.match(await questions(page).innerText(), /^看看 MODEL/);
  assert.equal(await page.locator('#attachTray').isVisible(), false);

  // The open page does not watch the file: it is told by a message, and the wait for 视觉 makes sure
  // the new setting has arrived before the picture is picked.
  setModel(client, { vision: true });
  await page.evaluate(`postMessage({ type: 'davudov:config-changed' })`);
  await page.locator('#attachCap').getByText('视觉').waitFor();
  await page.setInputFiles('#fileInput', picture);
  // Pressed with an empty input: a picture alone makes a turn. No scripted reply goes with it, so
  // the next step waits for what the model was told.
  await page.press('#input', 'Enter');
  await until('the turn without words', () => told(client).includes('需要时用 read_image 查看'));
  await status(page).getByText('已完成').waitFor();
  await page.reload();
  await page.locator('.history-divider').waitFor();
  const last = page.locator('.msg.user').last();
  assert.equal(await last.locator('.body').innerText(), '', 'what the model was told is none of the user’s words');
  assert.equal(await last.getByAltText('泵房.png').evaluate((image: HTMLImageElement) => image.naturalWidth), 1);
});

test('files wait with their message, each with its own, and a reload says which are lost', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const turns = turnsOf(page);
  // `hang` keeps this turn open, which is what makes the next message wait in the queue instead of
  // going out.
  await say(page, '先来', ['开始', { hang: true }]);
  await answers(page).getByText('开始').waitFor();
  await page.setInputFiles('#fileInput', table);
  await say(page, '这个表', '好');
  // Picked after 这个表 was queued, so it belongs to the message after that. The queue item must
  // still count one attachment, and this file must still be in the tray once the queued turn has
  // run.
  await page.setInputFiles('#fileInput', { ...table, name: '下一个.csv' });
  assert.match(await page.locator('.queue-item').innerText(), /这个表[\s\S]*\+1 附件/);
  // After a stop the queue waits for the user, so it has to be set going by hand.
  await page.click('#stop');
  await page.getByText('继续队列').click();
  await answers(page).last().getByText('好', { exact: true }).waitFor();
  assert.deepEqual(
    turns.at(-1)?.attachments?.map(({ name }) => name),
    ['巡检.csv'],
  );
  assert.equal(await page.locator('.attach-name').innerText(), '下一个.csv');

  await say(page, '再来', ['又开始', { hang: true }]);
  await answers(page).getByText('又开始').waitFor();
  await page.setInputFiles('#fileInput', [table, picture]);
  await say(page, '两个', '好');
  // The queued words survive a reload but their files do not: one message comes back, with a
  // notice that its two attachments are gone.
  await page.reload();
  await page.locator('.msg-notice', { hasText: '刷新后恢复了 1 条待发送消息，其中 2 个附件没有恢复' }).waitFor();
  await page.getByText('附件 2 个已丢失').waitFor();
});

test('a message can be stopped while its files are still on their way', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  await page.route('**/upload', () => {}, { times: 1 }); // never answers
  await page.setInputFiles('#fileInput', table);
  // With its upload hanging, this message stays at the uploading stage, where the stop has to
  // reach it.
  await say(page, '看看', '好');
  await page.getByText('正在上传附件…').waitFor();
  await page.click('#stop');
  await status(page).getByText('已停止').waitFor();
  await say(page, '接着', '好的');
  await answers(page).getByText('好的').waitFor();
  // The one request is 接着. The stopped message never reached the model, not even after the stop.
  assert.equal(client.model.requests.length, 1);
});

test('a message that is stopped while its picture is read never goes out', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  await say(page, '你好', '好的');
  await status(page).getByText('已完成').waitFor();
  // The handler leaves the request unanswered, so the page has to drop the message without waiting
  // for the gateway's reply.
  await page.route('**/chat/stop', () => {}); // the gateway takes its time over the stop
  // Two gates fix the order: `reading` opens when the page has asked for the text, and `read` lets
  // that request go on. The stop is clicked between them, so the text can only arrive after it.
  const read = Promise.withResolvers<void>();
  const reading = Promise.withResolvers<void>();
  await page.route('**/ocr', async (route) => {
    reading.resolve();
    await read.promise;
    await route.continue().catch(() => {}); // the page may have given it up
  });
  await page.setInputFiles('#fileInput', picture);
  await say(page, '看看', '不该说');
  await reading.promise;
  await page.click('#stop');
  read.resolve();
  await status(page).getByText('已停止').waitFor();
  // The one request is the 你好 turn. A second would mean that 看看 went out once its picture had been
  // read.
  assert.equal(client.model.requests.length, 1);
});

test('a failed turn is tried again with its files, after a reload too', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const turns = turnsOf(page);
  await page.setInputFiles('#fileInput', [picture, table]);
  // Two failures and then an answer: the first try and the first retry fail, and the retry after
  // the reload succeeds.
  await say(page, '看看', [{ error: 402, times: 2, message: 'no credit left' }, '看到了']);
  await status(page).getByText('执行失败').waitFor();
  await press(page, '.msg-retry');
  // The first try's 执行失败 may still be on the page, so the turns are counted before that text is
  // awaited again.
  await until('the second try', () => turns.length === 2);
  await status(page).getByText('执行失败').waitFor();
  await page.locator('#stop').waitFor({ state: 'hidden' });
  await page.reload();
  await press(page, '.msg-retry');
  await answers(page).last().getByText('看到了').waitFor();
  // Path and kind identify a stored file. Equal lists in the three turns show that a retry sends
  // the files already uploaded, even when the page has been loaded anew in between.
  const files = turns.map(({ attachments }) => attachments?.map(({ path, kind }) => `${path} ${kind}`));
  assert.equal(files[0]?.length, 2);
  assert.deepEqual([files[1], files[2]], [files[0], files[0]]);
  assert.equal(turns[2]?.message, turns[1]?.message);
  assert.equal(await page.locator('.msg.user').last().getByAltText('泵房.png').count(), 1);
});

test('a file that is too large or cannot be stored is named, and the rest goes on', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  // Runs in the page, where a paste can carry made-up files. The first is one byte over the limit,
  // as 25 × 1024 × 1024 is 26214400; the second is empty; the third has no name and appears as
  // `clip`.
  await page.evaluate(`{
    const files = new DataTransfer();
    files.items.add(new File([new Uint8Array(26214401)], '大.bin'));
    files.items.add(new File([], '空.txt'));
    files.items.add(new File(['x'], ''));
    document.body.dispatchEvent(new ClipboardEvent('paste', { clipboardData: files, bubbles: true }));
  }`);
  await answers(page).getByText('「大.bin」超过 25MB，先不附加。').waitFor();
  // Size is checked before a file enters the tray. The empty file gets in and fails only at its
  // upload.
  assert.deepEqual(await page.locator('.attach-name').allInnerTexts(), ['空.txt', 'clip']);
  await say(page, '看', '只有一个');
  await answers(page).getByText('「空.txt」上传失败：').waitFor();
  await answers(page).getByText('只有一个').waitFor();
  // Numbering covers the files that arrived: `clip` was second in the tray but is attachment 1 for
  // the model.
  assert.match(told(client), /【附件1】clip/);
});

test('files and commands are chosen at the caret with the keyboard', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const input = page.locator('#input');
  const menu = page.locator('#triggerMenu');
  const chosen = menu.locator('[aria-selected=true]');
  await input.pressSequentially('@');
  await menu.getByText('本会话还没有成果').waitFor();
  await input.fill('');
  // Written in this order, so that 新.md is the later one and has to be selected first when `@`
  // opens the menu.
  for (const name of ['旧.md', '新.md']) {
    await say(page, name, { tool: 'write', input: { file_path: `out/${name}`, content: '# x' } }, `${name} 好了`);
    await answers(page).getByText(`${name} 好了`).waitFor();
    // A message sent while a turn is running would be queued, so the next round waits for the stop
    // button to go.
    await page.locator('#stop').waitFor({ state: 'hidden' });
  }
  await input.pressSequentially('比较 @');
  await chosen.getByText('新.md').first().waitFor();
  await input.press('Enter');
  assert.equal(await input.inputValue(), '比较 @out/新.md ');
  assert.equal(await menu.isVisible(), false);
  await input.pressSequentially('和 @旧');
  await chosen.getByText('旧.md').first().waitFor();
  // The first Enter takes the selected file and closes the menu; only the second one sends the
  // message.
  await input.press('Enter');
  await input.press('Enter');
  assert.deepEqual(await questions(page).last().locator('.mention').allInnerTexts(), ['@out/新.md', '@out/旧.md']);
  await status(page).getByText('已完成').waitFor();

  await input.pressSequentially('/');
  await menu.getByText('/停止').waitFor();
  assert.equal(await chosen.count(), 0, 'Enter would still send the slash');
  await input.press('ArrowDown');
  await input.press('ArrowDown');
  assert.match(await chosen.innerText(), /导出/, 'what cannot be used is passed over');
  // Waiting starts before the key is pressed, or the download could begin unnoticed.
  const download = page.waitForEvent('download');
  await input.press('Enter');
  const file = await download;
  const session = new URL(page.url()).searchParams.get('session');
  assert.equal(file.suggestedFilename(), `${session}.json`);
  assert.match(fs.readFileSync(await file.path(), 'utf8'), /旧\.md 好了/);
  assert.equal(await input.inputValue(), '');
  await input.pressSequentially('/zz');
  await menu.getByText('没有匹配的命令').waitFor();
  await input.press('Escape');
  assert.equal(await menu.isVisible(), false);
  assert.equal(await input.inputValue(), '/zz');
});

test('a quote and the session’s skills go with the message', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const turns = turnsOf(page);
  const label = page.locator('#skillsLabel');
  await page.keyboard.press('Alt+4');
  assert.equal(await label.innerText(), '技能 1');
  await page.click('#skillsBtn');
  // Unchecking the only skill leaves a list of the user's own that is empty, which is not the same
  // as having made no choice.
  await page.locator('#skillsListBox input[value=cs-app]:checked').uncheck();
  assert.equal(await page.locator('#skillsHint').innerText(), '已自定义（空 = 本会话不带技能）');
  await page.keyboard.press('Escape');
  await say(page, '你好', '两台**水泵**');
  await answers(page).getByText('两台水泵').waitFor();
  await page.locator('#stop').waitFor({ state: 'hidden' });

  const bar = page.locator('#quoteBar');
  await page.locator('.msg.bot .msg-quote').press('Enter');
  assert.match(await bar.innerText(), /引用：两台水泵/);
  assert.equal(await page.locator('#input:focus').count(), 1);
  await page.click('#skillsBtn');
  await page.click('#skillsReset');
  await page.keyboard.press('Escape');
  await say(page, '哪两台', '一号和二号');
  await answers(page).getByText('一号和二号').waitFor();
  assert.equal(await bar.isVisible(), false);
  // The quote is put before the question as plain text: the answer was written as 两台**水泵**, and
  // the asterisks are gone.
  assert.match(told(client), /用户在引用这条消息：\\n> 两台水泵\\n（引用的是助手此前的回答）\\n\\n哪两台/);
  // `[]` asks for no skills at all, while `undefined` leaves the choice to the mode, as it is
  // after the reset. The quote's role goes only with the turn that quotes.
  assert.deepEqual(
    turns.map(({ skills, quoteRole }) => [skills, quoteRole]),
    [
      [[], undefined],
      [undefined, 'assistant'],
    ],
  );

  // Plants a choice for this session that names a skill which is not there; the reload makes the
  // page read it.
  await page.evaluate(`localStorage.setItem('davudov.skills.' + localStorage.getItem('davudov.session'), '["gone"]')`);
  await page.reload();
  await say(page, '带上技能', '好');
  await page.locator('.msg-notice', { hasText: '再点「恢复模式默认」' }).waitFor();

  // The second question is 哪两台. It is quoted before the gateway is killed, so that the failed send
  // has a quote to keep.
  await page.locator('.msg.user .msg-quote').nth(1).press('Enter');
  await client.gateway.kill();
  await say(page, '还在吗');
  await page.locator('.meta').getByText('连接中断：网关不可达').waitFor();
  assert.match(await bar.innerText(), /引用：哪两台/, 'the message never left');
  await page.click('#quoteClose');
  assert.equal(await bar.isVisible(), false);
});

test('the model is switched for the next turn, and a refusal says why', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const badge = page.locator('#modelBadge');
  await badge.getByText('DeepSeek Flash').waitFor();
  await badge.press('Enter');
  const layer = page.getByRole('dialog', { name: '切换模型' });
  await layer.getByText('DeepSeek V4 Pro').waitFor();
  assert.equal(await layer.getByLabel('关闭').evaluate((button) => button === document.activeElement), true);
  // Only the first attempt is cut off. The dialog has to stay open after the failure, so that the
  // second click can succeed.
  await page.route('**/config/model', (route) => route.abort(), { times: 1 });
  await layer.getByText('DeepSeek V4 Pro').click();
  await layer.getByText('切换失败：连不上客户端网关，请确认应用在运行').waitFor();
  await layer.getByText('DeepSeek V4 Pro').click();
  await page.getByText('已切换到 DeepSeek V4 Pro，下一轮生效').waitFor();
  assert.equal(await layer.count(), 0);
  assert.match(await badge.innerText(), /^DeepSeek V4 Pro/);
  await say(page, '你好', '好');
  await answers(page).getByText('好', { exact: true }).waitFor();
  assert.equal(client.model.requests.at(-1)?.body.model, 'deepseek-v4-pro');
});

test('the usage line moves with every answer, and offers a new session when the budget is used up', async (t) => {
  const client = await startPlainClient(t);
  setModel(client, { contextBudget: 1000 });
  const page = await openPage(t, client.page('chat.html?new=1'));
  const used = page.locator('#usagePct');
  await say(page, '你好', '好');
  await used.waitFor();
  // parseInt stops at the first character that is not a digit, so a percent sign after the number
  // does no harm.
  const before = Number.parseInt(await used.innerText(), 10);
  // 900 characters against a budget of 1000 push the session close to its limit in one turn.
  await say(page, '字'.repeat(900), '完');
  await page.locator('#usageNote').getByText('上下文快满').waitFor();
  assert.ok(Number.parseInt(await used.innerText(), 10) > before);
  await page.click('#usageMain');
  await page
    .locator('#usagePop')
    .getByText(/还能聊约 \d+ 轮/)
    .waitFor();
  await page.keyboard.press('Escape');
  assert.equal(await page.locator('#usagePop').isVisible(), false);
  // The offer of a new session must still be there when the usage has been loaded again with the
  // history.
  await page.reload();
  await page.click('#usageNew');
  await page.locator('.empty-state').waitFor();
  assert.equal(await page.locator('#usageBar').isVisible(), false);
});
