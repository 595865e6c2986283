/*
 * Follows scheduled tasks from the gateway into an open chat page and back. The page takes a run
 * into its queue, sends it as a message of its own and tells the gateway how it went, so the tests
 * look at both sides. Tasks come from a prepared file or through the `/schedules` calls, and carry
 * the model's script in their prompt. The two numbers in the page's address shorten its intervals
 * to 500 ms, without which the waits would be long.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { ScheduleItem, ScheduleList } from '#contracts/schedules';
import { modelScript } from '../doubles/model.ts';
import { tempDir, until } from '../support.ts';
import { openPage } from './browser.ts';
import { answers, questions, say, status, UNDER_WAY } from './chat-page.ts';
import { startClient, startPlainClient } from './client.ts';

test('an open chat page runs what is due and what was missed, each once, unless the user holds the queue', async (t) => {
  const file = path.join(tempDir(t), 'schedules.json');
  // Months count from 0, so 4 is May. 01:30 UTC is 09:30 in Shanghai, eight hours ahead, which
  // fits the task's expression and is the time the notice and the prompt must show.
  const at = Date.UTC(2026, 4, 6, 1, 30);
  const task = (id: string, name: string, more: Partial<ScheduleItem>) => {
    const prompt = `看看水泵 ${modelScript(`${name}正常`)}`;
    return { id, name, prompt, kind: 'cron', expression: '30 9 * * *', timezone: 'Asia/Shanghai', ...more };
  };
  // The first task became due a second ago; the second has nothing due but a missed run on record.
  // The page has to pick up both kinds.
  const items = [task('s1', '巡检', { nextAt: Date.now() - 1000 }), task('s2', '日报', { missed: { at } })];
  fs.writeFileSync(file, JSON.stringify({ version: 1, items }));
  // Nothing but the page's own sign of life makes the gateway look at its tasks.
  const client = await startClient(t, { DAVUDOV_SCHEDULES_FILE: file, DAVUDOV_SCHEDULE_TICK_MS: '3600000' });
  const outcome = async (id: string) => {
    const { items } = (await client.gateway.get('/schedules')).body.data as ScheduleList;
    const { lastStatus, lastResult } = items.find((item) => item.id === id)!;
    return `${lastStatus} ${lastResult}`;
  };

  const page = await openPage(t, client.page('chat.html?new=1&schedbeat=500&schedpoll=500'));
  await answers(page).getByText('日报正常').waitFor();
  await answers(page).getByText('巡检正常').waitFor();
  for (const [id, result] of Object.entries({ s1: 'ok 巡检正常', s2: 'ok 日报正常' })) {
    // The answer is on the page before the gateway has been told of it, so its record is polled
    // and not read once.
    await until(`the gateway knows how ${id} went`, async () => (await outcome(id)) === result);
  }
  // Sorted, because the order in which the two runs arrive is not fixed.
  assert.deepEqual((await questions(page).allInnerTexts()).sort(), ['定时任务：巡检', '定时任务：日报']);
  assert.equal(
    await page.locator('.msg-notice').innerText(),
    '补跑 2026-05-06 09:30 的定时任务「日报」（关客户端期间到点的那一次，只补最近一次）。',
  );
  // `JSON.stringify` writes a line break as backslash and n, which is why the patterns below look
  // for `\\n`.
  const asked = client.model.requests.map(({ body }) => JSON.stringify(body.messages.at(-1))).join();
  assert.match(asked, /【定时任务 · 巡检】\\n（到点：[-\d]{10} [:\d]{5}）\\n\\n看看水泵/);
  assert.match(asked, /【定时任务 · 日报】\\n（补跑：原定 2026-05-06 09:30，当时客户端没开）\\n\\n看看水泵/);

  await say(page, '说得久一些', ['开始', { hang: true }]);
  await answers(page).getByText('开始').waitFor();
  await say(page, '等一下', '好');
  // Stopping while a message waits pauses the queue. The run asked for next is therefore refused,
  // and the gateway has to hear of that too.
  await page.click('#stop');
  await status(page).getByText('已停止').waitFor();
  await client.gateway.send('POST', '/schedules/s1/run');
  await page.locator('.msg-notice', { hasText: '定时任务「巡检」到点了，但待发送队列已暂停/已满' }).waitFor();
  await until('the refusal is told', async () => (await outcome('s1')) === 'failed 队列暂停/已满，未执行');
  assert.equal(await page.locator('.queue-item').count(), 1);
  // Two tasks and the message that was stopped make three. Neither the waiting message nor the
  // refused run reached the model.
  assert.equal(client.model.requests.length, 3, 'no run came twice');

  await page.locator('.queue-item').getByText('删除').click(); // what nobody waits for any more still holds the tasks
  await page.getByRole('button', { name: '继续队列' }).click();
  await page.locator('#queueTray').waitFor({ state: 'hidden' });
  await client.gateway.send('POST', '/schedules/s1/run');
  await until('the task runs again', async () => (await outcome('s1')) === 'ok 巡检正常');
});

test('a run that waits is gone with its task, but one that was asked for by hand is not', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1&schedbeat=500&schedpoll=500'));
  // The held turn keeps the page busy until `release`, so that the runs asked for below pile up in
  // the queue and can be changed there.
  await say(page, '看水泵', [{ held: 'first' }, '好了']);
  await status(page).getByText(UNDER_WAY).waitFor();
  const change = async (method: string, target: string, body?: object) => {
    const reply = await client.gateway.send(method, `/schedules${target}`, body);
    assert.equal(reply.status, 200);
    return reply.body.data;
  };
  for (const name of ['删掉的', '改了的', '停用的', '手动的']) {
    const task = { name, prompt: `启动${name} ${modelScript('启动了')}`, expression: '每天 9:00' };
    // The last task is switched off from the start, so its run can only have come by hand. Waiting
    // for each run to appear keeps the queue in the order of creation, in which the ids s1 to s4
    // are given.
    const { id } = (await change('POST', '', { ...task, enabled: name !== '手动的' })).item;
    await change('POST', `/${id}/run`);
    await page.locator('.queue-item').getByText(`定时任务：${name}`).waitFor();
  }
  await change('DELETE', '/s1');
  await change('PUT', '/s2', { prompt: '停止三号泵' });
  await change('POST', '/s3/enable', { enabled: false });
  client.model.release('first');
  await answers(page).getByText('启动了').waitFor();
  // Deleted, changed and switched off after they were queued, the first three are dropped. The
  // fourth was off already when it was asked for, and still runs. `slice(1)` leaves out the
  // opening message.
  assert.deepEqual((await questions(page).allInnerTexts()).slice(1), ['定时任务：手动的']);
});
