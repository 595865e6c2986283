/*
 * Puts a panel on a private message bus and checks that the Linux tray shows its icon, tip and
 * menu there, before and after the panel restarts. The bus address has to be in the environment
 * first, because `openLinuxTray` looks for the session bus there. The callbacks all write into one
 * list, so their order is checked too. A second case names a bus that doesn't exist and expects
 * the opening to fail.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { notOnWindows, setEnv, until } from '#tests/support';
import type { MenuItem } from '../host-platform.ts';
import { openLinuxTray } from './linux.ts';
import { startPanel } from './panel.fixture.ts';

test('the panel shows the icon with its menu and messages, also when it has started anew', notOnWindows, async (t) => {
  const panel = await startPanel(t);
  setEnv(t, { DBUS_SESSION_BUS_ADDRESS: panel.address });
  const chosen: string[] = [];
  const note = (what: string) => () => void chosen.push(what);
  const options = { icon: '/opt/tarnello/icon.png', title: 'Tarnello', onClick: note('click'), onLost: note('lost') };
  const tray = await openLinuxTray(options);
  t.after(tray.end);
  const items: MenuItem[] = [
    { label: '打开', click: note('open') },
    'separator',
    { label: '开机自启', checked: true, click: note('login') },
    { label: '启动', click: note('start') },
  ];
  tray.setMenu(items);
  tray.setToolTip('Tarnello · 2 个任务有新结果');
  const shown = [
    { label: '打开' },
    { type: 'separator' },
    { label: '开机自启', 'toggle-type': 'checkmark', 'toggle-state': 1 },
    { label: '启动' },
  ];
  // The second round sets nothing again: the tray keeps tip and menu itself and only has to
  // register anew.
  for (const again of [false, true]) {
    if (again) await panel.restart();
    assert.match(await panel.item(), /^org\.kde\.StatusNotifierItem-\d+-1$/);
    const { IconName, ToolTip, Menu } = await panel.properties();
    assert.deepEqual([IconName, Menu], [options.icon, '/MenuBar']);
    assert.equal((ToolTip as unknown[])[2], 'Tarnello · 2 个任务有新结果');
    assert.deepEqual(await panel.menu(), shown);
  }
  // These two have the numbers 3 and 4, so the fixture sends the first as `Event` and the second
  // as `EventGroup`.
  await panel.choose('开机自启');
  await panel.choose('启动');
  await panel.click();
  tray.notify({ title: 'Tarnello', text: '任务已完成：查水位', onClick: note('notice') });
  const notice = await until('the message', () => panel.notices[0]);
  assert.equal(notice.text, '任务已完成：查水位');
  notice.click();
  await until('the click on it', () => chosen.length === 4);
  assert.deepEqual(chosen, ['login', 'start', 'click', 'notice']);
});

test('a desktop without a place for icons says so', notOnWindows, async (t) => {
  setEnv(t, { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere/bus' });
  const options = { icon: '', title: 'Tarnello', onClick() {}, onLost() {} };
  await assert.rejects(openLinuxTray(options));
});
