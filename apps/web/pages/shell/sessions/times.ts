import { monthAndDay, twoDigits } from '#kit';
import { t } from '../../client/index.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** How long a turn has run: `42s`, `1m05s`. */
export function shortElapsed(since: number, now = Date.now()): string {
  const seconds = Math.max(0, Math.floor((now - since) / 1000));
  if (seconds < 60) return `${seconds}s`;
  return `${Math.floor(seconds / 60)}m${twoDigits(seconds % 60)}s`;
}

/** How long ago something was, as short as a narrow row wants it; past a week the day itself. */
export function relTime(time: number | undefined, now = Date.now()): string {
  if (!time) return '';
  const age = now - time;
  if (age < MINUTE) return t('刚刚');
  if (age < HOUR) return `${Math.floor(age / MINUTE)}${t('分')}`;
  if (age < DAY) return `${Math.floor(age / HOUR)}${t('小时')}`;
  if (age < 7 * DAY) return `${Math.floor(age / DAY)}${t('天')}`;
  return monthAndDay(time);
}
