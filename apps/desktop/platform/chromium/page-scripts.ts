import { createBridge, type PageLine } from '../../bridge.ts';

/**
 * Two scripts carry the calls of a page. One stands in the page and makes its `davudovShell`; the other one stands beside
 * the page, in a world that no page can enter, and alone can reach this program. They speak by events of the window,
 * which frames of other origins can neither send nor hear.
 */
export interface PageScripts {
  page: string;
  /** To be run in a world of its own, called `world`; there the function `world` reaches this program. */
  beside: string;
}

/** What a page keeps as long as its tab lives: unsent words, messages that wait. */
export interface TabMemory {
  origin: string;
  values: Record<string, string>;
}

/** What comes from the page. With nothing but its address it says that a new page has begun. */
export interface PageMessage {
  /** The address of the page. */
  url: string;
  /** The user has turned to the page, or to a frame in it. */
  focus?: true;
  /** The page is left, and this is what its tab knows. */
  memory?: TabMemory;
  /** Names a question, which gets one answer. */
  id?: number;
  channel?: string;
  payload?: unknown;
}

/** What goes to the page: the answer to a question, or news of a channel. */
export type HostMessage =
  { id: number; answer?: unknown; fault?: string } | { id?: undefined; channel: string; payload: unknown };

/** `memory` is what another tab knew, in whose place this one comes. */
export function pageScripts(world: string, memory: TabMemory | null): PageScripts {
  const call = (act: unknown, ...values: unknown[]) => `(${act})(${values.map((value) => JSON.stringify(value))}`;
  return {
    page: `${call(inPage, world, process.platform)}, ${createBridge});`,
    beside: `${call(besidePage, world, memory)});`,
  };
}

/** The expression that hands a message to a page, for the world beside it. */
export function handOver(world: string, message: HostMessage): string {
  return `window.dispatchEvent(new CustomEvent('${world}:in', { detail: ${JSON.stringify(JSON.stringify(message))} }))`;
}

// The functions below are sent to the page as text, so they use nothing from outside themselves.
declare const window: EventTarget & Record<string, unknown>;
declare const location: { href: string; origin: string; protocol: string };
declare const sessionStorage: Record<string, string>;

function besidePage(world: string, before: TabMemory | null): void {
  const { href, origin, protocol } = location;
  const tell = (message: object) =>
    (window[world] as (text: string) => void)(JSON.stringify({ url: href, ...message }));
  window.addEventListener('focus', () => tell({ focus: true }));
  if (window !== window.top) return;
  window.addEventListener(`${world}:out`, (event) => {
    tell({ url: location.href, ...JSON.parse((event as CustomEvent<string>).detail) });
  });
  if (protocol.startsWith('http')) {
    if (before?.origin === origin && !sessionStorage[world]) Object.assign(sessionStorage, before.values);
    sessionStorage[world] = 'known'; // a reload has the tab's own memory, which is newer
    const tellMemory = () => {
      const own = Object.entries(sessionStorage).filter(([name]) => name.startsWith('davudov.'));
      tell({ memory: { origin, values: Object.fromEntries(own) } });
    };
    window.addEventListener('storage', tellMemory); // from a frame. A window that closes has no time for a busy machine
    window.addEventListener('pagehide', () => {
      // Frames put down what they know when they are left, which comes after this page's own turn.
      for (let at = 0; at < Number(window.length); at++) {
        try {
          (window[at] as EventTarget).dispatchEvent(new Event('pagehide'));
        } catch {} // it shows something foreign
      }
      tellMemory();
    });
  }
  tell({});
}

function inPage(world: string, platform: string, makeBridge: (line: PageLine) => unknown): void {
  if (window !== window.top) return;
  const questions = new Map<number, { resolve(answer: unknown): void; reject(fault: Error): void }>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  /** The last news of each channel to which nobody listened yet: a window may open because of them. */
  const unheard = new Map<string, unknown>();
  let last = 0;
  const send = (message: object) =>
    window.dispatchEvent(new CustomEvent(`${world}:out`, { detail: JSON.stringify(message) }));
  window.addEventListener(`${world}:in`, (event) => {
    const message = JSON.parse((event as CustomEvent<string>).detail);
    if (message.id === undefined) {
      const { channel, payload } = message;
      const heard = listeners.get(channel);
      if (!heard?.size) unheard.set(channel, payload);
      for (const listener of heard ?? []) listener(payload);
      return;
    }
    const question = questions.get(message.id);
    questions.delete(message.id);
    if (message.fault === undefined) question?.resolve(message.answer);
    else question?.reject(new Error(message.fault));
  });
  const bridge = makeBridge({
    platform,
    tell: (channel, payload) => void send({ channel, payload }),
    ask: (channel, payload) =>
      new Promise((resolve, reject) => {
        questions.set(++last, { resolve, reject });
        send({ id: last, channel, payload });
      }),
    hear(channel, listener) {
      const heard = listeners.get(channel) ?? new Set();
      listeners.set(channel, heard.add(listener));
      if (unheard.has(channel)) setTimeout(listener, 0, unheard.get(channel));
      unheard.delete(channel);
      return () => heard.delete(listener);
    },
  });
  Object.defineProperty(window, 'davudovShell', { value: bridge, enumerable: true });
}
