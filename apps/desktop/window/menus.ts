/*
 * Builds the tray's menu out of the shell's actions and the system's setting for the start at
 * sign-in, and hands it to `show`.
 */
import type { MenuItem } from '../platform/host-platform.ts';
import type { ShellOptions, WindowShell } from './window-shell.ts';

const VIEWS = { chat: '对话', catalog: '数据目录', audit: '审计', settings: '设置' };

/** It is built anew after each switch of its box, which shows what the system made of the wish. */
export async function trayMenu(
  shell: WindowShell,
  show: (items: MenuItem[]) => void,
  options: ShellOptions,
): Promise<void> {
  const { platform, settings, log, quit } = options;
  const startsAtLogin = await platform.loginItem.isOn();
  const views = Object.entries(VIEWS).map(([view, label]) => ({ label, click: () => void shell.openView(view) }));
  show([
    { label: '打开Tarnello', click: () => void shell.showWindow() },
    'separator',
    ...views,
    'separator',
    {
      label: '开机自启',
      checked: startsAtLogin,
      // `startsAtLogin` is fixed when the menu is built. Without the rebuild at the end, a second
      // click would ask for the same state again.
      async click() {
        await platform.loginItem.turn(!startsAtLogin, [...settings.command, '--hidden']);
        log('开机自启 ->', await platform.loginItem.isOn());
        await trayMenu(shell, show, options);
      },
    },
    { label: '退出', click: quit },
  ]);
}
