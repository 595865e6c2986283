import { setImmediate as nextTurn } from 'node:timers/promises';

/**
 * For long work on the event loop: await what this gives at every step. It pauses only when the work has gone on for
 * `busyMs`, so that streams and requests never wait much longer than that.
 */
export function breather(busyMs = 10): () => Promise<void> | void {
  let since = performance.now();
  return () => {
    if (performance.now() - since < busyMs) return;
    return nextTurn().then(() => {
      since = performance.now();
    });
  };
}
