import { timeAgo, twoDigits } from '#kit';
import { t } from '../../client/index.ts';

/** How long a turn has run: `42s`, `1m05s`. */
export function shortElapsed(since: number, now = Date.now()): string {
  const seconds = Math.max(0, Math.floor((now - since) / 1000));
  if (seconds < 60) return `${seconds}s`;
  return `${Math.floor(seconds / 60)}m${twoDigits(seconds % 60)}s`;
}

/** How long ago something was, as short as a narrow row wants it; past a week the day itself. */
export function relTime(time: number | undefined, now = Date.now()): string {
  return timeAgo(time, { now, word: t });
}
