/** Timers hold no more than this. */
const LONGEST_MS = 2 ** 31 - 1;

/** A time limit as it was configured, or the usual one where nothing usable is given. */
export function timeLimit(given: unknown, usualMs: number): number {
  const limit = Number(given);
  return limit > 0 ? Math.min(Math.ceil(limit), LONGEST_MS) : usualMs;
}
