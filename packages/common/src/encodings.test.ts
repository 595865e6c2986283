/*
 * Checks how bytes are recognised and decoded by a table of samples, then encodes a text and lets
 * the runtime's own decoder read it back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BYTE_ORDER_MARK, decodeText, type Encoding, encodeText, encodingOf } from './encodings.ts';

/**
 * Each row holds the bytes in hex, the encoding to be found and the text. In the last row 3
 * damaged characters stand against 41 sound ones; 3 × 10 is below 41, so it still counts as UTF-8.
 */
const WRITTEN: [string, Encoding, string][] = [
  ['e6b0b4e4bd8d312e32', 'utf-8', '水位1.2'],
  ['efbbbfe6b0b4e4bd8d', 'utf-8', '水位'],
  ['cbaecebbb1e4bbaf', 'gb18030', '水位变化'],
  ['cbaecebb2c312e32', 'gb18030', '水位,1.2'], // sound UTF-8 as well
  ['69642cd7b4ccac', 'gb18030', 'id,状态'], // sound UTF-8 as well
  ['5368c3a06e6768c78e6920c2b1313020cea9', 'utf-8', 'Shànghǎi ±10 Ω'],
  ['fffe346c4d4f', 'utf-16le', '水位'],
  ['feff6c344f4d', 'utf-16be', '水位'],
  ['', 'utf-8', ''],
  [`bd8d${'e6b0b4'.repeat(41)}e4bd`, 'utf-8', `\ufffd\ufffd${'水'.repeat(41)}\ufffd`], // cut amid a character at both ends
];

test('a text is read in the encoding in which it was written', () => {
  for (const [hex, encoding, text] of WRITTEN) {
    const bytes = Buffer.from(hex, 'hex');
    assert.equal(encodingOf(bytes), encoding, hex);
    assert.equal(decodeText(bytes), text, hex);
  }
});

test('a text is written in every encoding that has its characters', () => {
  for (const encoding of ['utf-8', 'utf-16le', 'utf-16be', 'gb18030'] as const) {
    const bytes = encodeText('泵房,水位 1.2 m\r\n启动：是', encoding)!;
    assert.equal(new TextDecoder(encoding).decode(bytes), '泵房,水位 1.2 m\r\n启动：是', encoding);
  }
  // The emoji has no two-byte code, so the whole text is refused.
  assert.equal(encodeText('泵 💧', 'gb18030'), null);
  assert.deepEqual(encodeText(BYTE_ORDER_MARK, 'utf-8'), Buffer.from([0xef, 0xbb, 0xbf]));
});
