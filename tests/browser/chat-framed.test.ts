/*
 * Tests the chat inside the shell, where it runs in the frame #frame beside the list of sessions.
 * Locators made through the frame are looked up again on each use, so they still work after a
 * reload or a change of session. Keys sent with page.keyboard go to whatever has the focus, in the
 * shell or in the frame, and the tests use this to prove where the focus is.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openPage } from './browser.ts';
import { answers, questions, say, status } from './chat-page.ts';
import { startClient } from './client.ts';

const asking = { tool: 'ask_user', input: { question: '接着数？', options: [{ label: '数' }, { label: '不数' }] } };

test('a question waits for its answer over a reload, and the turn goes on with it', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('shell.html'), { viewport: { width: 900, height: 800 } });
  const chat = page.frameLocator('#frame');
  const panel = chat.getByRole('dialog', { name: '需要你确认' });
  // The first list ends in the question, which holds the turn open. The second is what the model
  // says once it has the answer.
  await say(chat, '数数', ['一、二、', asking], ['三、四']);
  await panel.waitFor();
  await page.reload();
  await panel.getByText('接着数？').waitFor();
  assert.equal(await status(chat).innerText(), '等你回答…');
  // The 2 chooses an option from the empty composer, and the words typed next land in the card's
  // field as an addition to it.
  await chat.locator('#input').press('2');
  await page.keyboard.type('只数到四');
  await page.keyboard.press('Enter');
  await status(chat).getByText('已完成').waitFor();
  assert.match(await answers(chat).innerText(), /^一、二、\s*三、四$/);
  assert.deepEqual(await chat.locator('.ask-notice').allInnerTexts(), ['你的选择：2) 不数；补充：只数到四']);
  // The last request to the model must carry the words, which proves that the answer got beyond
  // the page.
  assert.match(JSON.stringify(client.model.requests.at(-1)?.body.messages), /tool_result.*只数到四/);
  await page.keyboard.type('好');
  assert.equal(await chat.locator('#input').inputValue(), '好', 'the focus went back to the composer');
});

test('sessions and folders are switched beside a running turn, which takes no focus when it ends', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('shell.html'));
  await page.evaluate(`davudovPrefs.setLang('en')`);
  const chat = page.frameLocator('#frame');
  const row = (title: string) => page.locator('.session', { hasText: title });
  await say(chat, '水泵', '两台水泵');
  await answers(chat).getByText('两台水泵').waitFor();
  await page.locator('#newFolder').click();
  await page.keyboard.type('巡检');
  await page.keyboard.press('Enter');
  await page.locator('.folder').waitFor(); // the list is drawn anew with it, which would end a drag
  await row('水泵').dragTo(page.locator('.folder', { hasText: '巡检' }));
  await page.locator('#newChat').click();
  await chat.locator('.empty-state').waitFor();

  await say(chat, '风机', ['开始', asking], '停了');
  await chat.getByRole('dialog').waitFor();
  // The turn of 风机 is still waiting for its answer here, and goes on doing so while another
  // session is shown.
  await page.locator('.folder .session', { hasText: '水泵' }).click();
  await answers(chat).getByText('两台水泵').waitFor();
  assert.equal(await chat.getByRole('dialog').count(), 0, 'the question belongs to the other session');
  await row('风机').click();
  await chat.getByRole('dialog').getByText('跳过').click();
  // The focus is moved while the turn finishes. If its end took the focus to the composer, the
  // word typed below would go there.
  await page.locator('#sessSearch').focus();
  await status(chat).getByText('已完成').waitFor();
  await page.keyboard.type('wind');
  assert.equal(await page.inputValue('#sessSearch'), 'wind');
  assert.match(await questions(chat).last().innerText(), /^风机/);
});

test('the results stand beside the chat in a window of the usual width, and leave a narrow one to it', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('shell.html'));
  const chat = page.frameLocator('#frame');
  const dock = chat.locator('#side');
  await dock.waitFor();
  const [send, beside] = [await chat.locator('#send').boundingBox(), await dock.boundingBox()];
  // The right edge of the button must lie left of the dock: a button at 700 that is 40 wide needs
  // a dock that starts beyond 740.
  assert.ok(send!.x + send!.width < beside!.x, 'the button to send is not covered');
  await page.setViewportSize({ width: 1100, height: 800 });
  await dock.waitFor({ state: 'hidden' });
});
