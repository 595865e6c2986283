/*
 * Covers what can be done with an answer once it is there: rating it, copying it, comparing the
 * files it changed and opening a picture that was sent. The page is worked like a user would,
 * often by keyboard, and the outcome is checked at its far end: the gateway's feedback records,
 * the clipboard or the download. Failures are made on purpose, with an aborted route or with
 * clipboard functions that refuse. A toast is awaited after such steps, as it is the sign that the
 * page has dealt with them.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { openPage } from './browser.ts';
import { answers, say, status } from './chat-page.ts';
import { startPlainClient } from './client.ts';

test('an answer is rated once, whatever the clicks and the gateway do', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  // Asks the gateway directly, past the page, so neither the aborted route nor what the page
  // believes has a part in it. A reply without data counts as no ratings.
  const rated = async () => (await client.gateway.get('/feedback')).body.data?.items ?? [];
  const toast = (text: string) => page.locator('.toast', { hasText: text }).waitFor();
  // The hanging step leaves the turn running, which is what makes the first rating come too early.
  // It can be given only after the stop.
  await say(page, '水位多少', ['1.42 米', { hang: true }]);
  await answers(page).getByText('1.42 米').waitFor();
  await page.locator('.msg-like').press('Enter');
  await toast('这一轮还在执行，结束后再反馈');
  await page.click('#stop');
  await status(page).getByText('已停止').waitFor();

  await page.locator('.msg-dislike').press('Enter');
  const menu = page.getByRole('dialog', { name: '这条回答哪里不好' });
  await menu.getByText('提交').click();
  await toast('请先选择一个原因');
  await page.keyboard.press('Escape');
  await menu.waitFor({ state: 'detached' });
  await page.locator('.msg-dislike').press('Enter');
  await menu.getByText('事实错误').click();
  await menu.getByRole('textbox').fill('是 1.24');
  // Just the page's request fails. The dialog must stay open with its reason and note, because the
  // next attempt submits without filling them in again.
  await page.route('**/feedback', (route) => route.abort());
  await menu.getByText('提交').click();
  await toast('反馈失败：网络不可用，稍后再试');
  await page.unroute('**/feedback');
  // The second click falls while the first is being dealt with or just after. The single record
  // compared below shows that it added nothing.
  await menu.getByText('提交').dblclick();
  await toast('已记录反馈，谢谢');
  await menu.waitFor({ state: 'detached' });
  assert.equal(await page.locator('.msg-dislike').innerText(), '已反馈');
  assert.equal(await page.locator('.msg-like').isVisible(), false);
  await page.keyboard.type('谢谢');
  assert.equal(await page.inputValue('#input'), '谢谢', 'the focus went to the composer');
  const records = await rated();
  assert.deepEqual(
    records.map(({ kind, reason, note, text }: Record<string, unknown>) => [kind, reason, note, text]),
    [['dislike', '事实错误', '是 1.24', '1.42 米']],
  );
  assert.match(records[0].sessionId, /^session-/);
});

test('a copy that the browser refuses is not passed over', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  await say(page, '看代码', '```js\nstart(1);\n```');
  await status(page).getByText('已完成').waitFor();
  // Both ways to the clipboard are closed: the old command reports failure, the newer call
  // rejects. A page that ignored either result would claim a copy that was not made.
  await page.evaluate(`document.execCommand = () => false; navigator.clipboard.writeText = () => Promise.reject()`);
  const refusals = page.locator('.toast', { hasText: '复制失败：浏览器不允许写剪贴板' });
  // The index makes the second button wait for a second toast. Waiting for the first again would
  // succeed at once and prove nothing about that button.
  for (const [at, button] of ['.code-copy', '.msg.bot .msg-copy'].entries()) {
    await page.locator(button).press('Enter');
    await refusals.nth(at).waitFor();
  }
});

test('what a turn changed is compared line by line, with the way back to where one was', async (t) => {
  const client = await startPlainClient(t);
  const { workspace } = client.gateway;
  const before = Array.from({ length: 60 }, (_, line) => `第 ${line + 1} 行`);
  fs.mkdirSync(workspace, { recursive: true });
  fs.writeFileSync(path.join(workspace, '日志.md'), `${before.join('\n')}\n`);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const [file, place] = ['日志.md', (name: string) => path.join(workspace, name)];
  const edit = (line: number) => ({
    tool: 'edit',
    input: { file_path: place(file), old_string: `第 ${line} 行\n`, new_string: `水位 ${line}\n加一行\n` },
  });
  const write = { tool: 'write', input: { file_path: place('新.md'), content: '<b>新</b>\n' } };
  await say(page, '改日志', { tool: 'read', input: { file_path: place(file) } }, edit(3), edit(50), write, '改好了');
  await page.locator('.change-row', { hasText: '本轮改动 2 个文件' }).getByText('对比').press('Enter');
  const diff = page.getByRole('dialog', { name: '改动对比' });
  await diff.getByRole('option', { name: file }).click();
  await diff.getByText('第 1/2 处 · 2 处改动 · +4 −2').waitFor();
  assert.deepEqual(await diff.locator('.diff-hunk.current .diff-line.add').allTextContents(), ['3+水位 3', '4+加一行']);
  // Going back from the first place wraps round to the last, 2/2.
  await diff.getByText('上一处').click();
  await diff.getByText('第 2/2 处').waitFor();
  await diff.getByRole('option', { name: '新.md' }).click();
  // The tags must be seen as text. Were the content put in as markup, only 新 would be found.
  await diff.getByText('<b>新</b>').waitFor();
  await page.keyboard.press('Escape');
  await diff.waitFor({ state: 'detached' });
  assert.equal(await page.locator('.change-compare:focus').count(), 1);

  await page.reload();
  await page.locator('.msg-changes').press('Enter');
  await diff.getByText('第 1/').waitFor();
  // A turn that does not exist has to end in a message, and so does a call without any turn below.
  // The dialog must not stay empty.
  await page.evaluate(`DavudovDiff.openDiff({ turnId: '999' })`);
  await diff.getByText('改动列表读取失败（服务端不可达或会话已删除）。').waitFor();
  await page.evaluate(`DavudovDiff.openDiff()`);
  await diff.getByText('改动快照从 0.9.2 开始记录').waitFor();
});

test('a picture that was sent is seen whole, copied and saved', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  // Writing is needed for the copy button, reading for the test, which looks into the clipboard
  // afterwards.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  const buffer = Buffer.from(await page.evaluate<string>(DRAW_JPEG), 'base64');
  await page.setInputFiles('#fileInput', { name: '泵房.jpg', mimeType: 'image/jpeg', buffer });
  await say(page, '看看这张', '好');
  await status(page).getByText('已完成').waitFor();
  await page.locator('.att-image').click();
  const viewer = page.getByRole('dialog', { name: '泵房.jpg' });
  const picture = viewer.getByRole('img');
  const box = await picture.boundingBox();
  // The picture is drawn 400 px wide, so more than 300 rules out a small preview.
  assert.ok(box && box.width > 300, 'as large as it is');

  await viewer.getByRole('button', { name: '复制图片' }).click();
  const toast = (text: string) => page.locator('.toast', { hasText: text }).waitFor(); // which is read aloud as well
  await toast('图片已复制到剪贴板');
  // A JPEG went in, but PNG is the picture type that browsers accept for writing to the clipboard,
  // so the page has to convert it.
  const types = 'navigator.clipboard.read().then(([item]) => item.types.join())';
  assert.equal(await page.evaluate<string>(types), 'image/png');
  await viewer.getByRole('button', { name: '在文件夹显示' }).click();
  await toast('仅桌面客户端支持「在文件夹显示」');
  // The wait begins before the click and is awaited after it. Begun later, it could miss the
  // download.
  const saved = page.waitForEvent('download');
  await picture.click({ button: 'right' });
  await viewer.getByRole('menu').getByText('另存为…').click();
  assert.match((await saved).suggestedFilename(), /\.jpg$/);

  await picture.click({ button: 'right' });
  await page.keyboard.press('Escape');
  await viewer.getByRole('menu').waitFor({ state: 'detached' });
  assert.equal(await viewer.isVisible(), true, 'one press closes one thing');
  await page.keyboard.press('Escape');
  await viewer.waitFor({ state: 'detached' });
});

/** A picture as a camera sends it, in base64. */
const DRAW_JPEG = `(async () => {
  const canvas = new OffscreenCanvas(400, 300);
  canvas.getContext('2d').fillRect(0, 0, 200, 300);
  const picture = await canvas.convertToBlob({ type: 'image/jpeg' });
  return btoa(String.fromCharCode(...new Uint8Array(await picture.arrayBuffer())));
})()`;
