/*
 * Checks that the choices made in the composer (mode, plugins, plan, skills) reach the gateway and
 * stay where they belong. What a turn asked for is read from the body of its `/chat/stream`
 * request, and what is remembered is seen in localStorage or after a reload. Choices made in a new
 * chat are kept apart from those of a session, and pass to the session with its first message.
 * Listeners and routes have to be in place before the page or the turn that they watch.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TurnRequest } from '#contracts/chat';
import { until } from '#tests/support';
import { openPage } from './browser.ts';
import { answers, say, status } from './chat-page.ts';
import { startClient, startPlainClient } from './client.ts';

/**
 * 24 characters, 20 times, make 480. It holds no markdown, so the text shown can be compared with
 * it character by character.
 */
const REPORT = '三号泵运行平稳，水位、压力和温度都在正常范围内。'.repeat(20);

test('a long answer stays whole in the mode that allows it, and the mode stays with its session', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const label = page.locator('#modeLabel');
  // The key is a session id, or `new` for a chat that has no session yet. A key that was not
  // stored gives null.
  const keptMode = (key: string) => page.evaluate(`localStorage.getItem('davudov.mode.${key}')`);
  await until('the usual mode', async () => (await keptMode('new')) === 'standard'); // its name stands there before
  assert.equal(await label.innerText(), '标准');
  await page.click('#modeBtn');
  await page.getByRole('option', { name: /^方案\s*结构化长答/ }).click();
  assert.equal(await page.locator('#modeMenu').isVisible(), false);
  assert.equal(await label.innerText(), '方案');

  await say(page, '写份报告', REPORT);
  await status(page).getByText('已完成').waitFor();
  assert.equal(await answers(page).innerText(), REPORT);
  assert.equal(client.model.requests.length, 1, 'nobody shortened it');
  const session = new URL(page.url()).searchParams.get('session')!;
  // The first message moves the choice from `new` to the session. If it stayed under `new`, the
  // next new chat would start with 方案 instead of 标准, which is looked at again further down.
  assert.deepEqual([await keptMode(session), await keptMode('new')], ['plan', null]);

  await page.reload();
  await answers(page).waitFor();
  assert.equal(await label.innerText(), '方案');
  await page.click('#modeBtn');
  // The menu is open at this point: the shortcut has to choose the mode and close the menu as
  // well.
  await page.keyboard.press('Alt+2');
  assert.equal(await label.innerText(), '极简');
  assert.equal(await page.locator('#modeMenu').isVisible(), false);
  await page.goto(client.page('chat.html?new=1'));
  assert.equal(await label.innerText(), '标准');
  await page.goto(client.page(`chat.html?session=${session}`));
  await label.getByText('极简').waitFor();
});

test('a session has plugins of its own until it follows the settings again', async (t) => {
  const client = await startClient(t);
  // A blank page comes first, so that the listener and the aborting route are there before the
  // chat page makes its first request.
  const page = await openPage(t, 'about:blank');
  const turns: TurnRequest[] = [];
  page.on('request', (request) => {
    if (request.url().endsWith('/chat/stream')) turns.push(request.postDataJSON());
  });
  const label = page.locator('#sessPlugLabel');
  await page.route('**/plugins', (route) => route.abort(), { times: 1 }); // the gateway still starts
  await page.goto(client.page('chat.html?new=1'));
  await label.getByText('插件 0').waitFor();
  await page.click('#sessPlugBtn');
  const hint = page.locator('#sessPlugHint');
  const { items } = (await client.gateway.get('/plugins')).body.data;
  const enabled = items.filter((plugin: { enabled: boolean }) => plugin.enabled).map(({ id }: { id: string }) => id);
  // The first list was refused and the label said 0. The real count has to come without a reload;
  // the gateway's own list tells what it should be.
  await label.getByText(`插件 ${enabled.length}`).waitFor();
  assert.equal(await hint.innerText(), '跟随全局');
  const first = page.locator('#sessPlugList input:checked').first();
  await first.uncheck();
  assert.equal(await hint.innerText(), '仅本会话');
  assert.equal(await label.innerText(), `插件 ${enabled.length - 1}`);
  await page.keyboard.press('Escape');
  assert.equal(await page.locator('#sessPlugPanel').isVisible(), false);
  // Escape gives the focus back to the button, and the Enter that follows relies on it to open the
  // panel again.
  assert.equal(await page.locator('#sessPlugBtn:focus').count(), 1);
  await page.keyboard.press('Enter');
  await page.locator('#sessPlugReset').press('Tab');
  assert.equal(await page.locator('#sessPlugPanel').isVisible(), false, 'it does not stay over what has the focus now');
  await say(page, '你好', '好');
  await status(page).getByText('已完成').waitFor();

  await page.reload();
  await page.click('#sessPlugBtn');
  assert.equal(await hint.innerText(), '仅本会话');
  await page.click('#sessPlugReset');
  assert.equal(await hint.innerText(), '跟随全局');
  await page.click('#input');
  assert.equal(await page.locator('#sessPlugPanel').isVisible(), false);
  await say(page, '再说', '好的');
  await answers(page).getByText('好的').waitFor();
  // A session with plugins of its own sends their list, one shorter than the settings after the
  // uncheck. One that follows the settings sends no list at all, so undefined is expected here and
  // not the full list.
  assert.deepEqual(
    turns.map(({ plugins }) => plugins?.length),
    [enabled.length - 1, undefined],
  );
  assert.deepEqual(
    turns[0]!.plugins!.filter((id) => !enabled.includes(id)),
    [],
  );

  // Puts a plugin that does not exist into the session's own list, as if it had been removed
  // since. The page reads the list when it loads, hence the reload before the message.
  await page.evaluate(`localStorage.setItem('davudov.plugins.' + localStorage.getItem('davudov.session'), '["gone"]')`);
  await page.reload();
  await say(page, '还在吗', '在');
  await page.locator('.msg-notice', { hasText: '再点「恢复全局」' }).waitFor();
});

test('each tab sends what its composer shows', async (t) => {
  const client = await startPlainClient(t);
  const turns: TurnRequest[] = [];
  const first = await openPage(t, client.page('chat.html?new=1'));
  // Listening on the context catches the requests of both tabs in one list, in the order they were
  // sent.
  first.context().on('request', (request) => {
    if (request.url().endsWith('/chat/stream')) turns.push(request.postDataJSON());
  });
  await first.keyboard.press('Alt+4');
  await first.click('#skillsBtn');
  await first.locator('#skillsListBox input[value=cs-app]').uncheck();
  const second = await first.context().newPage();
  await second.goto(client.page('chat.html?new=1'));
  // Mode and skills were chosen before the second tab was opened, so it can read them while
  // loading. The plan switch is pressed afterwards and must reach the open tab by itself.
  await first.click('#planChip');
  const planFirst = second.locator('#planChip[aria-pressed=true]');
  await planFirst.waitFor();

  await say(first, '一号', '1. 看一号');
  await status(first).getByText('计划已出').waitFor();
  assert.equal(await planFirst.count(), 1, 'the other session has gone, and its choices with it');
  await say(second, '二号', '1. 看二号');
  await status(second).getByText('计划已出').waitFor();
  const asked = turns.map(({ plan, mode, skills }) => ({ plan, mode, skills }));
  assert.deepEqual(asked, Array(2).fill({ plan: true, mode: 'build', skills: [] }));

  await second.goto(first.url());
  // Now both tabs show one session. Switching the plan off in the second must change the send
  // button of the first, and the first then sends no `plan` at all.
  await planFirst.click();
  await first.locator('#send').getByText('发送', { exact: true }).waitFor();
  await say(first, '三号', '看过了');
  await answers(first).getByText('看过了').waitFor();
  assert.equal(turns.at(-1)?.plan, undefined);
  await first.reload();
  assert.equal(await first.locator('#planChip').getAttribute('aria-pressed'), 'false');
});
