/*
 * Runs whole turns on the chat page and checks what is left when one ends: the open preview, the
 * reason of a failure, and what is read aloud. Each test starts its own client, and say passes
 * along the answers its model is to give. A held step stops an answer until the test releases it
 * by name, which lets the page be checked in the middle of a turn.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { tempDir, until } from '../support.ts';
import { listen } from './accessibility.ts';
import { openPage } from './browser.ts';
import { answers, say, status } from './chat-page.ts';
import { startPlainClient } from './client.ts';

test('an open preview stays with its file when the turn ends and numbers its files anew', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const write = (name: string) => ({ tool: 'write', input: { file_path: name, content: `# ${name}` } });
  const present = { tool: 'present', input: { files: ['two.md'] } };
  await say(page, '写两份', write('one.md'), write('two.md'), [{ held: 'previewed' }, present], '好了');
  await page.getByLabel('预览 one.md').click();
  const preview = page.getByRole('dialog', { name: 'one.md' });
  await preview.locator('.art-body').getByText('one.md').waitFor();
  const download = preview.getByText('下载');
  const before = await download.getAttribute('href');
  client.model.release('previewed');
  await status(page).getByText('已完成').waitFor();
  // The address changes with the new numbers, so keeping the old one could lead to another file.
  // Fetching the new one proves that it still gives one.md.
  const after = await download.getAttribute('href');
  assert.notEqual(after, before);
  assert.equal(await (await fetch(after!)).text(), '# one.md');
});

test('a failure that no words are known for keeps its reason until the page is left', async (t) => {
  const agent = path.join(tempDir(t), 'agent.mjs');
  // This agent fails at once, so the message is built from its exit code and what it wrote to
  // stderr. Only the code may go into localStorage; the text of stderr is for the open page.
  fs.writeFileSync(agent, 'process.stderr.write("the disk is full\\n"); process.exit(1);');
  const client = await startPlainClient(t, { DAVUDOV_DSH_BIN: agent });
  const page = await openPage(t, client.page('chat.html?new=1'));
  await say(page, '你好');
  await status(page).getByText('执行失败').waitFor();
  assert.equal(await page.locator('.msg.bot .meta').innerText(), '✗ 执行失败：exit_1 —— the disk is full');
  const kept = await page.evaluate(() => Object.values(localStorage).join());
  assert.ok(kept.includes('执行失败：exit_1') && !kept.includes('the disk is full'), kept);
});

test('an answer is read aloud once, when it is whole, and a loaded conversation is not', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  // Listening starts before the first question, so that nothing read early is missed.
  const read = await listen(page);
  await say(page, '水泵？', [{ text: '泵在运行。', times: 20 }, { held: 'half' }, { text: '都好。', times: 20 }]);
  await answers(page).getByText('泵在运行。').waitFor();
  assert.deepEqual(await read(), []);
  client.model.release('half');
  await until('the answer', async () => (await read()).length > 0);
  await say(page, '风机？', { error: 401 });
  await until('the failure', async () => (await read()).length > 1);
  const why = await page.locator('.msg.bot .meta').last().innerText();
  // Exactly two entries: forty sentences as one piece, though they came in two parts, and the line
  // of the failure.
  assert.deepEqual(await read(), ['泵在运行。'.repeat(20) + '都好。'.repeat(20), why]);

  await page.reload();
  // The divider shows that the old messages are drawn; checking sooner could pass on an empty
  // page.
  await page.locator('.history-divider').waitFor();
  assert.ok(!(await read()).join().includes('泵在运行'));
});
