// Only what several pages write alike. A page whose times or sizes read differently keeps that format to itself.

/** The local time as `09:05`. */
export function clockTime(time: number | Date = new Date()): string {
  const at = new Date(time);
  return `${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`;
}

/** Made once: making one takes longer than drawing a whole row of a list. */
const MONTH_AND_DAY = new Intl.DateTimeFormat('zh-CN', { month: 'numeric', day: 'numeric' });

/** The date as `3/5`. */
export function monthAndDay(time: number | Date): string {
  return MONTH_AND_DAY.format(time);
}

export function twoDigits(value: number): string {
  return String(value).padStart(2, '0');
}
