/*
 * Draws messages on the chat page in a browser and checks what a reader sees, what the page
 * requests and where the keyboard goes. A test begins with openDrawing, which bundles a script for
 * the page, serves it beside the public files from a local server, and hands back the page, a way
 * to call the script's functions by name and the bodies that were posted. No server or page is
 * shared between tests. Counting elements doesn't wait for them, so a test first waits for a
 * visible sign wherever the page needs time.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { build } from 'esbuild';
import { codeRoot } from '#common';
import { sendFile } from '#server';
import { serve, until } from '../support.ts';
import { openPage, stopClock } from './browser.ts';

const PUBLIC = path.join(codeRoot, 'apps/web/public');

/** The chat page with a script that only draws, and a gateway that gives the answers named here. */
async function openDrawing(t: TestContext, replies: Record<string, [status: number, body: object]> = {}) {
  // With write: false the bundle stays in memory, and the server below reads it from
  // outputFiles[0].
  const script = await build({
    entryPoints: [path.join(codeRoot, 'tests/browser/page/chat-drawing.ts')],
    bundle: true,
    format: 'esm',
    write: false,
  });
  // Holds chunks of request bodies, and only for paths named in replies. A short JSON body comes
  // as one chunk, which is why a test can parse posted[0] by itself.
  const posted: string[] = [];
  const url = await serve(t, async (req, res) => {
    // req.url is only a path, so URL needs some base to parse it. The query is dropped, and
    // `/chat.html?api=…` finds chat.html.
    const { pathname } = new URL(req.url!, 'http://x');
    const reply = replies[pathname];
    // This case comes before the files on disk, so the page that asks for its usual script gets
    // the bundle instead.
    if (pathname === '/js/chat.js') res.setHeader('content-type', 'text/javascript').end(script.outputFiles[0]!.text);
    else if (reply) {
      res.writeHead(reply[0], { 'content-type': 'application/json' });
      // The data listener also sets the stream flowing. Without a reader 'end' would not come, and
      // the reply would never be sent.
      req.setEncoding('utf8').on('data', (text) => posted.push(text));
      req.on('end', () => res.end(JSON.stringify(reply[1])));
    } else if (!(await sendFile(req, res, path.join(PUBLIC, pathname)))) res.writeHead(404).end();
  });
  const page = await openPage(t, `${url}/chat.html?api=${url}`);
  // Name and values travel as one argument, because evaluate takes just one, and are copied into
  // the page. The function is looked up there on globalThis, so the script has to put it there; a
  // promise it returns is awaited.
  const call = (name: string, ...values: unknown[]) =>
    page.evaluate(([name, values]) => Reflect.get(globalThis, name)(...values), [name, values] as const);
  return { page, call, posted };
}

test('what a model, a file or a user writes is text, never markup', async (t) => {
  const { page, call } = await openDrawing(t);
  const attack = '<img src=x onerror="alert(1)">';
  // The same markup stands bare, inside addresses that try to close their attribute with a quote,
  // as the name of a picture, and in a code block. The calls below add a table cell, file names
  // and a notice.
  const texts = [
    attack,
    `[a](https://x/"onclick="alert(1))`,
    `![${attack}](https://x/"onerror="alert(1))`,
    `\`\`\`js\n${attack}\n\`\`\``,
  ];
  await call(
    'addMsg',
    'bot',
    `${texts.join('\n\n')}\n\n| a |\n|---|\n| ${attack} |`,
    attack,
    [],
    [{ id: 'a_1_1', name: attack }],
  );
  await call('addMsg', 'user', attack, attack, [{ name: attack, kind: 'text', relPath: 'x' }]);
  await call('addNotice', attack);
  // Collects attribute names that begin with "on" from the elements in the list. Markup that was
  // drawn as text makes no element, so the result must be empty; this doesn't depend on a handler
  // having run.
  const scripted = await page.locator('#msgs').evaluate((list) => {
    const elements = [...list.querySelectorAll('*')];
    return elements.flatMap((element) => element.getAttributeNames()).filter((name) => name.startsWith('on'));
  });
  assert.deepEqual(scripted, []);
  assert.equal(await page.locator('#msgs img[src="x"]').count(), 0);
  assert.equal(await page.locator('.msg.user .body').innerText(), attack);
});

test('an answer shows the user’s own pictures, others once they are wanted, and calls nothing', async (t) => {
  const { page, call } = await openDrawing(t);
  const own = new URL(page.url()).origin;
  const told: unknown[] = [];
  // push returns the new length, so the answer is a mere count, while told keeps the referer of
  // each request, undefined if the header was not sent.
  const elsewhere = await serve(t, (req, res) => res.end(`${told.push(req.headers.referer)}`));
  const outside = `${elsewhere}/a.png?level=2.31`;
  const asked: string[] = [];
  page.on('request', (request) => request.resourceType() === 'image' && asked.push(request.url()));
  // Only the last address is an upload. The second is on the page's own origin but elsewhere, and
  // the third begins with /uploads/ but resolves to /chat/jobs, so a check of the unresolved text
  // would let it through.
  const pictures = [outside, `${own}/schedules/due`, `${own}/uploads/../chat/jobs`, `${own}/uploads/b.png`];
  await call('addMsg', 'bot', pictures.map((address) => `![图](${address})`).join(' '));
  // The wanted picture stands last in the message, so once it has been asked for, a request for
  // one of the others should show in the count too. That the server has no such file doesn't
  // matter here.
  await until('the upload', () => asked.includes(`${own}/uploads/b.png`));
  assert.equal(asked.length, 1);
  await page.getByRole('button', { name: `显示来自 ${new URL(outside).host} 的图片` }).click();
  await until('the outside picture', () => told.length);
  assert.deepEqual(told, [undefined], 'the other site does not learn where it is shown');
});

/**
 * One sample with many kinds of block. The code block has a blank line and a string over two
 * lines, so neither a blank line nor a single line can be taken for the end of a block. The
 * closing line break lets copies be joined.
 */
const SECTION = `## 水泵 03-12

水位 **2.31 米**，见 [说明](https://example.com/a) 与 \`report.md\`，没有新的告警。
第二行写着 @docs/pump.md 的内容。

- 先看电流，再看水位
- 夜间启用 **备用泵**

| 设备 | 水位 |
|---|---|
| 03-12 | 2.31 m |
| 03-13 | 离线 |

\`\`\`js
const text = \`多行
字符串\`; // 说明

if (level > 3) alarm("高");
\`\`\`
`;

test('an answer of 100,000 characters streams at an even cost and ends as if drawn whole', async (t) => {
  const { page, call } = await openDrawing(t);
  // Rounding up keeps the text at 100,000 characters or more: a section of 300 would be repeated
  // 334 times, for 100,200.
  const text = SECTION.repeat(Math.ceil(100_000 / SECTION.length));
  const watcher = await page.context().newCDPSession(page);
  await watcher.send('Performance.enable', { timeDomain: 'threadTicks' }); // by the clock, a busy machine would count
  const long = await call('stream', text, 1000);
  const { metrics } = await watcher.send('Performance.getMetrics');
  // TaskDuration is in seconds. It is read before the loop below, whose streams would otherwise be
  // counted as well.
  const usedMs = 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value;
  assert.equal(long.same, true);
  assert.ok(long.redraws <= long.frames + 2, `${long.redraws} redraws in ${long.frames} frames`);
  assert.equal(long.changedEarlier, 0, 'blocks that stand are drawn again');
  assert.ok(long.changes < 400, `${long.changes} changes in one redraw`);
  assert.ok(usedMs < 20_000, `${usedMs} ms for ${long.frames} frames`);
  // Small steps can cut a mark in two. The tail adds a Windows line break, a row with bars but no
  // line of dashes under it, and a code block that is never closed.
  for (const step of [4, 12]) {
    const { same } = await call('stream', `${SECTION}\r\n| 没有 | 表 |\n\`\`\`sh\necho "未完`, step);
    assert.equal(same, true, `in steps of ${step}`);
  }
});

test('a message says that its turn is over once the whole answer stands there, and not before', async (t) => {
  const { call } = await openDrawing(t);
  for (const [ok, end] of [
    [true, 'ok'],
    [false, 'failed'],
  ] as const) {
    // The pieces make only 水位正常, while the whole answer goes on after that. A state that left
    // 'running' with just the pieces drawn would fail below.
    const states: [string, string][] = await call('runTurn', ['水位', '正常'], '水位正常，没有告警。', ok);
    const over = states.filter(([status]) => status !== 'running');
    // There must be states both before and after the end; with an empty list the loop below would
    // check nothing.
    assert.ok(states.length > over.length && over.length > 0);
    for (const state of over) assert.deepEqual(state, [end, '水位正常，没有告警。']);
  }
});

test('a long program is selected and copied as it was written', async (t) => {
  const { page, call } = await openDrawing(t);
  const program = Array.from({ length: 130 }, (_, n) => (n % 3 ? `  step(${n});` : '')).join('\n');
  await call('addMsg', 'bot', `\`\`\`js\n${program}\n\`\`\``);
  const code = page.locator('pre code');
  // innerText follows the layout and textContent the nodes. Drawing lines as separate elements
  // could add or drop breaks in one and not the other, so both are compared.
  assert.equal(await code.innerText(), program);
  assert.equal(await code.textContent(), program);
});

test('a narrow table leaves codes and numbers whole while a text has room', async (t) => {
  const { page, call } = await openDrawing(t);
  await page.setViewportSize({ width: 620, height: 700 });
  const text = '叶轮更换为新型号，运行中没有异常声音，建议下月复查一次密封件。'.repeat(2);
  await call(
    'addMsg',
    'bot',
    `| 编码 | 名称 | 流量 | 说明 |\n|--|--|--|--|\n| 03-12-P1 | 潜污泵03 | 320 m³/h | ${text} |`,
  );
  const lines = await page.locator('td').evaluateAll((cells) =>
    cells.map((cell) => {
      // A range over the contents yields a rectangle for each piece of text on a line. Counting
      // the different tops gives the number of lines: tops of 100, 120, 120 and 140 make three.
      const range = cell.ownerDocument.createRange();
      range.selectNodeContents(cell);
      return new Set([...range.getClientRects()].map(({ top }) => Math.round(top))).size;
    }),
  );
  assert.deepEqual(lines.slice(0, 3), [1, 1, 1]);
  assert.ok(lines[3]! > 1);
});

test('a question with many options keeps its buttons and its error in sight', async (t) => {
  const { page, call } = await openDrawing(t);
  const options = Array.from({ length: 9 }, (_, n) => ({ label: `方案 ${n + 1}`, description: '影响站内排水' }));
  await call('openAskPanel', { id: 'q1', question: '怎么办？\n'.repeat(30), options }, 'j1');
  // Enter with nothing chosen brings up the error, which then has to find room beside thirty lines
  // of question and nine options.
  await page.locator('#input').press('Enter');
  for (const part of ['.ask-error', '.ask-confirm', '.ask-field']) {
    const shown = await page.locator(part).evaluate((element) => {
      const { left, top, height } = element.getBoundingClientRect();
      // Asks which element is really on top at a point 5 px in and halfway down. If the part is
      // covered or outside the window, that is another element or null, and contains gives false.
      return element.contains(element.ownerDocument.elementFromPoint(left + 5, top + height / 2));
    });
    assert.ok(shown, part);
  }
  await page.keyboard.press('9');
  await page.locator('.ask-option').last().and(page.locator('[aria-selected=true]')).waitFor();
});

test('the conversation follows its end, but not under a reader who has scrolled up', async (t) => {
  const { page, call } = await openDrawing(t);
  const list = page.locator('#msgs');
  // The distance to the end in pixels. The checks allow less than 2, not exactly 0, since scroll
  // positions can be fractions.
  const toEnd = () => list.evaluate((element) => element.scrollHeight - element.scrollTop - element.clientHeight);
  for (let n = 0; n < 60; n++) await call('addMsg', n % 2 ? 'bot' : 'user', SECTION);
  assert.ok((await toEnd()) < 2);
  await call('stream', SECTION, 100);
  assert.ok((await toEnd()) < 2);

  await list.evaluate((element) => element.scrollBy(0, -1500)); // a busy browser drops the wheel of a scripted mouse
  await until('scrolled up', async () => (await toEnd()) > 1000);
  const before = await list.evaluate((element) => element.scrollTop);
  await call('stream', SECTION, 100);
  assert.equal(await list.evaluate((element) => element.scrollTop), before);
  // Unlike a streamed answer, a notice takes even a reader who has scrolled up to the end.
  await call('addNotice', '新的一行');
  assert.ok((await toEnd()) < 2);
});

test('files have cards that fold, and open from the answer that names them', async (t) => {
  const page1 = { text: '# 报告\n完', offset: 0, totalLines: 2, eof: true };
  const { page, call } = await openDrawing(t, { '/artifacts/a_1_0/preview': [200, page1] });
  // The file with the name of over 200 characters is the fourth, so it is among the four cards
  // shown while the list is folded.
  const files = Array.from({ length: 6 }, (_, n) => ({
    id: `a_1_${n}`,
    name: n === 3 ? `${'long-name-'.repeat(20)}.md` : `f${n}.md`,
    relPath: `out/f${n}.md`,
    kind: 'markdown',
  }));
  await call('addMsg', 'bot', '写好了 `f0.md` 和 `其他`');
  const body = page.locator('.msg.bot .body');
  assert.equal(await body.locator('code').count(), 2);
  // mergeInto returns how many files were new: five at first, then none for a file that already
  // has its card.
  assert.equal(await call('mergeInto', files.slice(0, 5), false), 5);
  assert.equal(await call('mergeInto', files.slice(0, 1), false), 0);
  const cards = page.locator('.art-card');
  assert.equal(await cards.count(), 4);
  const outside = await cards.evaluateAll((all) =>
    all.filter((card) => card.scrollWidth > card.parentElement!.clientWidth),
  );
  assert.equal(outside.length, 0, 'a long name leaves the buttons in sight');
  await page.getByText('展开全部 5 个').click();
  await call('mergeInto', files, false);
  assert.equal(await cards.count(), 6);
  // With true the given order replaces the old one, so f5.md comes first, and the unfolded list
  // stays open.
  await call('mergeInto', files.toReversed(), true);
  assert.equal(await cards.locator('.art-name').first().innerText(), 'f5.md');
  assert.equal(await page.locator('.art-fold').innerText(), '收起');

  await body.getByRole('button', { name: 'f0.md' }).click();
  const preview = page.getByRole('dialog', { name: 'f0.md' });
  await preview.getByRole('heading', { name: '报告' }).waitFor();
  await page.keyboard.press('Escape');
  await preview.waitFor({ state: 'detached' });
  await page.getByLabel('预览 f1.md').click();
  await page.getByRole('dialog').getByText('预览失败（HTTP 404）').waitFor();
});

test('a question is answered by keys, but not by those that belong elsewhere', async (t) => {
  const { page, call, posted } = await openDrawing(t, {
    '/chat/jobs/j1/answer': [409, { message: 'question_expired' }],
    '/chat/jobs/j2/answer': [200, { code: 0, data: {} }],
  });
  const question = (id: string) => ({ id, question: '停哪台泵？', options: [{ label: '主泵' }, { label: '备用泵' }] });
  const input = page.locator('#input');
  const card = page.getByRole('dialog', { name: '需要你确认' });
  await call('openAskPanel', question('q1'), 'j1');
  // While the composer holds text, digits and Enter belong to it: 2 and a line break are added
  // there and no option is chosen. Once it is emptied, the same keys go to the card.
  await input.fill('写到一半 ');
  await input.press('2');
  await input.press('Enter');
  await input.press('Control+1');
  assert.equal(await card.locator('[aria-selected="true"]').count(), 0);
  assert.equal(await input.inputValue(), '写到一半 2\n');
  await input.fill('');
  await input.press('Enter');
  await card.getByText('先选一项，或输入你的答案').waitFor();
  await input.press('2');
  assert.equal(await card.locator('[aria-selected="true"] .ask-label').innerText(), '备用泵');
  // After a choice the typing goes into the card's own field, so this 1 is text and option 2 stays
  // chosen. The body posted below shows both, with options counted from 1.
  await page.keyboard.type('1 号');
  await page.keyboard.press('Enter');
  await card.getByText('这个问题已失效（任务已结束或被停止）').waitFor();
  assert.deepEqual(JSON.parse(posted[0]!), { qid: 'q1', optionIndexes: [2], text: '1 号' });

  await page.keyboard.press('Escape');
  assert.equal(await card.count(), 0);
  await call('openAskPanel', question('q1'), 'j1');
  assert.equal(await card.count(), 0, 'put away until the page is loaded anew');

  await call('openAskPanel', question('q2'), 'j2');
  await card.getByText('主泵').click();
  await card.getByRole('button', { name: '确认' }).click();
  await card.waitFor({ state: 'detached' });
  await call('onAskDone', { qid: 'q2', status: 'answered', selected: [1], text: '' });
  // The page was never shown q3 and has no labels for it, so the notice can only give the numbers.
  await call('onAskDone', { qid: 'q3', status: 'answered', selected: [1, 3], text: '' });
  assert.deepEqual(await page.locator('.ask-notice').allInnerTexts(), ['你的选择：1) 主泵', '你的选择：第 1、3 项']);
});

test('a line of the system’s own is read aloud without the messages beside it', async (t) => {
  const { page } = await openDrawing(t);
  await stopClock(page);
  // The script is given as text and ends in undefined, so evaluate has no result of the page's
  // functions to carry back.
  await page.evaluate(`addMsg('bot', '两台水泵'); addNotice('目标已继续。'); undefined`);
  await page.locator('body > [role="log"]').getByText('目标已继续。').waitFor();
  const live = await page.getAttribute('#msgs', 'aria-live');
  assert.equal(live, 'off', 'some readers would take the messages beside it for new');
});

test('the composer has the focus once a pressed button has done its work', async (t) => {
  const { page } = await openDrawing(t, { '/feedback': [200, { code: 0, data: {} }] });
  await page.evaluate(`addMsg('bot', '两台水泵'); undefined`);
  await page.locator('.msg-like').press('Enter');
  await page.getByText('已反馈').waitFor();
  // Typed without touching the composer, so the text lands wherever the focus is.
  await page.keyboard.type('谢谢');
  assert.equal(await page.inputValue('#input'), '谢谢');
});

test('a step opens to show what went in and out', async (t) => {
  const { page, call } = await openDrawing(t);
  // The result joins its call through callId, so four events make two rows. The 1250 ms between
  // them are shown as 1.3s. The second call has neither input nor result.
  await call('drawSteps', [
    { kind: 'tool', t: 0, seq: 1, name: 'pwsh', callId: 'c1', input: { command: 'x'.repeat(700) } },
    { kind: 'tool_result', t: 1250, callId: 'c1', status: 'error', result: 'Bearer abc' },
    { kind: 'tool', t: 1300, seq: 2, name: 'ls', input: '' },
    { kind: 'done', t: 1400 },
  ]);
  const [first, second] = await page.locator('.tl-row').all();
  assert.match(await first!.innerText(), /运行命令\s+pwsh\s+失败\s+1.3s/);
  assert.equal(await second!.getAttribute('data-tl-act'), null, 'nothing to open');
  await first!.press('Enter');
  const detail = page.locator('.tl-detail');
  // The stars stand in for the token in the result, which must not be shown as it came.
  assert.match(await detail.innerText(), /失败（status=error）[\s\S]*\*\*\*/);
  await detail.getByRole('button', { name: /展开（共 \d+ 字）/ }).click();
  assert.match(await detail.locator('.tl-pre-full').innerText(), /x{700}/);
});
