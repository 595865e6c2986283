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

/** What comes from the page. Without a channel it says that a new page has begun. */
export interface PageMessage {
  /** The address of the page. */
  url: string;
  /** Names a question, which gets one answer. */
  id?: number;
  channel?: string;
  payload?: unknown;
}

/** What goes to the page: the answer to a question, or news of a channel. */
export type HostMessage =
  { id: number; answer?: unknown; fault?: string } | { id?: undefined; channel: string; payload: unknown };

export function pageScripts(world: string): PageScripts {
  const values = [world, process.platform].map((value) => JSON.stringify(value));
  return { page: `(${inPage})(${values}, ${createBridge});`, beside: `(${besidePage})(${values[0]});` };
}

/** The expression that hands a message to a page, for the world beside it. */
export function handOver(world: string, message: HostMessage): string {
  return `window.dispatchEvent(new CustomEvent('${world}:in', { detail: ${JSON.stringify(JSON.stringify(message))} }))`;
}

// The functions below are sent to the page as text, so they use nothing from outside themselves.
declare const window: EventTarget & Record<string, unknown>;
declare const location: { href: string };

function besidePage(world: string): void {
  if (window !== window.top) return;
  const tell = window[world] as (text: string) => void;
  window.addEventListener(`${world}:out`, (event) => {
    tell(JSON.stringify({ url: location.href, ...JSON.parse((event as CustomEvent<string>).detail) }));
  });
  tell(JSON.stringify({ url: location.href }));
}

function inPage(world: string, platform: string, makeBridge: (line: PageLine) => unknown): void {
  if (window !== window.top) return;
  const questions = new Map<number, { resolve(answer: unknown): void; reject(fault: Error): void }>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  let last = 0;
  const send = (message: object) =>
    window.dispatchEvent(new CustomEvent(`${world}:out`, { detail: JSON.stringify(message) }));
  window.addEventListener(`${world}:in`, (event) => {
    const message = JSON.parse((event as CustomEvent<string>).detail);
    if (message.id === undefined) {
      for (const listener of listeners.get(message.channel) ?? []) listener(message.payload);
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
      return () => heard.delete(listener);
    },
  });
  Object.defineProperty(window, 'davudovShell', { value: bridge, enumerable: true });
}
