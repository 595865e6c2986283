import { setTimeout as wait } from 'node:timers/promises';
import { fetchJson } from './fetch.ts';

/** Whether something holds now, or does so before the limit; it is asked again after each pause. */
export async function holdsWithin(
  limitMs: number,
  pauseMs: number,
  ask: () => Promise<boolean> | boolean,
): Promise<boolean> {
  for (const end = performance.now() + limitMs; !(await ask()); await wait(pauseMs)) {
    if (performance.now() >= end) return false;
  }
  return true;
}

/** Does something again until it succeeds, so many times at most, and gives the last outcome. */
export async function inTries<Outcome extends { ok: boolean }>(
  most: number,
  pauseMs: number,
  act: () => Promise<Outcome>,
): Promise<Outcome> {
  for (let n = 1; ; n++) {
    const outcome = await act();
    if (outcome.ok || n >= most) return outcome;
    await wait(pauseMs);
  }
}

export interface StartOptions {
  limitMs: number;
  /** Between two questions. */
  pauseMs: number;
  /** Of one question. */
  timeoutMs: number;
  headers?: Record<string, string>;
  /** Whether the program has ended: then waiting is of no use, and whoever answers is another one. */
  hasEnded?(): Promise<boolean> | boolean;
}

/**
 * Whether a program that was just started answers at an address with a success. One that takes no connections yet gets as
 * long as one that takes them and is slow to answer.
 */
export async function comesUp(url: string, options: StartOptions): Promise<boolean> {
  const { limitMs, pauseMs, timeoutMs, headers, hasEnded = () => false } = options;
  let ended = false;
  const isOver = await holdsWithin(limitMs, pauseMs, async () => {
    const { ok } = await fetchJson(url, { timeoutMs, headers, redirect: 'manual' });
    ended = await hasEnded();
    return ok || ended;
  });
  return isOver && !ended;
}
