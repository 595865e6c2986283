import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DesktopBridge } from '#contracts/desktop';
import { until } from '#tests/support';
import { startPanel } from '../platform/tray/panel.fixture.ts';
import { desktopOf } from './desktop.fixture.ts';

// The functions given to `evaluate` run in the page.
declare const davudovShell: DesktopBridge;
declare function addEventListener(name: 'storage', listener: (event: { newValue: string | null }) => void): void;

/** Waits until a frame of the page has kept these words. */
const hearOf = (words: string) =>
  new Promise<void>((resolve) => {
    addEventListener('storage', ({ newValue }) => {
      if (newValue?.includes(words)) resolve();
    });
  });

test('a closed window’s page goes on beside the clock, and nothing that was being written is lost', async (t) => {
  const panel = await startPanel(t);
  const desktop = await desktopOf(t, { DBUS_SESSION_BUS_ADDRESS: panel.address });
  const client = desktop.start();
  /** The page in the browser that was started last, once there were so many. */
  const pageIn = async (count: number, look: 'window' | 'hidden') => {
    await until(`browser ${count}`, () => desktop.browsers().length === count);
    assert.equal(desktop.browsers().at(-1), look);
    return desktop.page();
  };
  const first = await pageIn(1, 'window');
  const chat = first.frameLocator('iframe');
  await chat.getByText('先看有哪些数据').waitFor(); // its script runs
  const kept = first.evaluate(hearOf, '水泵三号的水位');
  await chat.locator('#input').fill('水泵三号的水位');
  await kept; // a busy machine takes longer to tell the page than this test to close it
  await panel.item();
  // A window that closes doesn't wait for a page that takes its time, as each does on a busy machine.
  const holdUp = "addEventListener('pagehide', () => { for (const end = Date.now() + 2000; Date.now() < end; ); })";
  await first.frames()[1]!.evaluate(holdUp);
  await first.close();
  await client.line(/窗口已收进托盘/);
  await pageIn(2, 'hidden');
  await panel.click();
  const second = await pageIn(3, 'window');
  const written = second.frameLocator('iframe').locator('#input');
  await until('what was written', async () => (await written.inputValue()) === '水泵三号的水位');

  await second.close();
  const hidden = await pageIn(4, 'hidden');
  await hidden.evaluate(() =>
    davudovShell.notify.done({ title: '查水位', sessionId: 's-1', ok: true, stopped: false }),
  );
  const notice = await until('the message', () => panel.notices[0]);
  assert.equal(notice.text, '任务已完成：查水位');
  await hidden.frameLocator('iframe').locator('#input').focus(); // as the page does by itself, though nobody looks
  await hidden.evaluate(() => davudovShell.update.status()); // told after it
  assert.match(String((await panel.properties()).ToolTip), /1 个任务有新结果/);
  notice.click();
  const third = await pageIn(5, 'window');
  await until('the session of the message', () =>
    third.evaluate(() => sessionStorage.getItem('davudov.shell.session') === 's-1'),
  );
  await panel.choose('退出');
  assert.equal(await client.exited, 0);
});
