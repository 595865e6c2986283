/*
 * Checks what a turn shows when the page loses the gateway, the gateway restarts, or a stop and
 * the turn's end cross. `startWay` puts a relay between the two, and the page gets its address as
 * `api`; the test still reaches the gateway directly, so it can act while the page is cut off. Set
 * `closed` before calling `cut`, or the page could reconnect at once. Questions to the user and
 * `held` replies stop a turn at a known point.
 */
import assert from 'node:assert/strict';
import net from 'node:net';
import { type TestContext, test } from 'node:test';
import { freePort, until } from '../support.ts';
import { openPage } from './browser.ts';
import { answers, press, questions, say, status } from './chat-page.ts';
import { startClient, startPlainClient } from './client.ts';

/**
 * Halts the turn until the user answers, which gives the test a fixed point between two parts of a
 * reply.
 */
const asking = { tool: 'ask_user', input: { question: '接着数？' } };

/** The way to the gateway, which a test can cut. */
async function startWay(t: TestContext, gateway: string) {
  // Holds both sockets of a connection, the page's and the gateway's, so that `cut` ends the two
  // sides together.
  const open = new Set<net.Socket>();
  const { port, hostname } = new URL(gateway);
  const way = { url: '', closed: false, cut: () => open.forEach((socket) => void socket.destroy()) };
  const server = net.createServer((near) => {
    if (way.closed) return void near.destroy();
    const far = net.connect(Number(port), hostname);
    for (const [one, other] of [
      [near, far],
      [far, near],
    ] as const) {
      open.add(one);
      // An error without a listener would end the test process, so it is swallowed; `close`
      // follows it and takes the other side down. Destroying a socket twice does nothing, so the
      // pair does not loop.
      one.on('error', () => {}).on('close', () => open.delete(one) && other.destroy());
      one.pipe(other);
    }
  });
  // Port 0 lets the system choose, so the address is known only after listening has begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => {
    // Open connections would keep the closed server alive, so they are ended first.
    way.cut();
    server.close();
  });
  way.url = `http://127.0.0.1:${(server.address() as net.AddressInfo).port}`;
  return way;
}

test('a turn outlives its connection, and its bubble goes on where it was', async (t) => {
  const client = await startClient(t);
  const way = await startWay(t, client.gateway.url);
  const page = await openPage(t, client.page(`chat.html?new=1&api=${way.url}`));
  const answer = async () => {
    await page.locator('.ask-field').fill('数');
    await page.keyboard.press('Enter');
  };
  await say(page, '数数', ['一、', asking], ['二、', asking], '三');
  await page.locator('.ask-field').waitFor();
  // The way stays closed until the page gives up, so this time the user has to resume by hand. In
  // the second cut it opens again during 正在重连, and the page gets back by itself.
  way.closed = true;
  way.cut();
  await status(page).getByText('接回失败').waitFor();
  way.closed = false;
  await press(page, '.msg-resume');
  await status(page).getByText('等你回答…').waitFor();
  await answer();
  await answers(page).getByText('二、').waitFor();
  await page.locator('.ask-field').waitFor();
  way.closed = true;
  way.cut();
  await status(page).getByText('正在重连').waitFor();
  way.closed = false;
  await status(page).getByText('等你回答…').waitFor();
  await answer();
  await status(page).getByText('已完成').waitFor();
  // Reading the text needs a single match, so this also shows that two resumptions added no second
  // bubble and repeated no part.
  assert.match(await answers(page).innerText(), /^一、\s*二、\s*三$/);

  await say(page, '不停', ['开始', { hang: true }]);
  await answers(page).getByText('开始').waitFor();
  await page.route('**/cancel', (route) => route.abort());
  await page.click('#stop');
  await page.locator('.meta').getByText('✗ 没能停止').waitFor();
});

test('a turn that went down with the gateway can be asked again', async (t) => {
  const client = await startPlainClient(t, { MOCK_PORT: String(await freePort()) });
  const page = await openPage(t, client.page('chat.html?new=1'));
  await say(page, '第一问', '第一答');
  await answers(page).getByText('第一答').waitFor();
  await say(page, '第二问', ['开始', { hang: true }]);
  await answers(page).getByText('开始').waitFor();
  await client.gateway.restart();
  await page.reload();
  await answers(page).getByText('上一次运行被中断').waitFor();
  assert.equal(await answers(page).getByText('第一答').count(), 1);
  await press(page, '.msg-retry');
  await answers(page).getByText('开始').waitFor();
  // Still two questions: trying again reuses 第二问 and does not add a third.
  assert.equal(await questions(page).count(), 2);
});

test('a turn that ended while the page was cut off, and whose gateway began anew, is not taken for lost', async (t) => {
  const client = await startPlainClient(t, { MOCK_PORT: String(await freePort()) });
  const way = await startWay(t, client.gateway.url);
  const page = await openPage(t, client.page(`chat.html?new=1&api=${way.url}`));
  await say(page, '开泵', ['正在开', { held: 'cut off' }, '，开好了']);
  await answers(page).getByText('正在开').waitFor();
  way.closed = true;
  way.cut();
  client.model.release('cut off');
  // The restart may come only once the whole answer is stored without a status, since the page
  // then has nothing but the stored history to learn the end from. Index 1 is the answer to the
  // first question.
  await until('the stored end', async () => {
    const [session] = (await client.gateway.get('/sessions')).body.data.sessions;
    const { messages } = (await client.gateway.get(`/sessions/${session.id}`)).body.data;
    return messages[1]?.text === '正在开，开好了' && !messages[1].status;
  });
  await client.gateway.restart();
  await status(page).getByText('接回失败').waitFor();
  way.closed = false;
  await press(page, '.msg-resume');
  await status(page).getByText('已完成').waitFor();
  assert.equal(await answers(page).innerText(), '正在开，开好了');
  assert.equal(await page.locator('.msg-retry').count(), 0, 'sent again, the order would be carried out twice');
});

test('a turn that was stopped elsewhere shows as stopped, whatever its agent still said', async (t) => {
  const client = await startPlainClient(t);
  const way = await startWay(t, client.gateway.url);
  const page = await openPage(t, client.page(`chat.html?new=1&api=${way.url}`));
  await say(page, '不停', { hang: true });
  await until('the agent at work', () => client.model.requests[0]);
  way.closed = true;
  way.cut();
  const [session] = (await client.gateway.get('/sessions')).body.data.sessions;
  const job = async () => (await client.gateway.get(`/chat/jobs/latest?sessionId=${session.id}`)).body.data.job;
  const { id, lastSeq } = await job();
  await client.gateway.send('POST', `/chat/jobs/${id}/cancel`);
  // One step past the old number is not enough: from 5, the wait ends at 7 or later. The stop's
  // own entry thus cannot be mistaken for the agent's end.
  await until('the end of its agent', async () => (await job()).lastSeq > lastSeq + 1);
  await status(page).getByText('接回失败').waitFor();
  way.closed = false;
  await press(page, '.msg-resume');
  await status(page).getByText('已停止').waitFor();
  assert.equal(await page.locator('.msg.bot .meta').innerText(), '已停止（服务端子进程已结束）');
});

test('a stop that comes too late leaves the turn with its own end', async (t) => {
  const client = await startPlainClient(t);
  const page = await openPage(t, client.page('chat.html?new=1'));
  // The answer to the stop overtakes the end of the turn.
  await page.route('**/cancel', async (route) => {
    // Answered here, so the stop never reaches the gateway and the turn really runs to its end.
    // The page calls another origin, hence the header that lets it read the reply.
    await route.fulfill({
      json: { code: 0, data: { job: { status: 'done' }, wasRunning: false } },
      headers: { 'access-control-allow-origin': '*' },
    });
    client.model.release('stopped');
  });
  await say(page, '开泵', ['正在开', { held: 'stopped' }, '，开好了']);
  await answers(page).getByText('正在开').waitFor();
  await page.click('#stop');
  await status(page).getByText('已完成').waitFor();
  assert.equal(await answers(page).innerText(), '正在开，开好了');
});
