/*
 * Drives the app tools through real HTTP calls and compares the exact texts they give back. A
 * small server plays the gateway over a plain object of apps, so a test changes that object
 * between calls to act as the user or as an edit of the files. Later steps of the first test build
 * on the revisions left by earlier ones, so their order matters. The last test checks the text
 * helpers on their own with odd values.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { readJsonBody, replyJson } from '#server';
import { freePort, serve } from '#tests/support';
import { adoptedLabel, countFiles, fmtBytes, fmtTime, vLabel } from './app-text.ts';
import { callAppTool } from './apps.ts';
import { gatewayAt } from './gateway.ts';

/**
 * One app as the server below keeps it. Tests write to `content`, `adopted` and `frozen` directly,
 * and the handler itself appends to `revisions`.
 */
interface App {
  /** The working copy; a revision is made when it differs from the last one. */
  content: string;
  revisions: { rev: number; summary: string; content: string; at: number; frozen?: boolean }[];
  adopted: object | null;
}

/**
 * Months count from zero, so 11 is December. The date is built in local time because the expected
 * text, 2026-12-21 09:05, is local time too.
 */
const AT = new Date(2026, 11, 21, 9, 5).getTime();

/** The gateway's routes around the workspace's apps, over `apps`. */
async function workspace(t: TestContext, apps: Record<string, App>) {
  const base = await serve(t, async (req, res) => {
    // Splitting comes before decoding, so an encoded slash stays inside the name.
    // `/apps/demo/adopt` gives `demo` and `adopt`.
    const [, , name = '', what] = req.url!.split('/').map(decodeURIComponent);
    const done = (data: object) => replyJson(res, 200, { code: 0, message: 'success', data });
    if (req.url === '/apps') {
      const items = Object.entries(apps).map(([id, { revisions, adopted }]) => ({
        name: id,
        type: 'web',
        files: 2,
        latestRev: revisions.length,
        revisions: revisions.length,
        adopted,
      }));
      return done({ apps: items });
    }
    const app = apps[name];
    if (!app) return replyJson(res, 404, { code: 4404, message: 'app_not_found' });
    const last = app.revisions.at(-1);
    // Tested before the method, otherwise a GET for the adoption would be answered with the list
    // of revisions.
    if (what === 'adopt') return done({ adopted: app.adopted });
    if (req.method === 'GET') return done({ latest: last?.rev ?? 0, revisions: app.revisions });
    if (!app.content)
      return replyJson(res, 400, { code: 400, reason: 'empty_app', message: '工作副本没有文件，无法拍修订' });
    const snapshot = { sha256: 'abcdef', files: 2, bytes: 1536 };
    // Only the newest revision is compared. Spreading `last` returns its number and summary, so
    // the summary sent with this request is dropped.
    if (last?.content === app.content) return done({ ...snapshot, ...last, unchanged: true });
    const read = await readJsonBody(req);
    const { summary } = (read.ok && read.value) as { summary: string };
    // Revisions are numbered from 1, which leaves 0 free to mean that there is none.
    const made = { rev: app.revisions.length + 1, summary, content: app.content, at: AT };
    app.revisions.push(made);
    done({ ...snapshot, ...made });
  });
  return (tool: string, args = {}) => call(base, tool, args);
}

/**
 * Folds the error flag into the text as a leading `! `, so one pattern can check both the words
 * and whether the call failed.
 */
async function call(base: string, tool: string, args = {}) {
  const { content, isError } = await callAppTool(gatewayAt(base), tool, args);
  return isError ? `! ${content[0].text}` : content[0].text;
}

test('an app is delivered, adopted by the user and changed again', async (t) => {
  const demo: App = { content: 'one', revisions: [], adopted: null };
  const apps: Record<string, App> = {};
  const run = await workspace(t, apps);
  assert.match(await run('app_list'), /^工作区还没有应用。\n应用放在 <工作区>\/apps\/<appId>\//);
  apps.demo = demo;
  // The space in the name has to survive the list, and the adoption is reported even though the
  // app has no revisions here.
  apps['泵 站'] = { content: '', revisions: [], adopted: { version: '1.2.0', rev: 3 } };
  assert.equal(
    await run('app_list'),
    '工作区 2 个应用：\n- demo（web，2 文件，尚无修订，未纳管）\n- 泵 站（web，2 文件，尚无修订，已纳管 v1.2.0）',
  );
  assert.match(await run('app_status', { name: 'demo' }), /^应用 demo\n纳管版本：未纳管——.*\n修订数：0 个——.*登记。$/);

  const hint = '右侧成果台可预览；要发布需要用户点「纳管到我的应用」，再在我的应用里提交发布申请。';
  const snapshot = 'sha256 abcd…，1.5KB，2 文件';
  // Blanks and outer slashes are stripped from the name, and blanks from the summary. The hash
  // `abcdef` is shown as `abcd…` and 1536 bytes as 1.5KB.
  const first = await run('app_deliver', { name: ' /demo/ ', summary: ' 第一版 ' });
  assert.equal(first, `已登记修订 v1（${snapshot}，摘要：第一版）。${hint}`);
  // The working copy is still `one`, so no second revision is made and the answer stays at v1.
  const same = await run('app_deliver', { name: 'demo', summary: '又一版' });
  assert.equal(
    same,
    `应用 demo 内容与已有修订一致，没有产生新修订（仍是 v1，${snapshot}）。要改就需要先修改代码再登记。${hint}`,
  );

  // Adopting is the user's step and has no tool, so the test sets it by hand. Revision 1 is also
  // the newest, so nothing is pending.
  demo.adopted = { version: '1.0.0', rev: 1, at: AT };
  demo.revisions[0]!.frozen = true;
  const status = (state: string, count: number, newest: string) =>
    `应用 demo\n纳管版本：v1.0.0（rev 1，2026-12-21 09:05）\n纳管状态：${state}\n修订数：${count} 个，最新 v${count}\n最近修订：${newest}`;
  assert.equal(
    await run('app_status', { name: 'demo' }),
    status('已纳管版本与最新修订相同，没有待发布的新改动。', 1, 'v1 「第一版」，2026-12-21 09:05，已冻结'),
  );
  // Changed content makes the next delivery revision 2 while the adoption stays at 1, which leaves
  // v2 pending.
  demo.content = 'two';
  await run('app_deliver', { name: 'demo', summary: '第二版' });
  assert.equal(
    await run('app_status', { name: 'demo' }),
    status('已纳管 v1，后有新修订 v2 未纳管，发布前需要用户重新纳管。', 2, 'v2 「第二版」，2026-12-21 09:05'),
  );
});

test('a failure says what to do next', async (t) => {
  const run = await workspace(t, { empty: { content: '', revisions: [], adopted: null } });
  // Nothing is started on this port, so a call to it is refused.
  const port = await freePort();
  const silent = `http://127.0.0.1:${port}`;
  const page = await serve(t, (_, res) => res.end('<h1>'));
  // Each call starts while the array is built. A name such as `a/../b` passes the local check,
  // which turns away a bare `..`, and gets its 404 from the gateway.
  const cases: [Promise<string>, RegExp][] = [
    [run('app_drop'), /^! 未知工具：app_drop$/],
    [run('app_deliver', { name: '/', summary: 'x' }), /^! 缺少应用 id：app_deliver 需要 name/],
    [run('app_status', { name: '..' }), /^! 缺少应用 id：app_status 需要 name/],
    [run('app_deliver', { name: 'demo', summary: ' ' }), /^! 缺少 summary/],
    [run('app_deliver', { name: 'empty', summary: 'x' }), /^! 客户端网关返回 HTTP 400：工作副本没有文件，无法拍修订$/],
    [
      run('app_status', { name: 'a/../b' }),
      /^! 应用「a\/\.\.\/b」不在工作区，.*\n客户端网关返回 HTTP 404：app_not_found$/,
    ],
    [
      call(silent, 'app_list'),
      new RegExp(`^! 客户端网关不可达：连接被拒绝（本机服务没启动）。.*本机 ${silent} 可访问后重试。$`),
    ],
    [call(page, 'app_list'), /^! 客户端网关返回非 JSON（HTTP 200）：<h1>$/],
  ];
  for (const [result, expected] of cases) assert.match(await result, expected);
});

test('versions, sizes and times are written as people read them', () => {
  assert.deepEqual([3, '1.2.0', 'v2', 'V3', '', null].map(vLabel), ['v3', 'v1.2.0', 'v2', 'V3', '', '']);
  assert.deepEqual([null, false, '', '2', true, {}, { version: 'v4' }, { version: '', rev: 3 }, 5].map(adoptedLabel), [
    '',
    '',
    '',
    'v2',
    '已纳管',
    '已纳管',
    'v4',
    'rev 3',
    '',
  ]);
  assert.deepEqual([['a', 'b'], '7', 'many', undefined].map(countFiles), [2, 7, 0, 0]);
  assert.deepEqual([0, 'x', 512, 1536, 2 << 20].map(fmtBytes), ['大小未知', '大小未知', '512B', '1.5KB', '2.0MB']);
  // A time that cannot be parsed is kept as text but cut: the 21 characters given here come back
  // as 19.
  assert.deepEqual([AT, new Date(AT).toISOString(), '去年十二月二十一日上午九点零五分左右的时候', null].map(fmtTime), [
    '2026-12-21 09:05',
    '2026-12-21 09:05',
    '去年十二月二十一日上午九点零五分左右的',
    '',
  ]);
});
