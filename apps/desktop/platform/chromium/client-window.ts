import type { ChildProcess } from 'node:child_process';
import { endOf, killTree } from '#common';
import type { HostWindow, WindowOptions } from '../host-platform.ts';
import type { TabMemory } from './page-scripts.ts';
import { type BrowserWindow, driveWindow } from './window.ts';

/** The client's page, in a window or out of sight. */
export interface ClientWindow extends Omit<HostWindow, 'flash'> {
  /** What shows the page now. */
  readonly browser: BrowserWindow;
  end(): Promise<void>;
}

/**
 * A browser's window can't be hidden, and ends its page when it closes. So another browser without a window takes the
 * page over then, and scheduled tasks go on; the next window takes it back. There is only one at a time, for they share
 * what they keep.
 */
export async function openClientWindow(
  start: (hidden: boolean) => ChildProcess,
  options: WindowOptions,
): Promise<ClientWindow> {
  let browser: BrowserWindow;
  let isHidden = false;
  /** Tells the browser that shows the page from those that were ended for it. */
  let current = 0;
  let moving = Promise.resolve();

  async function open(hidden: boolean, memory: TabMemory | null): Promise<void> {
    const mine = ++current;
    let isOpen = false;
    let isClosed = false;
    const leave = async () => {
      if (hidden || (await options.mayClose())) options.onClosed();
      else move(true).catch(options.onClosed);
    };
    const onClosed = () => {
      isClosed = true;
      if (isOpen && mine === current) void leave();
    };
    const onLost = () => {
      if (mine !== current) return;
      if (hidden) move(true).catch(options.onClosed);
      else options.onLost();
    };
    const onFocus = () => {
      if (!hidden) options.onFocus(); // a page out of sight has the focus as well
    };
    const child = start(hidden);
    const ended = endOf(child);
    try {
      browser = await driveWindow(child, { ...options, onClosed, onLost, onFocus }, memory);
    } catch (fault) {
      const goesOn = isClosed && !hidden && !(await options.mayClose()); // before the page was there
      if (isClosed && !goesOn) options.onClosed();
      killTree(child);
      if (!goesOn) throw fault;
      await ended;
      return open(true, memory);
    }
    [isOpen, isHidden] = [true, hidden];
    if (isClosed) await leave();
  }
  /** One after the other: the user may click while the last window still closes. */
  function move(hidden: boolean): Promise<void> {
    const moved = moving.then(async () => {
      if (hidden === isHidden && !browser.hasEnded()) return;
      current++;
      await open(hidden, await browser.end());
    });
    moving = moved.catch(() => {});
    return moved;
  }

  await open(options.hidden ?? false, null);
  return {
    get browser() {
      return browser;
    },
    load: (url) => browser.load(url),
    reload: () => browser.reload(),
    send: (channel, payload) => browser.send(channel, payload),
    minimize: () => browser.minimize(),
    toggleMaximize: () => browser.toggleMaximize(),
    isInFront: async () => !isHidden && browser.isInFront(),
    hide: () => move(true),
    async show() {
      await move(false);
      await browser.show();
    },
    async end() {
      current++;
      await moving;
      await browser.end();
    },
  };
}
