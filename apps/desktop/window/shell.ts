import path from 'node:path';
import { describeError } from '#common';
import type { HostWindow, Tray } from '../platform/host-platform.ts';
import { applicationMenus, trayMenu } from './menus.ts';
import type { ShellOptions, WindowShell } from './window-shell.ts';

export const TITLE_BAR_HEIGHT = 44;
const ICON = path.join(import.meta.dirname, '..', 'icon.png');

const WINDOW = {
  appId: 'com.davudov.tarnello',
  title: 'Tarnello',
  icon: ICON,
  width: 1480,
  height: 940,
  minWidth: 1100,
  minHeight: 720,
  background: '#0b0e13',
  titleBar: { color: '#007D73', symbolColor: '#FFFFFF', height: TITLE_BAR_HEIGHT },
};

export function createShell(options: ShellOptions): WindowShell {
  const { platform, settings, log } = options;
  const pages = `http://127.0.0.1:${settings.pagesPort}`;
  let window: HostWindow | null = null;
  let opening: Promise<void> | null = null;
  let tray: Tray | null = null;
  let unreadDone = 0;

  async function openWindow(): Promise<void> {
    window = await platform.openWindow({
      ...WINDOW,
      url: `${pages}/${settings.entry}`,
      onCall: options.onCall,
      onNewWindow(url) {
        if (!/^https?:\/\//i.test(url)) return;
        platform.open(url).catch((fault) => log('打开链接失败：', describeError(fault)));
      },
      mayClose() {
        if (!tray || options.isQuitting()) return true;
        void window?.hide();
        log('窗口已收进托盘');
        return false;
      },
      onClosed() {
        window = null;
        if (!tray) options.quit();
      },
      onFocus: shell.markAllRead,
      onLost() {
        window = null;
        log('窗口意外关闭，重新打开');
        shell.createWindow().catch((fault) => {
          log('窗口打不开：', describeError(fault));
          if (!tray) options.quit(); // nobody could reach this program any more
        });
      },
    });
    platform.setMenus?.(applicationMenus(shell, options));
  }

  const shell: WindowShell = {
    get window() {
      return window;
    },
    createTray() {
      if (tray) return;
      try {
        const made = platform.createTray({ icon: ICON, onClick: () => void shell.showWindow() });
        made.setMenu(trayMenu(shell, made, options));
        tray = made;
        shell.refreshTrayTip();
      } catch (fault) {
        log('托盘创建失败（不影响主窗口）:', describeError(fault));
      }
    },
    createWindow() {
      opening ??= openWindow().finally(() => {
        opening = null;
      });
      return opening;
    },
    async showWindow() {
      if (window) await window.show();
      else await shell.createWindow();
    },
    openView: async (view) => window?.load(`${pages}/shell.html?view=${view}`),
    countResult() {
      unreadDone++;
      shell.refreshTrayTip();
      window?.flash?.(true);
    },
    markAllRead() {
      if (!unreadDone) return;
      unreadDone = 0;
      shell.refreshTrayTip();
      window?.flash?.(false);
    },
    refreshTrayTip() {
      try {
        tray?.setToolTip(unreadDone ? `Tarnello · ${unreadDone} 个任务有新结果` : 'Tarnello');
      } catch {} // the notice of a result matters more
    },
  };
  return shell;
}
