import { isUtf8 } from 'node:buffer';

/** How a text was written. A Chinese Windows knows all of these: Notepad, Excel and PowerShell each have their own. */
export type Encoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'gb18030';

/** Stands at the beginning of a text file and says how it was written. Excel takes UTF-8 for GBK without it. */
export const BYTE_ORDER_MARK = '\ufeff';

export function encodingOf(bytes: Uint8Array): Encoding {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be';
  const isSound = isUtf8(bytes) ? !isSoundByChance(bytes) : isDamagedUtf8(bytes);
  return isSound ? 'utf-8' : 'gb18030';
}

/** 水位 and 状态 in GBK are sound UTF-8 as well, but of phonetic, Armenian or Hebrew letters alone. */
function isSoundByChance(bytes: Uint8Array): boolean {
  const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes);
  return /[\u0250-\u02ff\u0530-\u05ff]/.test(text) && !/[\u0800-\uffff]/.test(text);
}

/** A log that was cut amid a character is still readable; a text in another encoding comes out damaged all over. */
function isDamagedUtf8(bytes: Uint8Array): boolean {
  const text = new TextDecoder().decode(bytes);
  let damaged = 0;
  let sound = 0;
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    if (unit === 0xfffd) damaged++;
    else if (unit > 0x7f) sound++;
  }
  return damaged * 10 < sound;
}

/** A text file's text, without its mark. */
export function decodeText(bytes: Uint8Array): string {
  return new TextDecoder(encodingOf(bytes)).decode(bytes);
}

/** The bytes of a text in an encoding; null when it has characters that the encoding lacks. Adds no mark. */
export function encodeText(text: string, encoding: Encoding): Buffer | null {
  if (encoding === 'utf-8') return Buffer.from(text);
  if (encoding !== 'gb18030') {
    const bytes = Buffer.from(text, 'utf16le');
    return encoding === 'utf-16le' ? bytes : bytes.swap16();
  }
  const bytes = Buffer.alloc(text.length * 2);
  let end = 0;
  for (const char of text) {
    const code = char < '\x80' ? char.charCodeAt(0) : chineseCodes().get(char);
    if (code === undefined) return null;
    end = code < 0x80 ? bytes.writeUInt8(code, end) : bytes.writeUInt16BE(code, end);
  }
  return bytes.subarray(0, end);
}

let codes: Map<string, number> | null = null;

/** The runtime can only decode this encoding; what its two-byte codes mean is turned round here. */
function chineseCodes(): Map<string, number> {
  if (codes) return codes;
  codes = new Map();
  const decoder = new TextDecoder('gb18030');
  for (let code = 0x8140; code <= 0xfefe; code++) {
    const char = decoder.decode(Uint8Array.of(code >> 8, code & 0xff));
    if ([...char].length === 1 && char !== '\ufffd' && !codes.has(char)) codes.set(char, code);
  }
  return codes;
}
