import { isAbsent, numberOf } from '#common';

/** What takes two columns in a terminal, from first to last code point. */
const WIDE = [
  [0x1100, 0x115f],
  [0x2e80, 0xa4cf],
  [0xac00, 0xd7a3],
  [0xf900, 0xfaff],
  [0xfe30, 0xfe6f],
  [0xff00, 0xff60],
  [0xffe0, 0xffe6],
  [0x20000, 0x3fffd],
] as const;

/** How many terminal columns a text takes. */
export function displayWidth(value: unknown): number {
  let width = 0;
  for (const character of cellText(value)) {
    const point = character.codePointAt(0)!;
    width += WIDE.some(([first, last]) => point >= first && point <= last) ? 2 : 1;
  }
  return width;
}

export function padDisplay(value: unknown, width: number): string {
  const text = cellText(value);
  return text + ' '.repeat(Math.max(0, width - displayWidth(text)));
}

export interface TableOptions {
  /** Blanks between two columns. */
  gap?: number;
  widths?: number[];
}

/** A table for a terminal, with a rule under its headers. Nothing is ever cut. */
export function renderTable(headers: string[], rows: unknown[][], options: TableOptions = {}): string {
  const gap = ' '.repeat(options.gap ?? 2);
  const widths = options.widths ?? headers.map((header, at) => widest([header, ...rows.map((row) => row[at])]));
  const line = (cells: unknown[]) =>
    cells
      .map((cell, at) => (at < cells.length - 1 ? padDisplay(cell, widths[at] ?? 0) : cellText(cell)))
      .join(gap)
      .trimEnd();
  return [line(headers), widths.map((width) => '─'.repeat(width)).join(gap), ...rows.map(line)].join('\n');
}

function widest(cells: unknown[]): number {
  return cells.reduce<number>((most, cell) => Math.max(most, displayWidth(cell)), 0);
}

function cellText(value: unknown): string {
  return isAbsent(value) ? '' : String(value);
}

/** Local time as `MM-DD HH:mm:ss`; whatever is no time comes back as its own text. */
export function formatTime(ms: unknown): string {
  const time = new Date(numberOf(ms));
  if (Number.isNaN(time.getTime())) return cellText(ms);
  const two = (part: number) => String(part).padStart(2, '0');
  const day = [time.getMonth() + 1, time.getDate()].map(two).join('-');
  return `${day} ${[time.getHours(), time.getMinutes(), time.getSeconds()].map(two).join(':')}`;
}

export function formatDuration(ms: unknown): string {
  const duration = numberOf(ms) || 0;
  return duration < 1000 ? `${duration}ms` : `${(Math.round(duration / 100) / 10).toFixed(1)}s`;
}

/** Up to here nothing of a token is shown. */
const SHORT_TOKEN = 4;

/** An authorization header that may be shown: enough of the token to tell two apart. */
export function maskAuthorization(header: unknown): string {
  const [, scheme, token] = /^(\S+)\s+(\S.*)$/s.exec(cellText(header)) ?? [];
  if (!scheme || !token) return '（无）';
  return `${scheme} ${token.length > SHORT_TOKEN ? `${token.slice(0, 4)}…${token.slice(-2)}` : '…'}`;
}
