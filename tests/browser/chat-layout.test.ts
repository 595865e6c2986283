/*
 * Measures the chat page in a browser by boxes, window edges and scroll distance. A test starts
 * its client, opens the page and lets `say` send a message together with the script of what the
 * model does with it. `{ hang: true }` keeps a turn open, so that the running state can be
 * measured. A visible sign of the wanted state is awaited before measuring, because the layout
 * moves while a turn begins, ends or is restored.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { modelScript } from '../doubles/model.ts';
import { until } from '../support.ts';
import { openPage } from './browser.ts';
import { answers, say } from './chat-page.ts';
import { startClient } from './client.ts';

/**
 * `boundingBox` gives null for an element that is not visible. The `!` quiets the type checker
 * alone, so a hidden button ends the test with a TypeError where its box is read.
 */
const boxOf = async (page: Page, selector: string) => (await page.locator(selector).boundingBox())!;

test('the composer is as high while a turn runs, in a narrow window too, and its buttons stay at its end', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'), { viewport: { width: 670, height: 800 } });
  await page.locator('#attachCap').getByText('OCR').waitFor();
  const { height } = await boxOf(page, '#composerBox');
  await say(page, '开始', ['好', { hang: true }]);
  await answers(page).getByText('好').waitFor();
  const [box, stop, send] = [await boxOf(page, '#composerBox'), await boxOf(page, '#stop'), await boxOf(page, '#send')];
  assert.equal(box.height, height);
  // Equal tops put the two buttons in one row. The right edge of send must lie within 16 px of the
  // composer's: with a box from 20 to 620, it has to end beyond 604.
  assert.ok(send.y === stop.y && send.x + send.width > box.x + box.width - 16, JSON.stringify({ box, stop, send }));
});

test('a question, waiting messages, files and a long draft leave every button in reach', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'), { viewport: { width: 1000, height: 700 } });
  const options = Array.from({ length: 9 }, (_, n) => ({ label: `${n} 号站`, description: '两台水泵' }));
  await say(page, '开始', { tool: 'ask_user', input: { question: '哪些站？', options } });
  const confirm = page.getByRole('button', { name: '确认', exact: true });
  await confirm.waitFor();
  for (let n = 0; n < 5; n++) await say(page, `再看 ${n}`);
  const file = { name: '巡检.csv', mimeType: 'text/csv', buffer: Buffer.from('1') };
  await page.setInputFiles('#fileInput', Array(10).fill(file));
  await page.fill('#input', '很长的草稿\n'.repeat(30));
  // Comparing with a list of four also catches a bar that is missing or there twice, not just one
  // that is out of the window.
  const places = await page.evaluate(`[...document.querySelectorAll('.goal-bar, .ask-foot, .queue-head, #send')]
    .map((one) => one.getBoundingClientRect()).map(({ top, bottom }) => top >= 0 && bottom <= innerHeight)`);
  assert.deepEqual(places, [true, true, true, true]);
  const buttons = [confirm, page.locator('#stop'), page.locator('#send')];
  // A trial click waits until the button is visible, still and uncovered, but does not press it.
  // The question stays open and the turn runs on, so the same three can be tried again in the
  // small window.
  for (const button of buttons) await button.click({ trial: true });

  await page.setViewportSize({ width: 460, height: 312 }); // the frame of a laptop's window at 200 %
  for (const button of buttons) await button.click({ trial: true });
  await page.locator('#skillsBtn').click();
  await page.getByRole('heading', { name: /^本会话技能/ }).click({ trial: true });
});

test('the members of a team stand in columns, whatever is known of each', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  await say(page, '派两个', '好');
  await answers(page).getByText('好', { exact: true }).waitFor();
  await page.evaluate(`DavudovTeam.applyAgents(document.querySelector('.msg.bot'), [
    { agentId: 'one', name: '一', elapsedMs: 1500 },
    { agentId: 'two', name: '二' },
  ])`);
  const states = page.locator('.team-status');
  const ends = await states.evaluateAll((all) => all.map((state) => state.getBoundingClientRect().right));
  // Without the count, two missing elements would pass, as undefined equals undefined.
  assert.ok(ends.length === 2 && ends[0] === ends[1], `${ends}`);
});

test('who reads at the end sees what comes, in a running turn, at its end and after a reload', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  // Less than 2 px below the view counts as the end, since `scrollTop` may be a fraction: a list
  // 3000 high, with 600 in view and scrolled to 2399.5, has 0.5 left.
  const isAtEnd = () =>
    page.locator('#msgs').evaluate((list) => list.scrollHeight - list.scrollTop - list.clientHeight < 2);
  await page.keyboard.press('Alt+4'); // the long answer stays
  await say(
    page,
    '说',
    [
      { text: '一段。\n\n', times: 30 },
      { tool: 'ls', input: { path: '.' } },
    ],
    '好',
  );
  await page.locator('#stop').waitFor({ state: 'hidden' });
  await page.reload();
  await page.locator('.run-line.restore').waitFor();
  await until('the end, after a reload', isAtEnd);

  await page.locator('#stop').waitFor({ state: 'hidden' });
  // The member finds this script in its own prompt and hangs on it, so the turn is still running
  // when the scroll position is read.
  const prompt = modelScript([{ hang: true }]);
  await say(page, '派一个', { tool: 'subagent', input: { description: '一号站', prompt } }, [{ hang: true }]);
  await page.locator('.team-member').waitFor();
  await until('the end, in a running turn', isAtEnd);
  await page.locator('#stop').click();
  await page.getByRole('button', { name: '继续这一轮' }).waitFor();
  await until('the end, after the turn was stopped', isAtEnd);
});

test('a conversation that takes its time to arrive says so', async (t) => {
  const client = await startClient(t);
  // The route can be set only on a page that exists, and must be there before the chat asks for
  // its session. That is why another page is opened first.
  const page = await openPage(t, client.page('help.html'));
  const held = Promise.withResolvers<void>();
  await page.route('**/sessions/session-12345678', (route) => held.promise.then(() => route.continue()));
  await page.goto(client.page('chat.html?session=session-12345678'));
  const waiting = page.getByText('正在读取对话…');
  await waiting.waitFor();
  held.resolve();
  await page.locator('#msgs > .msg').waitFor();
  assert.equal(await waiting.count(), 0);
});
