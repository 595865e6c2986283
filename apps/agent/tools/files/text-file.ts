import { isAscii } from 'node:buffer';
import fs from 'node:fs';
import { BYTE_ORDER_MARK, decodeText, type Encoding, encodeText, encodingOf } from '#common/encodings';

/** Logs are large, so they are read piece by piece. One becomes text before the next is read. */
const piece = Buffer.allocUnsafeSlow(1 << 20);

/** The lines of a text file, many at a time. Throws when it holds no text. */
export function* linesOf(file: string): Generator<string[]> {
  const handle = fs.openSync(file, 'r');
  try {
    const decode = pieceDecoder();
    let open: string[] = []; // what is known of a line that goes on
    let size: number;
    do {
      size = fs.readSync(handle, piece);
      const lines = decode(piece.subarray(0, size)).split('\n');
      open.push(lines.shift()!);
      const next = lines.pop();
      if (next === undefined) continue;
      yield [open.join(''), ...lines].map(withoutReturn);
      open = [next];
    } while (size > 0);
    yield [withoutReturn(open.join(''))];
  } finally {
    fs.closeSync(handle);
  }
}

function withoutReturn(line: string): string {
  return line.endsWith('\r') ? line.slice(0, -1) : line;
}

/** Up to the first letter beyond ASCII all encodings read alike; what stands around that one tells which it is. */
function pieceDecoder(): (bytes: Buffer) => string {
  let begun = false;
  let decoder: TextDecoder | null = null;
  let held = Buffer.alloc(0);
  return (next) => {
    if (!begun) requireText(next);
    begun = true;
    if (decoder) return decoder.decode(next, { stream: next.length > 0 });
    if (!held.length && isAscii(next)) return next.toString('latin1');
    const bytes = Buffer.concat([held, next]);
    // a piece may end amid a letter, which then tells nothing; no letter goes on after a blank or a comma
    const isLast = next.length < piece.length;
    const known = isLast ? bytes : bytes.subarray(0, bytes.findLastIndex((byte) => byte < 0x30) + 1);
    if (isAscii(known)) {
      held = bytes.subarray(known.length);
      return known.toString('latin1');
    }
    decoder = new TextDecoder(encodingOf(known));
    return decoder.decode(bytes, { stream: next.length > 0 });
  };
}

export function requireText(bytes: Buffer): void {
  if (isText(bytes)) return;
  throw new Error('这不是文本文件。docx、xlsx 和 PDF 里的文字是压缩过的，可以写脚本用 node:zlib 解开来读');
}

export function isText(bytes: Buffer): boolean {
  return !bytes.includes(0) || encodingOf(bytes.subarray(0, 2)).startsWith('utf-16');
}

/** What a text file holds, and how. */
export interface TextContent {
  text: string;
  encoding: Encoding;
  /** Whether the text begins with a mark that says how it was written. */
  marked: boolean;
}

export function contentOf(bytes: Buffer): TextContent {
  const encoding = encodingOf(bytes);
  const marked = encoding.startsWith('utf-16') || bytes.indexOf(BYTE_ORDER_MARK) === 0;
  return { text: decodeText(bytes), encoding, marked };
}

/** Null when the encoding lacks some of the characters. */
export function bytesOf({ text, encoding, marked }: TextContent): Buffer | null {
  return encodeText(marked ? BYTE_ORDER_MARK + text : text, encoding);
}
