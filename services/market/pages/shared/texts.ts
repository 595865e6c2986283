import { compareVersions } from '#common/versions';
import { dayAndTime } from '#kit';

/** The local day as `2026-01-05`; a dash when there is none. */
export const dayOf = (time: unknown) => dayAndTime(time).slice(0, 10);

/** How long something has waited: `30 分钟`, `5 小时`, `1.5 天`. */
export function hoursText(hours: unknown): string {
  const value = Math.max(0, Number(hours) || 0);
  if (value < 1) return `${Math.max(1, Math.round(value * 60))} 分钟`;
  return value < 24 ? `${Math.round(value * 10) / 10} 小时` : `${(value / 24).toFixed(1)} 天`;
}

/** Orders versions by their three numbers, then by the whole text: `1.2.0-rc1` comes after `1.2.0`. */
export const cmpVersion = compareVersions('text');

/** Calls `act` with the latest arguments once nothing more has come for `ms`. */
export function debounce<Args extends unknown[]>(act: (...args: Args) => void, ms = 320): (...args: Args) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return (...args) => {
    clearTimeout(timer);
    timer = setTimeout(act, ms, ...args);
  };
}
