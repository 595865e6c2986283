/*
 * Simulates the operating system for tests of the window shell. `createDesk` builds a platform
 * that notes calls in `events` and keeps the options the shell hands over, then creates the real
 * shell on top of it. A test plays the user through `choose`, `close` and the kept callbacks, and
 * compares what was noted. The platform reads the desk's fields at each call, so a test can change
 * them on the way.
 */
import { setImmediate as turn } from 'node:timers/promises';
import type { HostPlatform, MenuItem, TrayOptions, WindowOptions } from '../platform/host-platform.ts';
import { createShell } from './shell.ts';
import type { WindowShell } from './window-shell.ts';

/** A system that has everything a window can wish for, and what its user sees and does there. */
export interface Desk {
  shell: WindowShell;
  platform: HostPlatform;
  /** What happened to the window, the tray and the program, in order. */
  events: string[];
  /**
   * The options of the last window that opened. They stay after it has closed, so a test can still
   * call its callbacks.
   */
  window: WindowOptions | null;
  /** False on a machine that lets no program have a window of a browser. */
  givesWindows: boolean;
  inFront: boolean;
  toolTip: string;
  /**
   * When false, a wish to start at sign-in is dropped without an error, and `isOn` goes on
   * answering false.
   */
  loginAllowed: boolean;
  notices: { title: string; text: string; onClick(): void }[];
  /** Chooses an entry of the tray's menu. */
  choose(label: string): void;
  trayMenu: MenuItem[];
  tray: TrayOptions | null;
  /** The user closes the window. */
  close(): Promise<void>;
}

export function createDesk({ tray = true } = {}): Desk {
  let quitting = false;
  let startsAtLogin = false;
  // Joins its words with spaces, as in `flash true`. `desk` is declared further down, so this may
  // only be called once that exists.
  const note = (...words: unknown[]) => void desk.events.push(words.join(' '));
  const does = (what: string) => async () => note(what);
  const platform = {
    async openWindow(options: WindowOptions) {
      if (!desk.givesWindows) throw new Error('not here');
      desk.window = options;
      note('open', options.url, ...(options.hidden ? ['hidden'] : []));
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
    async createTray(options: TrayOptions) {
      // The tray appears a turn of the event loop later, which lets a test close the window while
      // it is still being made.
      await turn();
      if (!tray) throw new Error('no place');
      desk.tray = options;
      return {
        setToolTip(text: string) {
          desk.toolTip = text;
        },
        setMenu(items: MenuItem[]) {
          desk.trayMenu = items;
        },
      };
    },
    loginItem: {
      isOn: async () => startsAtLogin,
      async turn(on: boolean, command: string[]) {
        startsAtLogin = on && desk.loginAllowed;
        if (startsAtLogin) note(...command);
      },
    },
    notify: async (message: Desk['notices'][number]) => void desk.notices.push(message),
    open: async (target: string) => note('opened', target),
  };
  const desk: Desk = {
    platform: platform as Partial<HostPlatform> as HostPlatform,
    events: [],
    window: null,
    givesWindows: true,
    inFront: false,
    toolTip: '',
    loginAllowed: true,
    notices: [],
    trayMenu: [],
    tray: null,
    shell: createShell({
      platform: platform as Partial<HostPlatform> as HostPlatform,
      settings: { pagesPort: 18090, entry: 'shell.html', command: ['C:\\Tarnello.exe'] },
      log: note,
      onCall: () => {},
      isQuitting: () => quitting,
      quit() {
        quitting = true;
        note('quit');
      },
    }),
    choose(label) {
      // An unknown label makes the next line throw, which fails the test. The click isn't awaited.
      const found = desk.trayMenu.find((item) => item !== 'separator' && item.label === label);
      (found as { click(): void }).click();
    },
    async close() {
      if (await desk.window?.mayClose()) desk.window?.onClosed();
    },
  };
  return desk;
}
