/*
 * Sets up the model through the client's own page and checks each step against the gateway, either
 * in its file on disk or in its answer. The vendor is a small local server, or an address that the
 * tests don't serve. Between them the tests cover saving and clearing a key, a first reading that
 * fails, and a key from the environment that takes over when the saved one goes.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { serve, until } from '../support.ts';
import { openPage } from './browser.ts';
import { startClient } from './client.ts';

const VENDOR_MODELS = { data: [{ id: 'deepseek-flash' }, { id: 'own-large' }] };

test('the model, its key and its address are set on one card, which never shows the key', async (t) => {
  // The answer is good for this exact key alone, so the connection test below also proves that the
  // spaces typed around it were cut off. The two ids are the two models the page counts.
  const vendor = await serve(t, (req, res) => {
    res.statusCode = req.headers.authorization === 'Bearer sk-abcdefgh1234' ? 200 : 401;
    res.end(JSON.stringify(VENDOR_MODELS));
  });
  const client = await startClient(t, { DEEPSEEK_API_KEY: '', MODEL_VENDOR_BASE: vendor });
  // Reads the file anew at each call, so it shows what is saved at that moment.
  const stored = () => JSON.parse(fs.readFileSync(path.join(client.gateway.install, 'config/model.json'), 'utf8'));
  const page = await openPage(t, client.page('shell.html?view=model'));
  const card = page.frameLocator('#frame');
  const says = (text: string) => card.locator('#cfgMsg').getByText(text, { exact: true }).waitFor();
  await card.getByText('还没配置模型密钥').waitFor();
  await page.locator('#statText').getByText('未就绪').waitFor();
  await card.getByText('测试连接', { exact: true }).click();
  await says('连接失败：no_api_key');

  await card.locator('#apiKey').fill('  sk-abcdefgh1234 ');
  await card.locator('#stallSec').fill('');
  // Neither the blank limit nor the zero is kept: after saving, the fields show 120 and 3.
  await card.locator('#retries').fill('0');
  await card.getByText('保存', { exact: true }).click();
  await says('已保存，下一次对话生效');
  await page.locator('#statText').getByText('就绪 ·').waitFor();
  // The hint gives away the first and last four characters, and the field itself is empty again.
  await card.getByPlaceholder('已保存：sk-a****1234（留空不改）').waitFor();
  assert.equal(await card.locator('#apiKey').inputValue(), '');
  assert.deepEqual(
    [await card.locator('#stallSec').inputValue(), await card.locator('#retries').inputValue()],
    ['120', '3'],
  );
  await card.getByText('测试连接', { exact: true }).click();
  await says('连接正常，可用模型 2 个');

  await card.locator('#baseUrl').fill('http://127.0.0.1:1/anthropic');
  // Choosing a model saves it at once, without the button, while the address typed just before is
  // still unsaved and must survive that.
  await card.locator('#modelSel').selectOption('own-large');
  await says('模型已保存，下次对话生效');
  await page.locator('#toolbarModel').getByText('own-large').waitFor({ state: 'attached' });
  assert.equal(
    await card.locator('#baseUrl').inputValue(),
    'http://127.0.0.1:1/anthropic',
    'what is not saved yet stays',
  );
  await card.getByText('保存', { exact: true }).click();
  // The key field is empty during this save, so the next check shows that an empty field doesn't
  // overwrite the key.
  await until('the address is stored', () => stored().baseUrl === 'http://127.0.0.1:1/anthropic');
  assert.deepEqual([stored().apiKey, stored().model], ['sk-abcdefgh1234', 'own-large'], 'an empty field keeps the key');

  await card.getByText('清除密钥').click();
  // Backing out of the question has to leave the key in the file.
  await card.getByRole('dialog').getByText('取消').click();
  assert.equal(stored().apiKey, 'sk-abcdefgh1234');
  await card.getByText('清除密钥').click();
  await card.getByRole('dialog').getByRole('button', { name: '清除' }).click();
  await says('本机保存的 Key 已清除，当前未配置 Key');
  await card.getByText('还没配置模型密钥').waitFor();
});

test('a key that is saved after a failed reading leaves the other settings alone', async (t) => {
  const client = await startClient(t, { DEEPSEEK_API_KEY: '', MODEL_VENDOR_BASE: 'http://127.0.0.1:1' });
  // Values unlike the 120 and 3 the form falls back to, so a save that wrote the form's own values
  // over them would show.
  const own = { provider: 'custom', baseUrl: 'http://127.0.0.1:1/anthropic', stallSeconds: 600, retries: 5 };
  await client.gateway.send('POST', '/config/runtime', own);
  const page = await openPage(t, client.page('help.html'));
  const broken = { status: 500, json: { code: 4500, message: '磁盘忙' } };
  // Fails one reading and lets later requests through. It is set up on another page so that it is
  // there before the model page asks for the first time.
  await page.route('**/config/runtime', (route) => route.fulfill(broken), { times: 1 });
  await page.goto(client.page('model.html'));
  await page.getByText('读取模型配置失败：磁盘忙').waitFor();
  await page.locator('#apiKey').fill('sk-abcdefgh1234');
  await page.getByText('保存', { exact: true }).click();
  await page.getByText('已保存，下一次对话生效').waitFor();
  await page.getByPlaceholder('已保存：sk-a****1234（留空不改）').waitFor();
  // Compares the members of own and ignores the rest, such as the key just added.
  assert.partialDeepStrictEqual((await client.gateway.get('/config/runtime')).body.data, own);
  assert.equal(await page.locator('#retries').inputValue(), '5');
});

test('a key from the environment, a model of its own and a gateway that is away', async (t) => {
  const client = await startClient(t, { DEEPSEEK_API_KEY: 'sk-environment', MODEL_VENDOR_BASE: 'http://127.0.0.1:1' });
  await client.gateway.send('POST', '/config/runtime', { model: 'station-7b', apiKey: 'short' });
  const page = await openPage(t, client.page('model.html'));
  await page.getByText('密钥已配置').waitFor();
  // The vendor can't be asked for its list here, and still the saved model has to be on offer and
  // chosen.
  assert.equal(await page.locator('#modelSel').inputValue(), 'station-7b');
  // A key of five characters is masked entirely, since first and last four would show all of it.
  await page.getByPlaceholder('已保存：****（留空不改）').waitFor();
  await page.getByText('清除密钥').click();
  await page.getByRole('dialog').getByRole('button', { name: '清除' }).click();
  await page.getByText('本机保存的 Key 已清除；当前仍从 环境变量 读取').waitFor();
  await page.getByText('来源：环境变量 DEEPSEEK_API_KEY').waitFor();
  await client.gateway.kill();
  await page.getByText('刷新').click();
  await page.getByText('读取模型配置失败：本机服务未响应').waitFor();
});
