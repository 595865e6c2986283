// Only what several pages write alike. A page whose times or sizes read differently keeps that format to itself.

/** The local time as `09:05`. */
export function clockTime(time: number | Date = new Date()): string {
  const at = new Date(time);
  return `${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`;
}

/** The same to the second, `09:05:30`: when something was read last. */
export function clockSeconds(time: number | string | Date = new Date()): string {
  return new Date(time).toLocaleTimeString('zh-CN');
}

/** Made once: making one takes longer than drawing a whole row of a list. */
const MONTH_AND_DAY = new Intl.DateTimeFormat('zh-CN', { month: 'numeric', day: 'numeric' });

/** The date as `3/5`. */
export function monthAndDay(time: number | Date): string {
  return MONTH_AND_DAY.format(time);
}

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

interface AgoOptions {
  now?: number;
  /** Between number and unit. */
  gap?: string;
  /** Gives a word in the reader's language. */
  word?(text: string): string;
}

/** How long ago a time was: `刚刚`, `5分`, `3小时` or `6天`, then the date. Empty for none. */
export function timeAgo(
  time: number | undefined,
  { now = Date.now(), gap = '', word = String }: AgoOptions = {},
): string {
  if (!time) return '';
  const age = now - time;
  if (age < MINUTE) return word('刚刚');
  if (age < HOUR) return Math.floor(age / MINUTE) + gap + word('分');
  if (age < DAY) return Math.floor(age / HOUR) + gap + word('小时');
  return age < 7 * DAY ? Math.floor(age / DAY) + gap + word('天') : monthAndDay(time);
}

/** The local time as `2026-01-05 09:07`, from milliseconds or ISO text; a dash when there is none. */
export function dayAndTime(time: unknown): string {
  const at = new Date((time as string | number) || Number.NaN);
  if (Number.isNaN(at.getTime())) return '—';
  return `${at.getFullYear()}-${twoDigits(at.getMonth() + 1)}-${twoDigits(at.getDate())} ${clockTime(at)}`;
}

/** The local time to the second, as `2026/1/5 09:07:30`; a dash for none, and what is no time as it came. */
export function exactTime(time: string | number | null | undefined): string {
  if (!time) return '—';
  const at = new Date(time);
  return Number.isNaN(at.getTime()) ? String(time) : EXACT_TIME.format(at);
}

const EXACT_TIME = new Intl.DateTimeFormat('zh-CN', {
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
});

/** A number of bytes as `512 B`, `1.5 KB` or `300.0 MB`; a dash when it is none. */
export function fileSize(bytes: unknown): string {
  if (typeof bytes !== 'number' || !Number.isFinite(bytes)) return '—';
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

/** A count in a few characters: `999`, `1.5k`, `2.50M` or `3.00B`. What is no number counts as 0. */
export function shortNumber(value: unknown): string {
  const number = Number(value) || 0;
  if (number >= 1e9) return `${(number / 1e9).toFixed(2)}B`;
  if (number >= 1e6) return `${(number / 1e6).toFixed(2)}M`;
  return number >= 1e3 ? `${(number / 1e3).toFixed(1)}k` : String(Math.round(number));
}

/** A value to be shown; a dash in place of a missing or empty one. */
export function orDash(value: unknown): unknown {
  return value === undefined || value === null || value === '' ? '—' : value;
}

export function twoDigits(value: number): string {
  return String(value).padStart(2, '0');
}
