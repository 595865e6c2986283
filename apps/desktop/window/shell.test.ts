/*
 * Runs the real shell on a simulated desk and checks where its pages go when the window or the
 * tray is closed, missing or lost, and what notices and page calls do. Each test acts as the user
 * or the system and then compares the ordered list of events. Looking at that list empties it, so
 * an expectation holds only what happened since the look before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { windowCalls } from '../page-calls/window.ts';
import { createDesk, type Desk } from './desk.fixture.ts';

const PAGE = 'http://127.0.0.1:18090/shell.html';

/** What happened since the last look. */
async function events(desk: Desk): Promise<string[]> {
  // Menu clicks and some calls aren't awaited by the tests; these turns of the event loop let
  // their promises settle first.
  for (let n = 0; n < 5; n++) await turn();
  return desk.events.splice(0);
}

test('a closed window goes on beside the clock, and the program ends where there is no such place', async () => {
  const desk = createDesk();
  void desk.shell.createTray();
  await desk.shell.createWindow();
  await desk.close(); // the tray isn't there yet, and is waited for
  assert.deepEqual(await events(desk), [`open ${PAGE}`, '窗口已收进托盘']);
  desk.choose('审计');
  assert.deepEqual(await events(desk), ['show', `load ${PAGE}?view=audit`]);
  // Quitting makes `mayClose` agree although there is a tray, so the window really goes. `quit` is
  // noted once, because `onClosed` asks for it only where no tray exists.
  desk.choose('退出');
  await desk.close();
  assert.deepEqual([await events(desk), desk.shell.window], [['quit'], null]);

  const bare = createDesk({ tray: false });
  void bare.shell.createTray();
  await bare.shell.createWindow();
  await bare.close();
  assert.deepEqual(await events(bare), [`open ${PAGE}`, '托盘创建失败（不影响主窗口）: no place', 'quit']);
});

test('a hidden start shows the tray alone, and nothing hides for good when that is lost', async () => {
  // Each row holds whether a tray can be had, the events of the hidden start, and those after the
  // tray is lost. In the second row `desk.tray` is null, so `onLost` isn't called and nothing
  // follows.
  for (const [tray, hidden, lost] of [
    [true, [`open ${PAGE} hidden`], ['托盘意外关闭', 'show']],
    [false, ['托盘创建失败（不影响主窗口）: no place', `open ${PAGE}`, 'minimize'], []],
  ] as const) {
    const desk = createDesk({ tray });
    await desk.shell.createTray();
    await desk.shell.createWindow({ hidden: true });
    assert.deepEqual(await events(desk), hidden);
    desk.tray?.onLost();
    assert.deepEqual(await events(desk), lost);
  }
});

test('an entry beside the clock creates the window that is missing, and a lost one comes back', async () => {
  const desk = createDesk();
  await desk.shell.createTray();
  desk.choose('设置');
  assert.deepEqual(await events(desk), [`open ${PAGE}`, `load ${PAGE}?view=settings`]);
  desk.window?.onLost();
  assert.deepEqual(await events(desk), ['窗口意外关闭，重新打开', `open ${PAGE}`]);
  // With a tray, a window that closes with a fault is only logged. The program goes on, and the
  // next click opens a new one.
  desk.window?.onClosed(new Error('no memory'));
  desk.choose('打开Tarnello');
  assert.deepEqual(await events(desk), ['页面没能在后台继续： no memory', `open ${PAGE}`]);
});

test('where no browser gives a window, the pages are in the user’s own', async () => {
  const desk = createDesk();
  desk.givesWindows = false;
  await desk.shell.createTray();
  await desk.shell.createWindow();
  assert.deepEqual(await events(desk), ['窗口打不开，改用默认浏览器： not here', `opened ${PAGE}`]);
  // The failure is remembered: these clicks go straight to the browser, with no second attempt at
  // a window in the events.
  desk.choose('打开Tarnello');
  desk.choose('审计');
  assert.deepEqual(await events(desk), [`opened ${PAGE}`, `opened ${PAGE}?view=audit`]);
});

test('the box for the start at sign-in shows what the system made of it', async () => {
  const desk = createDesk();
  await desk.shell.createTray();
  const isTicked = () => desk.trayMenu.some((item) => item !== 'separator' && item.checked);
  const choose = async (): Promise<[string[], boolean]> => {
    desk.choose('开机自启');
    return [await events(desk), isTicked()];
  };
  assert.deepEqual(await choose(), [['C:\\Tarnello.exe --hidden', '开机自启 -> true'], true]);
  assert.deepEqual(await choose(), [['开机自启 -> false'], false]);
  // The system now refuses, so no command is noted and the box stays empty although the user chose
  // it.
  desk.loginAllowed = false;
  assert.deepEqual(await choose(), [['开机自启 -> false'], false]);
});

test('results that nobody saw are counted until the user looks', async () => {
  const desk = createDesk();
  const calls = windowCalls(desk.platform, desk.shell);
  const done = (report: unknown) => calls['davudov:notify-done']!(report, PAGE);
  await desk.shell.createTray();
  await desk.shell.createWindow();
  await events(desk);
  await done({ title: '甲', ok: true, stopped: true });
  // The title has 79 characters and an emoji of two UTF-16 units, 81 in all. The expected text
  // ends before the emoji and keeps no half of it. The session's id is expected to shrink from 200
  // characters to 120.
  await done({ title: `${'乙'.repeat(79)}😀`, ok: false, stopped: true, sessionId: 's'.repeat(200) });
  await done('nonsense');
  assert.equal(desk.toolTip, 'Tarnello · 3 个任务有新结果');
  assert.deepEqual(
    desk.notices.map(({ title, text }) => `${title} ${text}`),
    ['Tarnello 任务已完成：甲', `Tarnello 任务已停止：${'乙'.repeat(79)}`, 'Tarnello 任务已完成：本轮任务'],
  );
  desk.notices[1]!.onClick();
  const id = 's'.repeat(120);
  const flashes = ['flash true', 'flash true', 'flash true'];
  assert.deepEqual(await events(desk), [...flashes, 'show', 'flash false', `send davudov:open-session ${id}`]);
  assert.equal(desk.toolTip, 'Tarnello');

  // A result that arrives while the window is in front gives no notice and isn't counted, so the
  // focus has no flashing to end.
  desk.inFront = true;
  await done({ title: '丙' });
  desk.window?.onFocus();
  assert.deepEqual([desk.notices.length, await events(desk)], [3, []]);
});

test('pages colour their title bar and move the window, and nothing else', async () => {
  const desk = createDesk();
  const calls = windowCalls(desk.platform, desk.shell);
  await desk.shell.createWindow();
  await events(desk);
  await calls['davudov:titlebar']!({ color: '#123456' }, PAGE);
  await calls['davudov:titlebar']!({ symbolColor: 'red' }, PAGE);
  // Five actions leave four events. `close` gives the second `minimize`, since this desk has no
  // tray to hide in, and `quit` gives none.
  for (const action of ['minimize', 'toggle-maximize', 'reload', 'close', 'quit'])
    await calls['davudov:win']!(action, PAGE);
  assert.deepEqual(await events(desk), [
    'bar {"color":"#123456","symbolColor":"#ffffff","height":44}',
    ...['minimize', 'toggle', 'reload', 'minimize'],
  ]);
  for (const url of ['mailto:li@example.org', 'file:///etc/passwd', 'https://example.com/'])
    desk.window?.onNewWindow(url);
  assert.deepEqual(await events(desk), ['opened https://example.com/']);
});
