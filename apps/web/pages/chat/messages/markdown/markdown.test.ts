/*
 * Checks how Markdown text is parsed into blocks, pieces and coloured code. Where the whole
 * structure matters, `brief` parses a text and flattens the result into one string, so that a case
 * is just a pair of source and expected text. Column alignment, status words and file references
 * are checked on the values themselves. The last test bounds the time that long repetitive input
 * may take.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { usedMs } from '#tests/support';
import { type Block, columns, parse } from './blocks.ts';
import type { Token } from './highlight.ts';
import type { Inline, MdOptions } from './inline.ts';
import { artRefResolver } from './references.ts';

/** A parsed text in short: `<kind …>` around what is drawn in a way of its own, `/` between rows. */
function brief(text: string, options: MdOptions = {}): string {
  return parse(text, options)
    .map((block) => `${block.kind}: ${rowsOf(block).join(' / ')}`)
    .join('\n');
}

function rowsOf(block: Block): string[] {
  if (block.kind === 'code') return [block.language, ...block.rows.map((row) => row.map(tokenText).join(''))];
  if (block.kind !== 'table') return block.rows.map(piecesText);
  const rows = block.rows.map((row) => row.map((cell) => piecesText(cell.content)).join('|'));
  return [block.header.map(piecesText).join('|'), ...rows];
}

const tokenText = (token: Token) => (typeof token === 'string' ? token : `<${token.kind} ${token.text}>`);

function piecesText(pieces: Inline[]): string {
  return pieces
    .map((piece) => {
      if (typeof piece === 'string') return piece;
      if (piece.kind === 'image') return `<image ${piece.alt} ${piece.address}>`;
      // Images are dealt with above, so `text` picks out mentions and status words here, and what
      // remains has `content` to descend into.
      if ('text' in piece) return `<${piece.kind} ${piece.text}>`;
      const target = piece.kind === 'link' ? ` ${piece.address}` : piece.kind === 'file' ? ` ${piece.artifact.id}` : '';
      return `<${piece.kind}${target} ${piecesText(piece.content)}>`;
    })
    .join('');
}

test('lines become blocks', () => {
  // `4. ` has a number but no text after it, so the number itself becomes the text of a bullet: `•
  // 4.`. A second word after the fence's language makes that line a paragraph, so the next fence
  // opens the code and the third closes it.
  const cases: [text: string, blocks: string][] = [
    ['一\r\n二\r三\n\n四', 'paragraph: 一 / 二 / 三\nparagraph: 四'],
    ['#### 四级\n##### 五级\n#无空格', 'h3: 四级\nparagraph: ##### 五级 / #无空格'],
    ['> 甲\n>乙\n丙', 'quote: 甲 / 乙\nparagraph: 丙'],
    ['- 甲\n  * 乙\n3) 丙\n4. ', 'list: • 甲 / • 乙 / 3. 丙 / • 4.'],
    ['a | b\n-|-', 'paragraph: a | b / -|-'],
    ['| a | b |\n|---|:--:|\n| 1 |\n| 2 | 3 | 4 |\n完', 'table: a|b / 1| / 2|3\nparagraph: 完'],
    ['- a | b\n--|--\n1 | 2', 'table: - a|b / 1|2'],
    ['```JS title\n```\n```', 'paragraph: ```JS title\ncode: code'],
    ['```text\n# 不是标题\n\n**x**', 'code: text / # 不是标题 /  / **x**'],
  ];
  for (const [text, blocks] of cases) assert.equal(brief(text), blocks, text);
});

test('marks within a line work on one another but never on an address', () => {
  const cases: [text: string, line: string][] = [
    ['**粗** 与 `码` 和 *斜*', '<bold 粗> 与 <code 码> 和 *斜*'],
    ['**a `b` c** `x **y** [z](http://z)`', '<bold a <code b> c> <code x <bold y> <link http://z z>>'],
    ['[a](https://x/**b**`c`)', '<link https://x/**b**`c` a>'],
    ['![**a**](HTTPS://x/y)', '<image **a** HTTPS://x/y>'],
    ['[a](javascript:alert(1)) [b](#top) [c](mailto:x@y.z)', '[a](javascript:alert(1)) [b](#top) [c](mailto:x@y.z)'],
    ['![a](out/a.png) [b](x y) [](http://x)', '![a](out/a.png) [b](x y) [](http://x)'],
    ['看 @a/b.md，和 x@y.com `@c` @d', '看 <mention @a/b.md>，和 x@y.com <code @c> <mention @d>'],
    ['\uFFFC **\uFFFC** `\uFFFC`', '\uFFFC <bold \uFFFC> <code \uFFFC>'],
    ['<b onclick="x">不是标签</b> &lt;', '<b onclick="x">不是标签</b> &lt;'],
  ];
  for (const [text, line] of cases) assert.equal(brief(text), `paragraph: ${line}`, text);
});

test('tables align numbers and mark what is wrong', () => {
  const table = parse(`
| 设备 | 值 | 左 | 混合 | 空 |
|---|---|:--|---|---|
| 离线 | 12.5 ℃ | 1 | 3 |
| 甲/离线，故障 | -3% | 2 | N/A |
| 离线了 | ¥1,200 | 3 | |`)[0]!;
  assert.ok(table.kind === 'table');
  // The third column is all numbers, but its `:--` wins over them. `N/A` keeps the fourth from
  // going right, and the last has no filled cell to judge by.
  assert.deepEqual(columns(table), [undefined, 'right', 'left', undefined, undefined]);
  assert.deepEqual(
    table.rows.map((row) => piecesText(row[0]!.content)),
    ['<status 离线>', '甲/<status 离线>，<status 故障>', '离线了'],
  );
});

test('code is coloured by language, also over lines', () => {
  const cases: [language: string, code: string, rows: string][] = [
    ['TS', 'const a = "x"; // 1', '<kw const> a = <str "x">; <com // 1>'],
    ['js', '/* a\nb */ new X1(1.5)', '<com /* a> / <com b */> <kw new> X1(<num 1.5>)'],
    ['js', "'a\\' b\nc' + `d", "<str 'a\\' b> / <str c'> + `d"],
    ['js', '/* let\nlet "x"', '/* <kw let> / <kw let> <str "x">'],
    ['py', '# "x\ndef f(): return None', '<com # "x> / <kw def> f(): <kw return> <kw None>'],
    ['json', '{"a": null} // x', '{<str "a">: <kw null>} // x'],
    ['typescript', 'const a = 1', 'const a = 1'],
  ];
  for (const [language, code, rows] of cases) {
    assert.equal(brief(`\`\`\`${language}\n${code}\n\`\`\``), `code: ${language.toLowerCase()} / ${rows}`, code);
  }
});

test('a text that names a file of the turn refers to it', () => {
  const resolveArt = artRefResolver([
    { id: 'a_1_1', name: 'report.md', relPath: 'out\\report.md' },
    { id: 'a_1_2', name: 'report.md', relPath: './old/report.md' },
    { id: 'a_1_3', name: 'a.png', relPath: 'a.png' },
    { name: 'no-id.md' },
  ]);
  // Of two files with the same name the first is expected. `very-old` ends in `old` but is another
  // folder, so it must not match.
  const references: [reference: string, id: string | undefined][] = [
    ['REPORT.md', 'a_1_1'],
    ['old/report.md', 'a_1_2'],
    ['C:\\work\\old\\report.md', 'a_1_2'],
    ['C:\\work\\very-old\\report.md', undefined],
    ['C:\\work\\a.png', undefined],
    ['http://127.0.0.1:18080/artifacts/a_1_3/preview', 'a_1_3'],
    ['no-id.md', undefined],
    ['./', undefined],
  ];
  for (const [reference, id] of references) assert.equal(resolveArt(reference)?.id, id, reference);

  // `a.png` is no web address, so without `artSrc` the image would stay plain text.
  const options: MdOptions = { resolveArt, artSrc: ({ id }) => `/preview/${id}` };
  assert.equal(
    brief('`report.md` [旧的](old/report.md) ![图](a.png) `x.md`', options),
    'paragraph: <file a_1_1 report.md> <file a_1_2 旧的> <image 图 /preview/a_1_3> <code x.md>',
  );
});

test('a model that is stuck does not stop the page', () => {
  const stuck = ['[', '[a](', '![', '](', '`', '*', '@', '| ', ' ', '```js\n/*', '```js\n"\\'];
  for (const text of stuck) {
    const before = usedMs();
    // Each text comes to 50,000 characters: `[a](` is repeated 12,500 times. Reading the rest
    // again at every mark would take over a billion steps.
    parse(text.repeat(50_000 / text.length));
    const took = usedMs() - before;
    assert.ok(took < 1500, `${text} takes ${took} ms`);
  }
});
