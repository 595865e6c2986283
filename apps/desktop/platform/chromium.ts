import path from 'node:path';
import { startBrowser } from './chromium/browser.ts';
import { type ClientWindow, openClientWindow } from './chromium/client-window.ts';
import { copyImage, showNotice } from './chromium/page-work.ts';
import type { HostPlatform } from './host-platform.ts';
import { chooseSaveFile, showMessage } from './system/dialogs.ts';
import { downloadsFolder } from './system/folders.ts';
import { claimFolder } from './system/instance.ts';
import { joinNetwork } from './system/network.ts';
import { open, showInFolder } from './system/open.ts';
import { loginItem } from './tray/login-item.ts';
import type { SystemTray } from './tray/system-tray.ts';
import { openTray } from './tray/tray.ts';

/**
 * Shows the client in a window of the Edge, Chrome or Chromium that the machine has. Such a window has the system's own
 * title bar.
 */
export function createChromiumPlatform(): HostPlatform {
  let window: ClientWindow | null = null;
  let tray: SystemTray | null = null;
  let profile = '';
  let icon = '';
  return {
    claim(folder, onSecondStart) {
      profile = path.join(folder, 'window');
      return claimFolder(folder, onSecondStart);
    },
    async openWindow(options) {
      const { appId, title, width, height } = options;
      // The client's page comes once everything is ready for it. Until then the window is called as its empty address.
      const looks = { profile, appId, width, height, url: `data:${title},` };
      icon = options.icon;
      const opened = await openClientWindow((hidden) => startBrowser({ ...looks, hidden }), options);
      window = opened;
      return Object.assign(opened, { flash: (on: boolean) => tray?.flash?.(opened.browser.pid, on) });
    },
    async createTray(options) {
      const onLost = () => {
        tray = null;
        options.onLost();
      };
      tray = await openTray({ ...options, onLost });
      return tray;
    },
    loginItem,
    async notify(message) {
      if (tray) tray.notify(message);
      else if (window) showNotice(window.browser, icon, message);
    },
    copyImage: async (bytes) => window !== null && copyImage(window.browser, bytes),
    showMessage,
    chooseSaveFile,
    showInFolder,
    open,
    downloadsFolder,
    joinNetwork,
    async end() {
      tray?.end();
      await window?.end();
    },
  };
}
