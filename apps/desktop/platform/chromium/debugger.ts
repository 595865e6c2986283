import type { ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { endOf, parseJson } from '#common';

export interface DebuggerEvent {
  method: string;
  // biome-ignore lint/suspicious/noExplicitAny: each event has parameters of its own
  params: any;
  /** The page or frame that it comes from; none when it is the browser itself. */
  sessionId?: string;
}

/** The line over which a browser is driven. It belongs to this process alone, and the browser ends with it. */
export interface Debugger {
  // biome-ignore lint/suspicious/noExplicitAny: each method has an answer of its own
  ask(method: string, params?: object, sessionId?: string): Promise<any>;
  hear(listener: (event: DebuggerEvent) => void): void;
}

type Waiting = { resolve(result: unknown): void; reject(fault: Error): void };

/** `browser` was started with `--remote-debugging-pipe` and a pipe at each of its descriptors 3 and 4. */
export function connectDebugger(browser: ChildProcess): Debugger {
  const [, , , toBrowser, fromBrowser] = browser.stdio as [never, never, never, Writable, Readable];
  const waiting = new Map<number, Waiting>();
  const listeners: ((event: DebuggerEvent) => void)[] = [];
  let last = 0;
  let closed = false;

  splitMessages(fromBrowser, (text) => {
    // biome-ignore lint/suspicious/noExplicitAny: the browser's own protocol
    const message = parseJson(text) as any;
    if (!message?.id) {
      for (const listener of listeners) listener(message);
      return;
    }
    const asked = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) asked?.reject(new Error(message.error.message));
    else asked?.resolve(message.result);
  });
  const close = () => {
    closed = true;
    for (const { reject } of waiting.values()) reject(new Error('浏览器已关闭'));
    waiting.clear();
  };
  browser.once('error', close);
  void endOf(browser).then(close); // its last words may come in after its end
  toBrowser.on('error', () => {}); // its end says it too

  return {
    ask: (method, params = {}, sessionId) =>
      new Promise((resolve, reject) => {
        if (closed) throw new Error('浏览器已关闭');
        const id = ++last;
        waiting.set(id, { resolve, reject });
        toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
      }),
    hear: (listener) => void listeners.push(listener),
  };
}

function splitMessages(stream: Readable, onMessage: (text: string) => void): void {
  let pieces: string[] = [];
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    const parts = chunk.split('\0');
    while (parts.length > 1) {
      onMessage([...pieces, parts.shift()].join(''));
      pieces = [];
    }
    pieces.push(parts[0]!);
  });
  stream.on('error', () => {});
}
