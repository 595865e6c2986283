import { isUtf8 } from 'node:buffer';
import { plainLine, textOf } from './text.ts';

/** Text as a header carries it, which knows bytes alone: `readHeader` understands it. */
export function headerText(text: string): string {
  return Buffer.from(plainLine(text)).toString('latin1');
}

/** The text of a header, whatever its sender's language; empty for none. */
export function readHeader(value: unknown): string {
  const bytes = Buffer.from(textOf(value), 'latin1');
  return isUtf8(bytes) ? bytes.toString() : textOf(value);
}
