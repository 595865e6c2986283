import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openPage } from './browser.ts';
import { answers, say, status } from './chat-page.ts';
import { startClient } from './client.ts';

test('an answer is rated once, whatever the clicks and the gateway do', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const rated = async () => (await client.gateway.get('/feedback')).body.data?.items ?? [];
  const toast = (text: string) => page.locator('.toast', { hasText: text }).waitFor();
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
  await page.route('**/feedback', (route) => route.abort());
  await menu.getByText('提交').click();
  await toast('反馈失败：网络不可用，稍后再试');
  await page.unroute('**/feedback');
  await menu.getByText('提交').dblclick();
  await toast('已记录反馈，谢谢');
  await menu.waitFor({ state: 'detached' });
  assert.equal(await page.locator('.msg-dislike').innerText(), '已反馈');
  assert.equal(await page.locator('.msg-like').isVisible(), false);
  const records = await rated();
  assert.deepEqual(
    records.map(({ kind, reason, note, text }: Record<string, unknown>) => [kind, reason, note, text]),
    [['dislike', '事实错误', '是 1.24', '1.42 米']],
  );
  assert.match(records[0].sessionId, /^session-/);
});
