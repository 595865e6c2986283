import path from 'node:path';
import { startBrowser } from './chromium/browser.ts';
import { copyImage, showNotice } from './chromium/page-work.ts';
import { type BrowserWindow, driveWindow } from './chromium/window.ts';
import type { HostPlatform } from './host-platform.ts';
import { chooseSaveFile, showMessage } from './system/dialogs.ts';
import { downloadsFolder } from './system/folders.ts';
import { claimFolder } from './system/instance.ts';
import { systemFetch } from './system/network.ts';
import { open, showInFolder } from './system/open.ts';

/**
 * Shows the client in a window of the Edge, Chrome or Chromium that the machine has. Such a window has the system's own
 * title bar, and no icon beside the clock.
 */
export function createChromiumPlatform(): HostPlatform {
  let window: BrowserWindow | null = null;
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
      const browser = startBrowser({ profile, appId, width, height, url: `data:${title},` });
      icon = options.icon;
      window = await driveWindow(browser, options);
      return window;
    },
    createTray() {
      throw new Error('浏览器窗口没有托盘');
    },
    async notify(message) {
      if (window) showNotice(window, icon, message);
    },
    copyImage: async (bytes) => window !== null && copyImage(window, bytes),
    showMessage,
    chooseSaveFile,
    showInFolder,
    open,
    downloadsFolder,
    fetch: systemFetch,
    viewVersion: () => window?.version ?? '',
    end: async () => window?.end(),
  };
}
