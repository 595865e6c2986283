export function isRecord(value: unknown): value is Record<string, unknown> {
  return value !== null && typeof value === 'object' && !Array.isArray(value);
}

/** The value itself when it is a record, else an empty one. */
export function asRecord(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

/** The value itself when it is a list, else an empty one. */
export function asList<T = unknown>(value: unknown): T[] {
  return Array.isArray(value) ? value : [];
}

/** The records in a list; none when the value is no list. */
export function recordsIn(value: unknown): Record<string, unknown>[] {
  return asList(value).filter(isRecord);
}

export function isAbsent(value: unknown): value is undefined | null {
  return value === undefined || value === null;
}

/** Makes a record that was just built immutable, with all that it holds. */
export function deepFreeze<T>(value: T): T {
  if (value !== null && typeof value === 'object') Object.values(Object.freeze(value)).forEach(deepFreeze);
  return value;
}

/** What a JSON text says; undefined when it is none. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** What a piece of an address says; null when one of its escapes is damaged. */
export function unescaped(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}

/** The text of a value that should be one: trimmed, and empty for anything that is no text or number. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : typeof value === 'number' ? String(value) : '';
}

/** The number that a value is or spells; NaN for anything else, an empty text and null included. */
export function numberOf(value: unknown): number {
  return typeof value === 'number' ? value : typeof value === 'string' && value.trim() ? Number(value) : Number.NaN;
}

/** An address to which a path can be added. */
export function withoutSlash(address: string): string {
  return address.replace(/\/+$/, '');
}

/** How many a caller gets: the whole number that it names, from 1 to `most`, or the usual one when it names none. */
export function countWithin(named: unknown, usual: number, most: number): number {
  return Math.min(Math.max(Math.trunc(numberOf(named)) || usual, 1), most);
}

/** What an approver reads of somebody else's words: nothing in it moves the cursor or turns the line around. */
export function plainLine(text: string): string {
  return text.replace(/[\p{Cc}\p{Cf}]/gu, '\uFFFD');
}

/** One line about any fault. */
export function describeError(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** What people read of somebody who was asked and has said nothing. */
export function silenceText(limitMs: number): string {
  return `${limitMs / 1000} 秒内没有应答`;
}

/** A file's size in the chat, for the user and the model alike: `900 B`, `2 KB`, `1.0 MB`. */
export function humanSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${Math.round(bytes / 1024)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

/** At most `max` characters (Unicode code points); `mark` follows a text that was cut. */
export function cutPoints(text: string, max: number, mark = ''): string {
  if (text.length <= max) return text;
  const points = [...text.slice(0, 2 * max + 1)]; // a character takes two units at most
  return points.length <= max ? text : points.slice(0, max).join('') + mark;
}

/** At most `max` UTF-16 units, one fewer where the cut would halve a character; `mark` follows a text that was cut. */
export function cutUnits(text: string, max: number, mark = ''): string {
  if (text.length <= max) return text;
  const last = text.charCodeAt(max - 1);
  const halved = last >= 0xd800 && last <= 0xdbff;
  return text.slice(0, halved ? max - 1 : max) + mark;
}

/** The beginning and the end of a text of more than `max` UTF-16 units, with `mark` between them. */
export function cutMiddle(text: string, max: number, mark: string): string {
  if (text.length <= max) return text;
  const half = Math.floor(max / 2);
  const from = text.length - half;
  const halved = text.charCodeAt(from) >= 0xdc00 && text.charCodeAt(from) <= 0xdfff;
  return cutUnits(text, half, mark) + text.slice(halved ? from + 1 : from);
}

/** Orders records by an ISO 8601 time, the latest first. */
export function newestFirst<T>(timeOf: (record: T) => string): (a: T, b: T) => number {
  return (a, b) => {
    const [one, other] = [timeOf(a), timeOf(b)];
    return one < other ? 1 : one > other ? -1 : 0;
  };
}
