import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { type ModelStep, modelScript } from '../doubles/model.ts';
import { until } from '../support.ts';
import { openPage } from './browser.ts';
import { startClient } from './client.ts';

const answers = (page: Page) => page.locator('#msgs > .msg.bot .body');
const status = (page: Page) => page.locator('#msgs > .msg.bot .run-text').last();

/** Sends a message; `answers` says what the model does with it. */
async function say(page: Page, text: string, ...answers: (ModelStep | ModelStep[])[]): Promise<void> {
  await page.fill('#input', answers.length ? `${text} ${modelScript(...answers)}` : text);
  await page.press('#input', 'Enter');
}

test('a new chat streams its answer, writes a file and is still there tomorrow', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('chat.html?new=1&embed=1'));
  const written = { tool: 'write', input: { file_path: '水泵.md', content: '# 水泵\n两台' } };
  await say(page, '写一份水泵说明', written, ['写好了：', '**两台水泵**']);
  await status(page).getByText('已完成').waitFor();
  assert.equal(await answers(page).locator('strong').innerText(), '两台水泵');
  assert.match(await page.locator('.msg.bot .meta').innerText(), /^执行了 1 步/);
  assert.equal(fs.readFileSync(path.join(client.gateway.workspace, '水泵.md'), 'utf8'), '# 水泵\n两台');
  assert.match(page.url(), /session=session-/);
  assert.doesNotMatch(page.url(), /new=1/);

  await page.reload();
  await answers(page).getByText('写好了').waitFor();
  assert.equal(await page.locator('.msg.user').count(), 1);
  assert.match(await page.locator('.history-divider').innerText(), /以上 2 条为历史记录/);
});

test('messages wait their turn, can be put first, and are neither lost nor sent twice', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  await say(page, '第一条', ['开始', { wait: 1500 }, '结束']);
  await answers(page).getByText('开始').waitFor();
  for (const text of ['第二条', '第三条']) await say(page, text);
  const rows = page.locator('.queue-item');
  assert.deepEqual(await rows.locator('.queue-text').allInnerTexts(), ['第二条', '第三条']);
  await rows.last().getByText('插队').click();
  assert.deepEqual(await rows.locator('.queue-text').allInnerTexts(), ['第三条', '第二条']);
  await page.locator('#queueTray').waitFor({ state: 'hidden' });
  await answers(page).nth(2).getByText('第二条').waitFor();
  const questions = await page.locator('.msg.user .body').allInnerTexts();
  assert.deepEqual(
    questions.map((text) => text.slice(0, 3)),
    ['第一条', '第三条', '第二条'],
  );
});

test('a page that is loaded anew takes up the running turn without losing or repeating text', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const pieces = Array.from({ length: 12 }, (_, n) => [`${n}、`, { wait: 150 }]).flat();
  await say(page, '数数', pieces);
  await answers(page).getByText('2、').waitFor();
  await page.reload();
  await status(page).getByText('已完成').waitFor();
  assert.equal(await answers(page).last().innerText(), '0、1、2、3、4、5、6、7、8、9、10、11、');
  assert.equal(await answers(page).count(), 1);
});

test('a stopped turn can be carried on, a failed one sent again', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  await say(page, '写长文', ['第一段', { hang: true }]);
  await answers(page).getByText('第一段').waitFor();
  await page.click('#stop');
  await status(page).getByText('已停止').waitFor();
  await page.locator('.msg-continue').click();
  const second = await until('the turn that goes on', () => client.model.requests[1]);
  assert.match(JSON.stringify(second.body.messages.at(-1)), /上一轮被用户停止.*第一段/);
  assert.equal(await page.locator('.msg.user .body').last().innerText(), '继续这一轮');
  await page.click('#stop');
  await status(page).getByText('已停止').waitFor();

  await say(page, '出错', [{ error: 401, times: 1, message: 'invalid api key' }, '好了']);
  await status(page).getByText('执行失败').waitFor();
  await page.locator('.msg-retry').click();
  await answers(page).last().getByText('好了').waitFor();
  assert.equal(await page.locator('.msg.user .body').count(), 3);
});

test('a question from the address is asked once', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page(`chat.html?new=1&q=${encodeURIComponent('你好')}`));
  await answers(page).getByText('你好').waitFor();
  assert.doesNotMatch(page.url(), /[?&]q=/);
  await page.reload();
  await page.locator('.history-divider').waitFor();
  assert.equal(await page.locator('.msg.user').count(), 1);
});
