/*
 * Holds the client's window and tray icon, and decides where the pages appear when one of them
 * can't be had. The two share the variables of `createShell`: whether a window may close, hide or
 * start hidden depends on `tray`. While there is a tray, the window is kept from closing; without
 * one, its closing ends the program. When opening a window fails, the pages move to the default
 * browser and later requests go there too.
 */
import path from 'node:path';
import { describeError } from '#common';
import type { HostWindow, Tray } from '../platform/host-platform.ts';
import { trayMenu } from './menus.ts';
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
  const entry = `${pages}/${settings.entry}`;
  let window: HostWindow | null = null;
  // Set only while a window is being opened, whereas `making` is kept for good, so the tray is
  // tried once.
  let opening: Promise<void> | null = null;
  let tray: Tray | null = null;
  let making: Promise<void> | null = null;
  /** This machine gives no window of the program's own, so its pages are in the browser that the user has. */
  let inBrowser = false;
  let unreadDone = 0;

  async function openWindow(hidden: boolean): Promise<void> {
    try {
      window = await platform.openWindow({
        ...WINDOW,
        url: entry,
        hidden: hidden && tray !== null,
        onCall: options.onCall,
        onNewWindow: openLink,
        async mayClose() {
          await making;
          if (!tray || options.isQuitting()) return true;
          log('窗口已收进托盘');
          return false;
        },
        onClosed(fault) {
          if (fault) log('页面没能在后台继续：', describeError(fault));
          window = null;
          if (!tray) options.quit();
        },
        onFocus: shell.markAllRead,
        onLost() {
          // Cleared before reopening, so that a click on the tray meanwhile joins the opening
          // instead of showing the lost window.
          window = null;
          log('窗口意外关闭，重新打开');
          shell.createWindow().catch((fault) => {
            log('窗口打不开：', describeError(fault));
            if (!tray) options.quit(); // nobody could reach this program any more
          });
        },
      });
    } catch (fault) {
      if (options.isQuitting()) return;
      log('窗口打不开，改用默认浏览器：', describeError(fault));
      await platform.open(entry);
      inBrowser = true;
      return;
    }
    if (hidden && !tray) await window.minimize();
  }

  function openLink(url: string): void {
    if (!/^https?:\/\//i.test(url)) return;
    platform.open(url).catch((fault) => log('打开链接失败：', describeError(fault)));
  }

  async function makeTray(): Promise<void> {
    const onLost = () => {
      tray = null;
      log('托盘意外关闭');
      void shell.showWindow(); // it may have been hidden there
    };
    try {
      const { icon, title } = WINDOW;
      const made = await platform.createTray({ icon, title, onClick: () => void shell.showWindow(), onLost });
      // Has to be set before `refreshTrayTip`, which writes through it.
      tray = made;
      shell.refreshTrayTip();
      await trayMenu(shell, made.setMenu, options);
    } catch (fault) {
      log('托盘创建失败（不影响主窗口）:', describeError(fault));
    }
  }

  const shell: WindowShell = {
    get window() {
      return window;
    },
    createTray() {
      making ??= makeTray();
      return making;
    },
    createWindow({ hidden = false } = {}) {
      // Calls that come during an opening share its promise, and the `hidden` of the first one
      // holds.
      opening ??= openWindow(hidden).finally(() => {
        opening = null;
      });
      return opening;
    },
    async showWindow() {
      if (inBrowser) return openLink(entry);
      try {
        // The `await` matters: without it a failing `show` would bypass the catch, and no new
        // window would be created.
        if (window) return await window.show();
      } catch (fault) {
        log('窗口打不开：', describeError(fault));
        window = null;
      }
      await shell.createWindow();
    },
    // Without a tray a hidden window could not be brought back from there, so it is minimized.
    hideWindow: async () => (tray ? window?.hide() : window?.minimize()),
    async openView(view) {
      const address = `${pages}/shell.html?view=${view}`;
      if (inBrowser) return openLink(address);
      await shell.showWindow();
      await window?.load(address);
    },
    countResult() {
      unreadDone++;
      shell.refreshTrayTip();
      window?.flash?.(true);
    },
    markAllRead() {
      // The window reports each focus here; with nothing unread, neither the tip nor the flashing
      // is touched.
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
