import assert from 'node:assert/strict';
import { test } from 'node:test';
import { desktopOf } from './desktop.fixture.ts';

test('a service that does not come up is named, and the window opens all the same', async (t) => {
  const desktop = await desktopOf(t, { DAVUDOV_MOCK_PORT: '70000' });
  const client = desktop.start('--hidden');
  await client.line(/以隐藏模式启动/);
  const [{ name, args } = assert.fail('no box')] = desktop.calls();
  const port = new URL(desktop.pages).port;
  const text = `本地服务未就绪（mock=false web=true）。\n请检查端口 70000/${port} 是否被占用。`;
  assert.deepEqual(
    [name, ...args],
    ['zenity', '--error', '--no-markup', '--title=Tarnello 启动失败', `--text=${text}`],
  );
  const page = await desktop.page();
  const browser = await page.context().newCDPSession(page);
  assert.equal((await browser.send('Browser.getWindowForTarget')).bounds.windowState, 'minimized');
  assert.equal(await client.stop(), 0);
});
