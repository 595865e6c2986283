import { numberOf } from '#common';

const DAY_MS = 86_400_000;
const MAX_DAYS = 365;

export interface DayWindow {
  days: number;
  /** Milliseconds since 1970. */
  since: number;
}

/** The last days that a query asks for, `usual` ones when it asks for none. */
export function lastDays(asked: string | undefined, usual: number, now = Date.now()): DayWindow {
  const days = Math.min(MAX_DAYS, Math.max(1, numberOf(asked) || usual));
  return { days, since: now - days * DAY_MS };
}
