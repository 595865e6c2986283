import { textOf } from '#common/text';
import { exactTime } from '#kit';

/** The local date and time, from ISO text or milliseconds; a dash where there is none that can be read. */
export function fmtTime(time: unknown): string {
  const at = new Date((time as string | number) || Number.NaN);
  return Number.isNaN(at.getTime()) ? '—' : exactTime(at.getTime());
}

/** Without the letter that some write before it. */
export const plainVersion = (version: unknown) => textOf(version).replace(/^v/i, '');
