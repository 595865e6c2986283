/*
 * Drives three diagnostic pages in a browser against a gateway that is started anew for each test.
 * Each test first checks what the page shows while the gateway answers, then kills the gateway and
 * checks what is left on screen. The kill has to come last, because nothing here starts the
 * gateway again.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { zstdCompressSync } from 'node:zlib';
import { openPage } from './browser.ts';
import { startClient } from './client.ts';

test('the usage page adds up tokens by day and by model', async (t) => {
  const client = await startClient(t);
  const session = path.join(client.gateway.install, 'dsh-home/sessions/--work--/session-1/session.v1.jsonl.zstd');
  const answer = (model: string, inputTokens: number) => {
    const usage = { inputTokens, outputTokens: 0, totalTokens: inputTokens };
    const event = { type: 'assistant/message', time: Date.now(), data: { message: { model }, usage } };
    return zstdCompressSync(`${JSON.stringify(event)}\n`);
  };
  fs.mkdirSync(path.dirname(session), { recursive: true });
  // Each event is a complete zstd frame of its own, so a reader that stops after the first frame
  // would miss the larger count. Together they hold 700 + 2,499,300 = 2,500,000 tokens, shown as
  // 2.50M; spread over 7 days that is 357,142, shown as 357.1k.
  fs.writeFileSync(session, Buffer.concat([answer('station-7b', 700), answer('<b>large</b>', 2_499_300)]));

  const page = await openPage(t, client.page('usage.html'));
  await page.locator('#badge').getByText('近 30 天').waitFor();
  await page.locator('#days').selectOption('7');
  // The reads below take the page as it stands, so the new range must be on screen first.
  await page.locator('#badge').getByText('近 7 天').waitFor();
  assert.deepEqual(await page.locator('.stat-tiles strong').allInnerTexts(), ['0', '2.50M', '2.50', '357.1k']);
  const bars = page.locator('.bars > span');
  assert.equal(await bars.count(), 7);
  assert.equal(await page.locator('.bars .none').count(), 6, 'days without use draw nothing');
  assert.match((await bars.last().getAttribute('data-tip'))!, / · 2.50M tok · 0 次$/);
  // The markup in the model name has to come out as plain text, and the larger use is listed first
  // although it was written last.
  assert.deepEqual(await page.locator('tbody td:first-child').allInnerTexts(), ['<b>large</b>', 'station-7b']);

  await client.gateway.kill();
  await page.getByText('刷新').click();
  await page.getByText('加载失败').waitFor();
  assert.equal(await bars.count(), 7, 'the last figures stay');
});

test('the acceptance report is shown and saved as it was generated', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('report.html'));
  await page.locator('#text').getByText('# Tarnello 验收报告').waitFor();
  const text = (await page.locator('#text').textContent())!;
  // Spreading the string counts code points, where length alone would count UTF-16 units.
  assert.equal(await page.locator('#badge').innerText(), `近 7 天 · ${[...text].length} 字符`);
  // Listening starts before the click, or a quick download could be missed.
  const download = page.waitForEvent('download');
  await page.getByText('下载 Markdown').click();
  const file = await download;
  assert.match(file.suggestedFilename(), /^davudov-acceptance-\d{4}-\d\d-\d\d\.md$/);
  assert.equal(fs.readFileSync(await file.path(), 'utf8'), text);

  await client.gateway.kill();
  await page.locator('#days').selectOption('90');
  await page.getByText('本机服务未响应').waitFor();
  assert.equal(await page.getByText('下载 Markdown').isDisabled(), true);
});

test('the self-check names what is wrong and can be handed on as text', async (t) => {
  const client = await startClient(t, { DEEPSEEK_API_KEY: '' });
  const page = await openPage(t, client.page('shell.html?view=selfcheck'));
  const check = page.frameLocator('#frame');
  await check.getByText('存在阻断项').waitFor();
  await check.getByText(/^共 7 项 · 通过 \d · 提示 \d · 阻断 1$/).waitFor();
  assert.deepEqual(
    await check.getByRole('row').filter({ hasText: '模型与密钥' }).getByRole('img').getAttribute('aria-label'),
    '提示',
  );
  // The stub goes into the frame's navigator, but its function is created in the outer page, so
  // the copied text lands on the outer window, where it is read back below.
  await page.evaluate(`Object.defineProperty(document.querySelector('#frame').contentWindow.navigator, 'clipboard', {
    value: { writeText: async (text) => { window.copied = text; } },
  })`);
  await check.getByText('复制结果').click();
  await check.getByText('已复制结果').waitFor();
  const [head, ...lines] = (await page.evaluate<string>('copied')).split('\n');
  assert.match(head!, /^Tarnello 自检 \d{4}-\d\d-\d\d \d\d:\d\d · 存在阻断项$/);
  assert.match(
    lines.join('\n'),
    /^✓ 本地服务：.*\n(.*\n)*✗ 能力调用（设备清单）：.*（.*）\n! 模型与密钥：没有可用的 API Key（.*）/,
  );

  await client.gateway.kill();
  await check.getByText('重新检测').click();
  await check.getByText('本机服务未响应').waitFor();
});
