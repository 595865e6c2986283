/*
 * Starts the client while its gateway port is not served by a gateway of its own, once because
 * that gateway cannot come up and once because a foreign server holds the port. Both times the
 * same error box must name the gateway, but only in the first case does a window follow.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serve } from '#tests/support';
import { type Desktop, desktopOf } from './desktop.fixture.ts';

/** The box that names what doesn't answer; the only one that was shown. */
function boxAbout(desktop: Desktop, state: string) {
  const [gateway, pages] = [desktop.gateway, desktop.pages].map((url) => new URL(url).port);
  const text = `本地服务未就绪（${state}）。\n请检查端口 ${gateway}/${pages} 是否被占用。`;
  return [{ name: 'zenity', args: ['--error', '--no-markup', '--title=Tarnello 启动失败', `--text=${text}`] }];
}

test('a service that does not come up is named, and the window opens all the same', async (t) => {
  const desktop = await desktopOf(t, { MOCK_HOST: '192.0.2.1' });
  const client = desktop.start('--hidden');
  // `openClient` logs this after `boot` and after the window is made, so the calls are read when
  // startup is over.
  await client.line(/以隐藏模式启动/);
  assert.deepEqual(desktop.calls(), boxAbout(desktop, 'mock=false web=true'));
  const page = await desktop.page();
  const browser = await page.context().newCDPSession(page);
  assert.equal((await browser.send('Browser.getWindowForTarget')).bounds.windowState, 'minimized');
  assert.equal(await client.stop(), 0);
});

test('nobody gets into the client that another user of the machine has open', async (t) => {
  const desktop = await desktopOf(t);
  const theirs = await serve(t, (_, res) => res.end('somebody else’s chats'));
  desktop.gateway = theirs;
  // `start` passes on this same settings object, so the change has to come before it; `boxAbout`
  // takes the port from `gateway`.
  desktop.settings.DAVUDOV_MOCK_PORT = new URL(theirs).port;
  const client = desktop.start();
  assert.equal(await client.exited, 0);
  assert.deepEqual(desktop.calls(), boxAbout(desktop, 'mock=false web=true'));
  assert.match(client.output.join(), /启动失败：本地服务未就绪（mock=false web=true）/); // for a system without boxes
  assert.doesNotMatch(client.output.join(), /server\.ts/, 'nothing of this client was started');
});
