import { cutPoints } from '#common';

/** The documents that the client's page about itself shows as they are. */
export const SHIPPED_DOCS = ['CHANGELOG.md', 'docs/研发历程.md'];

/** What Chinese text turns into most often when UTF-8 is read as GBK. One of them on a line is ordinary prose. */
export const SUSPECT_CHARS = '锟斤拷鈥銆鍜鐨浣瀹鏂鎴鐢姝浠闂鐗鍔鐧璇缁杩浜鍙娣娴鏄涓婁鍐鍑鍚鍦澶鏈閿鍗鏃鍓璧閮鍒鍝鍞鍟';

export type Damage = 'invalid-utf8' | 'replacement-char' | 'mojibake';

interface Hit {
  /** Line of the document, from 1. */
  line: number;
  /** The suspect characters, each once. */
  chars: string;
  text: string;
}

export interface Verdict {
  ok: boolean;
  kind: Damage[];
  hits: Hit[];
}

const REPLACEMENT = '\uFFFD';
const LINE_SHOWN = 120;

export function inspect(text: string): Verdict {
  const lines = text.split('\n');
  const body = stripCode(text);
  const hits = body.split('\n').flatMap((line, index): Hit[] => {
    const chars = [...new Set(line)].filter((char) => SUSPECT_CHARS.includes(char)).join('');
    if (chars.length < 2) return [];
    return [{ line: index + 1, chars, text: cutPoints(lines[index]!.trim(), LINE_SHOWN) }];
  });
  const kind: Damage[] = [];
  if (body.includes(REPLACEMENT)) kind.push('replacement-char');
  if (hits.length) kind.push('mojibake');
  return { ok: kind.length === 0, kind, hits };
}

/** Code may quote damaged text. It is blanked out in place, so that every line keeps its number. */
export function stripCode(text: string): string {
  const blank = (code: string) => code.replace(/[^\n]/g, ' ');
  return text
    .replace(/^[ \t]*```[\s\S]*?^[ \t]*```/gm, blank)
    .replace(/^[ \t]*~~~[\s\S]*?^[ \t]*~~~/gm, blank)
    .replace(/`[^`\n]+`/g, blank);
}

/** The text of UTF-8 bytes, without a byte-order mark; null when they are something else. */
export function decodeStrict(bytes: Uint8Array): string | null {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}
