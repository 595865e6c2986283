import type { HostPlatform, Menu, MenuItem, WindowOptions } from '../platform/host-platform.ts';
import { createShell } from './shell.ts';
import type { WindowShell } from './window-shell.ts';

/** A system that has everything a window can wish for, and what its user sees and does there. */
export interface Desk {
  shell: WindowShell;
  platform: HostPlatform;
  /** What happened to the window, the tray and the program, in order. */
  events: string[];
  window: WindowOptions | null;
  inFront: boolean;
  toolTip: string;
  loginAllowed: boolean;
  notices: { title: string; text: string; onClick(): void }[];
  /** Chooses an entry of the tray's menu, or of a menu of the window. */
  choose(label: string): void;
  trayMenu: MenuItem[];
  /** The user closes the window. */
  close(): void;
}

export function createDesk({ tray = true } = {}): Desk {
  let menus: Menu[] = [];
  let quitting = false;
  let startsAtLogin = false;
  const note = (...words: unknown[]) => void desk.events.push(words.join(' '));
  const does = (what: string) => async () => note(what);
  const platform = {
    async openWindow(options: WindowOptions) {
      desk.window = options;
      note('open', options.url);
      return {
        load: async (url: string) => note('load', url),
        reload: does('reload'),
        show: does('show'),
        hide: does('hide'),
        minimize: does('minimize'),
        toggleMaximize: does('toggle'),
        isInFront: async () => desk.inFront,
        setTitleBar: (bar: object) => note('bar', JSON.stringify(bar)),
        flash: (on: boolean) => note('flash', on),
        send: (channel: string, payload: unknown) => note('send', channel, payload),
      };
    },
    setMenus(all: Menu[]) {
      menus = all;
    },
    createTray() {
      if (!tray) throw new Error('no place');
      return {
        setToolTip(text: string) {
          desk.toolTip = text;
        },
        setMenu(items: MenuItem[]) {
          desk.trayMenu = items;
        },
        get startsAtLogin() {
          return startsAtLogin;
        },
        set startsAtLogin(on) {
          startsAtLogin = on && desk.loginAllowed;
        },
      };
    },
    notify: async (message: Desk['notices'][number]) => void desk.notices.push(message),
    showMessage: async ({ title, text, detail }: { title: string; text: string; detail?: string }) =>
      note(title, text, detail),
    open: async (target: string) => note('opened', target),
    viewVersion: () => 'Browser 1',
  };
  const desk: Desk = {
    platform: platform as Partial<HostPlatform> as HostPlatform,
    ...{ events: [], window: null, inFront: false, toolTip: '', loginAllowed: true, notices: [], trayMenu: [] },
    shell: createShell({
      platform: platform as Partial<HostPlatform> as HostPlatform,
      settings: { gatewayPort: 18080, pagesPort: 18090, entry: 'shell.html', userDataDir: '/home/li/Tarnello' },
      appVersion: () => '1.2.3',
      log: note,
      onCall: () => {},
      isQuitting: () => quitting,
      quit() {
        quitting = true;
        note('quit');
      },
    }),
    choose(label) {
      const items = [...desk.trayMenu, ...menus.flatMap((menu) => menu.items)];
      const found = items.find((item) => item !== 'separator' && item.label === label);
      (found as { click(): void }).click();
    },
    close() {
      if (desk.window?.mayClose()) desk.window.onClosed();
    },
  };
  return desk;
}
