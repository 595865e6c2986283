// Only what several pages write alike. A page whose times or sizes read differently keeps that format to itself.

/** The local time as `09:05`. */
export function clockTime(time: number | Date = new Date()): string {
  const at = new Date(time);
  return `${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`;
}

export function twoDigits(value: number): string {
  return String(value).padStart(2, '0');
}
