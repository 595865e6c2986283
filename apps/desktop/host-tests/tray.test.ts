import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '#tests/support';
import { startPanel } from '../platform/tray/panel.fixture.ts';
import { desktopOf } from './desktop.fixture.ts';

test('a closed window’s page goes on beside the clock, and nothing that was being written is lost', async (t) => {
  const panel = await startPanel(t);
  const desktop = await desktopOf(t, { DBUS_SESSION_BUS_ADDRESS: panel.address });
  const client = desktop.start();
  const page = await desktop.page();
  const writing = page.frameLocator('iframe').locator('#input');
  await writing.fill('水泵三号的水位');
  await panel.item();
  await page.close();
  await client.line(/窗口已收进托盘/);
  const hidden = await desktop.page();
  assert.deepEqual(desktop.browsers(), ['window', 'hidden']);
  assert.equal(hidden.url(), `${desktop.pages}/shell.html`);

  await panel.click();
  await until('the window', () => desktop.browsers().length === 3);
  const next = await desktop.page();
  assert.equal(desktop.browsers()[2], 'window');
  const written = next.frameLocator('iframe').locator('#input');
  await until('what was written', async () => (await written.inputValue()) === '水泵三号的水位', 10000);
  assert.equal(await desktop.start().exited, 0, 'a second start');

  await panel.choose('退出');
  assert.equal(await client.exited, 0);
});
