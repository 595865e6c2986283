import type { ChildProcess } from 'node:child_process';
import { endOf, killTree } from '#common';
import type { HostWindow, WindowOptions } from '../host-platform.ts';
import { connectDebugger, type Debugger } from './debugger.ts';
import { openLine, WORLD } from './line.ts';
import { pageScripts, type TabMemory } from './page-scripts.ts';

/** The window of one browser, and its page as this program reaches it. */
export interface BrowserWindow extends Omit<HostWindow, 'hide' | 'flash'> {
  pid: number;
  /** Runs a function beside the page, where the page can't see it. */
  // biome-ignore lint/suspicious/noExplicitAny: what a function takes and gives is known where it is written
  run(act: (...values: any[]) => unknown, ...values: unknown[]): Promise<any>;
  hasEnded(): boolean;
  /** Ends the browser, and gives what the page's tab knew. */
  end(): Promise<TabMemory | null>;
}

/** Nothing in the window calls anybody. An app may ask no other server, and this is the one way that no policy closes. */
const NO_CALLS = "for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) delete window[name];";

const AUTO_ATTACH = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };
const END_LIMIT_MS = 3000;
/** The first start after a sign-in takes its time. */
const LINE_LIMIT_MS = 45_000;
/** A browser that breaks down sooner would do so again and again. */
const YOUNG_MS = 10_000;

type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/**
 * Takes over the window that a browser has just opened, and shows the page there. `memory` is what the tab knew in whose
 * place this one comes.
 */
export async function driveWindow(
  browser: ChildProcess,
  options: WindowOptions,
  memory: TabMemory | null = null,
): Promise<BrowserWindow> {
  const ended = endOf(browser); // with all that it has told
  const debug = connectDebugger(browser);
  const { targetId, sessionId } = await attach(browser, debug).catch((fault) => {
    killTree(browser);
    throw fault;
  });
  const page = (method: string, params?: object) => debug.ask(method, params, sessionId);
  const line = openLine(debug, sessionId, options, memory);
  refuseWindows(debug, targetId, options);
  watchEnd(ended, debug, targetId, options);
  const scripts = pageScripts(WORLD, memory);
  await Promise.all([
    page('Page.enable'),
    page('Runtime.enable'), // else nothing is told of the page's calls
    page('Runtime.addBinding', { name: WORLD, executionContextName: WORLD }),
    page('Page.addScriptToEvaluateOnNewDocument', { source: NO_CALLS }),
    page('Page.addScriptToEvaluateOnNewDocument', { source: scripts.page }),
    page('Page.addScriptToEvaluateOnNewDocument', { source: scripts.beside, worldName: WORLD }),
    page('Target.setAutoAttach', AUTO_ATTACH),
    page('Emulation.setDefaultBackgroundColorOverride', { color: colorOf(options.background) }),
  ]);
  await permit(debug, new URL(options.url).origin);
  const hasEnded = () => browser.exitCode !== null || browser.signalCode !== null;
  const driven: BrowserWindow = {
    pid: browser.pid!,
    ...windowStates(debug, targetId, page, line.run),
    load: async (url) => void (await page('Page.navigate', { url })),
    reload: () => page('Page.reload'),
    send: (channel, payload) => line.tell({ channel, payload }),
    run: line.run,
    hasEnded,
    async end() {
      const timer = setTimeout(killTree, END_LIMIT_MS, browser);
      await line.run(() => window.dispatchEvent(new Event('pagehide'))).catch(() => {}); // it isn't told of this end
      debug.ask('Browser.close').catch(() => {});
      await ended;
      clearTimeout(timer);
      return line.memory();
    },
  };
  await driven.load(options.url);
  return driven;
}

declare const document: { visibilityState: string; hasFocus(): boolean };
declare const window: EventTarget;

/** What this program does for the client's pages needs no question to the user. A browser that refuses this will ask. */
async function permit(debug: Debugger, origin: string): Promise<void> {
  for (const name of ['notifications', 'clipboard-write']) {
    const permission = { permission: { name }, setting: 'granted', origin };
    await debug.ask('Browser.setPermission', permission).catch(() => {});
  }
}

/** `#0b0e13` in the browser's own words. */
function colorOf(text: string): { r: number; g: number; b: number } {
  const [r, g, b] = [1, 3, 5].map((at) => Number.parseInt(text.slice(at, at + 2), 16)) as [number, number, number];
  return { r, g, b };
}

/** The page with which the browser began. Where a policy forbids the line to it, the browser never answers. */
async function attach(browser: ChildProcess, debug: Debugger): Promise<{ targetId: string; sessionId: string }> {
  const created = new Promise<string>((resolve, reject) => {
    const fail = (why: string) => reject(new Error(why));
    browser.once('error', reject).once('exit', () => fail('浏览器没有打开窗口'));
    browser.stderr?.setEncoding('utf8').on('data', (text: string) => {
      if (/remote debugging is disallowed/i.test(text)) fail('这台电脑的策略不允许控制浏览器窗口');
    });
    setTimeout(fail, LINE_LIMIT_MS, '浏览器没有回应').unref();
    debug.hear(({ method, params }) => {
      if (method === 'Target.targetCreated') resolve(params.targetInfo.targetId);
    });
  });
  const discover = debug.ask('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] });
  const [targetId] = await Promise.all([created, discover]);
  const { sessionId } = await debug.ask('Target.attachToTarget', { targetId, flatten: true });
  return { targetId, sessionId };
}

/** Closes every further window at once. Pages in frames ask for them too, and some frames are pages of their own here. */
function refuseWindows(debug: Debugger, own: string, { onNewWindow }: WindowOptions): void {
  debug.hear(({ method, params, sessionId }) => {
    // A click with Ctrl wants a new tab, which is told in another way.
    const isTab = method === 'Page.frameRequestedNavigation' && /^new/.test(params.disposition);
    if (method === 'Page.windowOpen' || isTab) onNewWindow(params.url);
    if (method === 'Target.targetCreated' && params.targetInfo.targetId !== own) {
      debug.ask('Target.closeTarget', { targetId: params.targetInfo.targetId }).catch(() => {});
    }
    if (method === 'Target.attachedToTarget' && sessionId) {
      debug.ask('Page.enable', {}, params.sessionId).catch(() => {});
      debug.ask('Target.setAutoAttach', AUTO_ATTACH, params.sessionId).catch(() => {});
    }
  });
}

function watchEnd(ended: Promise<unknown>, debug: Debugger, own: string, options: WindowOptions): void {
  const since = Date.now();
  let closed = false;
  debug.hear(({ method, params }) => {
    if (method !== 'Target.targetDestroyed' || params.targetId !== own) return;
    closed = true;
    options.onClosed();
  });
  void ended.then(() => {
    if (closed) return;
    if (Date.now() - since < YOUNG_MS) options.onClosed();
    else options.onLost();
  });
}

function windowStates(
  debug: Debugger,
  targetId: string,
  page: (method: string) => Promise<unknown>,
  run: BrowserWindow['run'],
) {
  const current = async (): Promise<{ windowId: number; bounds: { windowState: WindowState } }> =>
    debug.ask('Browser.getWindowForTarget', { targetId });
  const become = async (windowState: WindowState) => {
    const { windowId, bounds } = await current();
    const { windowState: before } = bounds;
    // Some changes go by way of the usual state. The others don't, or a window would forget that it was maximised.
    const detour = before === 'fullscreen' || (before === 'minimized' && windowState === 'maximized');
    for (const step of new Set<WindowState>(detour ? ['normal', windowState] : [windowState])) {
      await debug.ask('Browser.setWindowBounds', { windowId, bounds: { windowState: step } });
    }
  };
  const is = async (windowState: WindowState) => (await current()).bounds.windowState === windowState;
  return {
    async show() {
      if (await is('minimized')) await become('normal');
      await page('Page.bringToFront');
    },
    minimize: () => become('minimized'),
    toggleMaximize: async () => become((await is('maximized')) ? 'normal' : 'maximized'),
    isInFront: async () =>
      !(await is('minimized')) && run(() => document.visibilityState === 'visible' && document.hasFocus()),
  };
}
