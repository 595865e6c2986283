/*
 * Takes the larger jobs of the chat page through whole sessions: plans, goals that run in rounds,
 * teams of subagents, execution traces and notices. The script of the model travels in a message,
 * usually the first; later turns carry none and take the next answers from it, so the order of
 * answers is the order of requests. `held` steps stop a turn until the test calls `release`, which
 * gives time to queue, edit, cancel or reload in between. Results are checked on the page, in the
 * requests the model got, and in files on disk.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { type ModelStep, modelScript } from '../doubles/model.ts';
import { until } from '../support.ts';
import { openPage } from './browser.ts';
import { answers, type Chat, questions, say, status, UNDER_WAY } from './chat-page.ts';
import { startClient, startPlainClient } from './client.ts';

/**
 * An answer that ends with the line by which a goal is judged: `false` asks for another round,
 * `true` ends the goal.
 */
const verdict = (done: boolean) => `又做了一些。\n目标状态：{"done":${done},"reason":"见上"}`;
/**
 * The exact name matters, since labels contain one another: 改 is part of 改一改, and 继续 of 继续这一轮.
 */
const button = (chat: Chat, name: string) => chat.getByRole('button', { name, exact: true });

test('a plan is read, changed and carried out', async (t) => {
  const client = await startClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const write = { tool: 'write', input: { file_path: '报告.md', content: '# 报告' } };
  await page.click('#planChip');
  assert.equal(await page.locator('#send').innerText(), '出计划');
  // One script serves the whole session: the first plan, the changed plan, then the tool call and
  // the closing words once the plan is carried out. The messages sent later bring no answers of
  // their own.
  await say(page, '做报告', '1. 读数据\n2. 写报告', '1. 写短报告', write, '写好了');
  await page.click('#planChip');
  assert.equal(await page.locator('#send').innerText(), '发送');
  await button(page, '改一改').click(); // it promises that this gives a plan again
  assert.equal(await page.inputValue('#input'), '1. 读数据\n2. 写报告');
  await page.fill('#input', '只要短的');
  await page.keyboard.press('Enter');
  const plans = page.locator('.plan-card');
  await plans.last().getByText('写短报告').waitFor();
  // Planning must not be able to act, so both requests go out without tools. The file that the
  // script would write is not there yet either.
  assert.deepEqual(
    client.model.requests.map(({ body }) => body.tools?.length ?? 0),
    [0, 0],
    'a plan is made without any tool',
  );
  assert.equal(fs.existsSync(path.join(client.gateway.workspace, '报告.md')), false);

  await button(page, '按此执行').last().click();
  await answers(page).last().getByText('写好了').waitFor();
  assert.equal(await questions(page).last().innerText(), '按上面的计划执行');
  // The question on the page is a short fixed sentence. The third request has to carry the text of
  // the plan itself, in its changed form, or the model would not know what to carry out.
  assert.match(JSON.stringify(client.model.requests[2]?.body.messages.at(-1)), /1\. 写短报告/);
  assert.equal(fs.readFileSync(path.join(client.gateway.workspace, '报告.md'), 'utf8'), '# 报告');
  assert.equal(await page.getByText('查看计划').count(), 2 * 2, 'every plan that waited is folded');

  await page.reload();
  await page.getByText('历史计划 · 未执行').last().waitFor();
  // The switch was turned off by hand near the start, so planning came back on since then. It
  // outlasts both the carrying out and the reload.
  assert.equal(
    await page.locator('#planChip').getAttribute('aria-pressed'),
    'true',
    'the session goes on planning first',
  );
  assert.equal(await questions(page).last().innerText(), '按上面的计划执行');
});

test('of what is stopped after a reload, an order can be carried on, but no plan, whatever the switch says', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  // Turns the switch over while the turn runs, so that it says the opposite of what the turn was
  // started as. After the reload the page joins the turn again, and the stop must go by the turn
  // and not by the switch.
  const stopAfterReload = async (answer: string) => {
    await answers(page).getByText(answer).waitFor();
    await page.click('#planChip');
    await page.reload();
    await answers(page).getByText(answer).waitFor();
    await page.click('#stop');
    await status(page).getByText('已停止').waitFor();
  };
  await page.click('#planChip');
  await say(page, '做报告', ['1. 写', { hang: true }]);
  await stopAfterReload('1. 写');
  // This turn was a plan, though the switch now says otherwise. The next one is an order while the
  // switch says plan, and it does get the button.
  assert.equal(await button(page, '继续这一轮').count(), 0);
  await say(page, '写吧', ['写了一半', { hang: true }]);
  await stopAfterReload('写了一半');
  await button(page, '继续这一轮').waitFor();
});

test('a plan that is cancelled before its turn comes is not carried out', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  await page.click('#planChip');
  await say(page, '做报告', '1. 写报告');
  await button(page, '按此执行').waitFor();
  await page.click('#planChip');
  // A held turn keeps the page busy, so the approved plan has to wait in the queue, where it can
  // still be cancelled.
  await say(page, '别的', { held: 'other' }, '好了');
  await status(page).getByText(UNDER_WAY).waitFor();
  // The second click must not queue the plan again. With two such items the wait below would fail,
  // as Playwright refuses a locator that matches more than one element.
  for (const _ of ['once', 'again']) await button(page, '按此执行').click();
  await page.locator('.queue-item').getByText('按上面的计划执行').waitFor(); // once all the same
  await button(page, '取消').click();
  await page.locator('.queue-item').waitFor({ state: 'detached' });
  client.model.release('other');
  await status(page).getByText('已完成').waitFor();
  // The request for the plan and the other message, nothing else: the cancelled plan did not
  // become a question when the queue moved on.
  assert.equal(await questions(page).count(), 2);
});

test('whoever asked for a plan gets one, also when the message is sent again or changed while it waits', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  await page.click('#planChip');
  // The message is cut off on its way, so it ends as failed but can be sent again.
  await page.route('**/chat/stream', (route) => route.abort());
  await say(page, '做报告', '1. 写报告');
  await status(page).getByText('接回失败').waitFor();
  await page.unroute('**/chat/stream');
  // Planning is switched off before the retry. That a plan still comes shows that the wish belongs
  // to the message, and that it survives the reload.
  await page.click('#planChip');
  await page.reload();
  await button(page, '重试这一条').click();
  await button(page, '按此执行').waitFor();

  await page.click('#planChip');
  await say(page, '别的', { held: 'other' });
  await say(page, '再做一份');
  // The message was queued as a plan and the switch is off again. Taking it back for editing must
  // bring its own setting along, seen in the label of the send button.
  await page.click('#planChip');
  await page.locator('.queue-item').getByText('编辑').click();
  assert.equal(await page.locator('#send').innerText(), '出计划');
  client.model.release('other');
});

/**
 * Starts a goal from the page. The session needs a finished turn first, and the `:focus` in the
 * selector also checks that the form puts the cursor into the objective, from where Enter submits
 * it.
 */
async function beginGoal(page: Page, objective: string): Promise<void> {
  await status(page).getByText('已完成').waitFor();
  await page.getByText('新建目标').click();
  await page.locator('[name=objective]:focus').fill(objective);
  await page.keyboard.press('Enter');
}

test('a goal takes three rounds and ends by itself, whatever the user says meanwhile', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  // The first round is held so that the user's message can be queued behind it. It ends undecided,
  // and so does the answer to that message.
  const first: ModelStep[] = [{ held: 'first round' }, verdict(false)];
  await say(page, '你好', '你好', first, verdict(false), verdict(true));
  await beginGoal(page, '写完巡检报告');
  await questions(page).getByText('继续目标：写完巡检报告').waitFor();
  await page.fill('#input', '要写风机');
  await page.keyboard.press('Enter');
  await page.locator('.queue-item').getByText('要写风机').waitFor();
  client.model.release('first round');
  await page.locator('.msg-notice', { hasText: '目标已完成（第 3 轮）。' }).waitFor();
  // The order shows that the user's message goes before the next round. It counts as a round too:
  // two goal messages and one of the user make the third round of the notice and the 3/8 in the
  // bar.
  assert.deepEqual((await questions(page).allInnerTexts()).slice(1), [
    '继续目标：写完巡检报告',
    '要写风机',
    '继续目标：写完巡检报告',
  ]);
  assert.match(await page.locator('#goalBar').innerText(), /第 3\/8 轮\s*已完成/);
  await page.locator('#stop').waitFor({ state: 'hidden' });
  assert.equal(await page.locator('.queue-item').count(), 0);
  await page.reload();
  await page.locator('#goalBar').getByText('已完成').waitFor();
});

test('a round that waits follows its goal, and is gone with it', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const waiting = page.locator('.queue-item');
  // Changes the goal through the gateway and not on the page, as another window would. The page
  // has to learn of it before it sends the waiting round.
  const elsewhere = (change: object) =>
    client.gateway.send('PATCH', `/sessions/${new URL(page.url()).searchParams.get('session')}/goal`, change);
  /** A round waits behind a turn, which ends with `end` as soon as it is released. */
  const queueRound = async (objective: string, end: ModelStep, next: ModelStep) => {
    // The turn before must be over, or this message would land in the queue instead of starting
    // the turn that the round waits behind. The objective doubles as the name to release.
    await page.locator('#stop').waitFor({ state: 'hidden' });
    await say(page, `在${objective}之前`, [{ held: objective }, end], next);
    await status(page).getByText(UNDER_WAY).waitFor();
    await page.getByText('新建目标').click();
    await page.locator('[name=objective]:focus').fill(objective);
    await page.keyboard.press('Enter');
    await waiting.getByText(`继续目标：${objective}`).waitFor();
  };
  await say(page, '你好', '你好');
  await status(page).getByText('已完成').waitFor();
  await queueRound('启动三号泵', '好了', verdict(true));
  // The round already waits with the old objective. Both the message on the page and the prompt
  // sent to the model must carry the new one, so the round is put together from the goal as it
  // stands when its turn comes.
  await elsewhere({ action: 'edit', objective: '启动四号泵' });
  client.model.release('启动三号泵');
  await page.locator('#goalBar').getByText('已完成').waitFor();
  assert.equal(await questions(page).last().innerText(), '继续目标：启动四号泵');
  assert.match(JSON.stringify(client.model.requests.at(-1)!.body.messages.at(-1)), /目标：启动四号泵/);

  // Here the turn in front fails, and the goal is paused meanwhile. The waiting round has to
  // vanish; if it ran, it would take the answer 不该 and become the last question.
  await queueRound('启动五号泵', { fail: 'invalid_request_error' }, '不该');
  await elsewhere({ action: 'pause' });
  client.model.release('启动五号泵');
  await waiting.waitFor({ state: 'detached' });
  await page.locator('#goalBar').getByText('已暂停').waitFor();
  // Only the beginning is compared, because the message also carries the script for the model.
  assert.match(await questions(page).last().innerText(), /^在启动五号泵之前/);
  // The paused goal has to go before the next one can be created.
  await button(page, '放弃').click();

  await queueRound('启动六号泵', '好了', '不该');
  // This time the page itself gives up the goal while its round waits. The item leaves the queue
  // before the turn in front is released, so nothing is left to start.
  await button(page, '放弃').click();
  await waiting.waitFor({ state: 'detached' });
  client.model.release('启动六号泵');
  await status(page).getByText('已完成').waitFor();
  assert.match(await questions(page).last().innerText(), /^在启动六号泵之前/);
});

test('a goal stands still after a stop until it is told to go on, and ends at its last round', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  await say(page, '你好', '你好', ['开始', { hang: true }], verdict(false), verdict(false));
  await beginGoal(page, '写报告');
  await answers(page).getByText('开始').waitFor();
  await button(page, '改').click();
  // The form is filled but not saved yet. The typed 1 has to survive the stop and the deleted
  // message, both of which change the page around it.
  await page.getByLabel('最大轮数').fill('1');
  await page.fill('#input', '等一下');
  await page.press('#input', 'Enter');
  await page.click('#stop'); // with a message waiting, the queue is paused
  await status(page).getByText('已停止').waitFor();
  await page.locator('.queue-item').getByText('删除').click();
  assert.equal(await page.getByLabel('最大轮数').inputValue(), '1', 'an open form keeps what is typed');
  await button(page, '保存').click();
  const bar = page.locator('#goalBar');
  // The stopped round does not count, so the goal stands at 0 of 1 and there is still one to run.
  await bar.getByText('第 0/1 轮').waitFor();
  await button(page, '继续').click();
  await bar.getByText('已到轮数上限').waitFor();
  await page.locator('.msg-notice', { hasText: '未判定完成，已到轮数上限（1 轮）' }).waitFor();
  await page.locator('#stop').waitFor({ state: 'hidden' });
  // Going on from a goal that is used up grants one more round: the limit rises from 1 to 2, and
  // the undecided answer uses that round as well.
  await button(page, '继续').click();
  await bar.getByText('第 2/2 轮').waitFor();
});

test('one tab alone takes a goal from round to round, until it has to stop', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const first: ModelStep[] = [{ held: 'first round' }, verdict(false)];
  // The greeting, three undecided answers, one that hangs and one that ends the goal. The hanging
  // one gives the test a moment to count the requests and to hand the goal to the other tab.
  await say(page, '你好', '你好', first, verdict(false), verdict(false), ['最后', { hang: true }], verdict(true));
  await beginGoal(page, '写报告');
  await questions(page).getByText('继续目标').waitFor();
  const other = await page.context().newPage();
  await other.goto(client.page('help.html'));
  const session = new URL(page.url()).searchParams.get('session');
  // A copy of the waiting round, placed where the second tab keeps its queue. sessionStorage
  // belongs to one tab and one origin, so that tab first opens another page of the client and gets
  // the entry before the chat page reads it.
  const copied = JSON.stringify([{ text: '继续目标', prompt: '继续', goal: { goalId: 'g1', round: 1 } }]);
  await other.evaluate(`sessionStorage.setItem('davudov.chatqueue.${session}', '${copied}')`);
  await other.goto(page.url());
  const refusals = other.locator('.msg-notice', { hasText: '这个目标正在另一个标签页里续轮' });
  await refusals.waitFor();
  await other.locator('#stop').waitFor(); // it follows the round
  await say(other, '要写风机');
  client.model.release('first round');
  // The first refusal was for the copied round. The second comes after the tab's own message was
  // answered: it may send what the user types, but may not carry the goal on from there.
  await refusals.nth(1).waitFor();
  await answers(page).getByText('最后').waitFor();
  assert.equal(client.model.requests.length, 5, 'three rounds and two messages');
  await page.click('#stop');
  await status(page).getByText('已停止').waitFor();

  // Once the first tab has stopped, the other may take over. Three undecided answers were counted
  // and the stopped one was not, so this round is the fourth.
  await button(other, '继续').click();
  await other.locator('.msg-notice', { hasText: '目标已完成（第 4 轮）。' }).waitFor();
});

test('a team works, and each member can be read, live and in the history', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  // The script sits in the member's prompt, so each member follows its own answers, apart from
  // those of the main conversation.
  const send = (description: string, ...steps: (ModelStep | ModelStep[])[]) => ({
    tool: 'subagent',
    input: { description, prompt: `${description} ${modelScript(...steps)}` },
  });
  const write = { tool: 'write', input: { file_path: '水泵.md', content: '# 水泵' } };
  // Both calls come in one answer of the model. The first member waits for `release` and then
  // writes a file; the second fails at once, which gives the summary its one file and one failure.
  const team = [
    send('查"水泵"', [{ held: 'pumps' }, write], '两台都好'),
    send('<b>风机</b>', { error: 400, message: '坏了' }),
  ];
  await say(page, '派两个', team, '都回来了');
  const members = page.locator('.team-member');
  await members.getByText('正在执行…').first().waitFor();
  client.model.release('pumps');
  await status(page).getByText('已完成').waitFor();
  const folded = page.getByText('本轮 2 个子智能体，产出 1 个文件，1 个失败');
  await folded.waitFor();

  const view = page.locator('.team-view');
  await page.getByLabel('查看子智能体详情').click();
  await view.getByText('两台都好', { exact: true }).waitFor();
  await page.keyboard.press('ArrowDown');
  // The arrow key moves on to the next member. Its name holds tags, which must be shown as
  // written.
  await view.getByRole('heading', { name: '<b>风机</b>' }).waitFor();
  assert.match(await view.locator('.team-text').first().innerText(), /坏了/);
  await page.keyboard.press('ArrowUp');
  await button(page, '水泵.md').click();
  await page.getByRole('dialog', { name: '水泵.md' }).getByRole('heading', { name: '水泵', exact: true }).waitFor();
  await page.keyboard.press('Escape');
  await page.locator('dialog').first().waitFor({ state: 'detached' });
  // Polled, since the focus returns to the button that opened the view only after the dialogs have
  // closed.
  await until('the focus is back', () => page.evaluate(`document.activeElement.textContent.trim() === '查看'`));

  await page.reload();
  await folded.waitFor();
  await page.getByText('展开', { exact: true }).click();
  await members.first().click();
  await view.getByText('两台都好', { exact: true }).waitFor();
});

test('a team at work is still in sight after a reload', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const member = {
    tool: 'subagent',
    input: { description: '查水泵', prompt: `查水泵 ${modelScript([{ held: 'pumps' }, '好'])}` },
  };
  await say(page, '派一个', member, '回来了');
  const working = page.locator('.team-member', { hasText: '正在执行…' });
  await working.waitFor();
  // The member is held across the reload and released after it has been seen again. Released
  // earlier, it could finish in between, and the test would show only how an ended team looks.
  await page.reload();
  await working.waitFor();
  client.model.release('pumps');
  await page.getByText('本轮 1 个子智能体').waitFor();
});

test('what a turn did is shown and saved, now and later', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  const saved = async (label: string) => {
    // The wait for the download is started together with the click, so a quick one is not missed.
    // Besides checking the name, this returns the text of the saved file.
    const [file] = await Promise.all([page.waitForEvent('download'), button(page, label).click()]);
    assert.match(file.suggestedFilename(), /^trace-session-[\w-]+-\d{8}-\d{4}\.md$/);
    return fs.readFileSync(await file.path(), 'utf8');
  };
  // The first turn takes the tool call and 空的, which makes one step. 没有步骤 is left for the second
  // message, a turn without any trace.
  await say(page, '列目录', { tool: 'ls', input: { path: '.' } }, '空的', '没有步骤');
  await status(page).getByText('已完成').waitFor();
  await page.locator('.msg.bot').hover();
  await page.getByLabel('查看本轮执行详情').click();
  assert.match(await saved('导出'), /- 步数：1\n\n## 1\. ls\n/);
  await page.keyboard.press('Escape');
  await page.locator('.msg-notice', { hasText: '执行轨迹已导出：trace-session-' }).waitFor();
  await say(page, '再来');
  await answers(page).getByText('没有步骤').waitFor();
  await status(page).getByText('已完成').waitFor();

  await page.reload();
  await page.locator('.history-divider').waitFor();
  await page.click('#traceSessionBtn');
  // The first turn is selected although the second is newer, because it is the one with steps to
  // show.
  await page.getByRole('tab', { name: '第 1 轮 · 1 步', selected: true }).waitFor();
  assert.match(await saved('导出 .md'), /^# 执行轨迹\n\n- 会话：列目录/);
  await page.getByRole('tab', { name: '第 2 轮 · 无轨迹' }).click();
  await page.getByText('这一轮没有可查看的执行轨迹').waitFor();
});

/** Keeps the last notification of any frame as `notice`, where the test can read and click it. */
const NOTICES = `window.Notification = class {
  static permission = 'granted';
  constructor(title, options) {
    top.notice = { title, ...options, click: () => this.onclick() };
  }
  close() {}
};`;

test('who has looked away is told once of a long turn, and led back to its session', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('help.html'));
  // Init scripts run in every frame before its own code, so the chat inside the frame gets the
  // replaced class too. The script and the clock must be set before the shell loads, hence the
  // help page first.
  await page.addInitScript(NOTICES);
  await page.clock.install();
  await page.goto(client.page('shell.html'));
  const chat = page.frameLocator('#frame');
  await say(chat, '数数', ['一', { held: 'away' }, '二']);
  await answers(chat).getByText('一').waitFor();
  // Moves the page's clock on by 31 seconds while the answer is held, so that the turn counts as
  // long without the test waiting for it.
  await page.clock.fastForward(31_000);
  // Puts the focus outside the chat frame, which is what looking away means here. It has to happen
  // before the turn ends.
  await page.locator('#sessSearch').focus();
  client.model.release('away');
  // The click handler is replaced by 0, so that plain data crosses from the page to the test. The
  // real one stays in the page and is called there later.
  const notice = await until('a notice', () => page.evaluate('window.notice && { ...notice, click: 0 }'));
  const { title, body, tag } = notice as Record<string, string>;
  assert.equal(title, 'Tarnello');
  assert.match(body!, /^任务已完成：数数/);
  assert.match(tag!, /^davudov-done-session-/);
  await page.locator('#newChat').click();
  await chat.locator('.empty-state').waitFor();
  // The page shows a new, empty chat by now. Finding 一二 afterwards means that the notice led back
  // to its session, with the part that came while the user was away.
  await page.evaluate('notice.click()');
  await answers(chat).getByText('一二').waitFor();
});
