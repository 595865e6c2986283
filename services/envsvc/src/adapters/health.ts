import { setTimeout as wait } from 'node:timers/promises';
import { type FetchResult, fetchJson } from '#common';

/** Asks a back end on this machine how it is. */
export function askHealth(port: number, timeoutMs: number): Promise<FetchResult> {
  return fetchJson(`http://127.0.0.1:${port}/health`, { timeoutMs, redirect: 'manual' });
}

interface Patience {
  limitMs: number;
  /** Of one question, and between two. */
  timeoutMs: number;
  pauseMs: number;
  /** Whether it has ended: then waiting is of no use. */
  hasEnded(): Promise<boolean> | boolean;
}

/**
 * Whether a back end that was just started comes up. One that takes no connections yet gets as long as one that takes
 * them and is slow to answer.
 */
export async function comesUp(port: number, { limitMs, timeoutMs, pauseMs, hasEnded }: Patience): Promise<boolean> {
  const end = performance.now() + limitMs;
  while (performance.now() < end) {
    if ((await askHealth(port, timeoutMs)).ok) return !(await hasEnded());
    if (await hasEnded()) return false;
    await wait(pauseMs);
  }
  return false;
}
