/*
 * Checks the text and number rules behind the composer: the helpers take plain values, and what
 * they return is compared with literal expectations. The tests share no data. Expected prompts and
 * hints are spelled out in full, so a changed wording in the code has to be changed here as well.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UploadResult } from '#contracts/uploads';
import { attachPrompt, ocrPrompt } from './chat-attach.ts';
import { filterCommands } from './chat-commands.ts';
import { filterMentions, mentionItems } from './chat-mention.ts';
import { normalizeQuote, quoteLabel } from './chat-quote.ts';
import { parseTrigger } from './chat-trigger.ts';
import { visionAttachPrompt } from './chat-vision.ts';
import { buildState, fmtTok } from './usage-numbers.ts';

test('a menu opens at the beginning of a word, for what follows up to the caret', () => {
  // `|` is the caret
  const cases: [string, string | null][] = [
    ['/|', 'command::0'],
    ['看 @pu|mp 好', 'mention:pu:2'],
    ['看，@|', 'mention::2'],
    ['一　@a/b@c|', 'mention:a/b@c:2'],
    ['第一行 /x\n/停|', 'command:停:7'],
    ['a@b.c|', null],
    ['(@a|', null],
    ['http://x/y|', null],
    ['//|', null],
    ['@a b|', null],
    ['/x\n|', null],
  ];
  for (const [text, expected] of cases) {
    const hit = parseTrigger(text.replace('|', ''), text.indexOf('|'));
    assert.equal(hit && `${hit.kind}:${hit.query}:${hit.start}`, expected, text);
  }
});

test('commands are found by name, English word or sound, and say why they can’t be used', () => {
  const found = (query: string) => filterCommands(query).map(({ id }) => id);
  assert.deepEqual(found('st'), ['stop']);
  assert.deepEqual(found('/模'), ['model']);
  assert.deepEqual(found('DAOCHU'), ['export']);
  assert.deepEqual(found('没有'), []);
  const [stop] = filterCommands('停');
  assert.deepEqual([stop?.disabled, stop?.hint], [true, '当前没有在跑的任务']);
  assert.equal(filterCommands('停', { busy: true })[0]?.disabled, false);
  assert.equal(filterCommands('导', { hasSession: false })[0]?.hint, '还没有会话');
  assert.equal(filterCommands('jihua', { planOn: true })[0]?.hint, '当前：开');
});

test('the newest files are offered by name or path, each once; one without a path can’t be mentioned', () => {
  const files = Array.from({ length: 20 }, (_, n) => ({ id: `a${n}`, relPath: `out/f${n}.md`, kind: 'CSV' }));
  const [newest, ...others] = files;
  const rows = [
    { id: 'x', name: '无路径', relPath: ' ' },
    newest!,
    { ...newest!, id: 'of an earlier turn' },
    ...others,
  ];
  // Of the 22 rows, the one with a blank path and the one that repeats the path of `a0` drop out,
  // and the first 12 of the remaining 20 are offered.
  assert.deepEqual(
    filterMentions(rows, '').map(({ id }) => id),
    files.slice(0, 12).map(({ id }) => id),
  );
  // `f19.md` lies beyond those 12, so the search has to come before the cut; capitals make no
  // difference.
  assert.deepEqual(
    mentionItems(filterMentions(rows, 'F19')).map(({ label, icon }) => [label, icon]),
    [['f19.md', '▦']],
  );
});

test('a long quote is cut between characters, and its label is one line', () => {
  // `𠮷` takes two UTF-16 units, so a limit counted in units would keep 1000 of them instead of
  // 2000.
  const { text, truncated } = normalizeQuote(` ${'𠮷'.repeat(2500)}\n`);
  assert.deepEqual([text, truncated], ['𠮷'.repeat(2000), true]);
  // The line break becomes one space, and 3 + 1 + 3 + 73 makes 80 characters before the ellipsis.
  assert.equal(quoteLabel(`第一行\r\n第二行${'字'.repeat(80)}`), `引用：第一行 第二行${'字'.repeat(73)}…`);
  assert.equal(quoteLabel('\n'), '');
});

test('the model is told of files in the way that it takes pictures', () => {
  const image: UploadResult = {
    name: 'a.png',
    kind: 'image',
    size: 1234,
    path: '/w/uploads/1-a.png',
    relPath: 'uploads/1-a.png',
    mime: 'image/png',
  };
  const empty: UploadResult = { ...image, name: 'b', kind: 'file', size: 0, path: '/w/uploads/b' };
  const tail = '\n（上面这些文件已在工作区里，需要时用工具读取；看不清的内容不要猜。）';
  assert.equal(
    attachPrompt([image]) + ocrPrompt([{ name: 'a.png', text: '停机' }]),
    `\n\n【附件1】a.png（image，1 KB）路径：/w/uploads/1-a.png${tail}\n\n【图片1 的文字内容：a.png】\n停机\n（以上是用本机 OCR 从图里识别出的文字，可能有识别误差；看不清的不要猜。）`,
  );
  assert.equal(
    visionAttachPrompt([image, empty]),
    `\n\n【附件1】a.png（image，1.2 KB）\n图片已上传到工作区：uploads/1-a.png；需要时用 read_image 查看（失败就说明当前模型不支持看图）\n【附件2】b（file） 路径：/w/uploads/b${tail}`,
  );
  assert.equal(attachPrompt([]) + ocrPrompt([]) + visionAttachPrompt([]), '');
});

test('the usage line counts what the gateway did, else the texts, and warns in time', () => {
  // The level follows the rounded share: 41.7k of 60k is 69.5 %, which becomes 70 and warns. A
  // budget of 999 is below the least allowed and gives way to 60,000. The last session is
  // estimated: four Chinese characters are 4 tokens, and the six others, space included, round up
  // to 2.
  const cases: [object, unknown, string][] = [
    [{ usage: { input: 12_000, output: 300 } }, undefined, '12.3k/60k 21 ok'],
    [{ usage: { total: 41_700 } }, undefined, '41.7k/60k 70 warn'],
    [{ usage: { total: 53_700 } }, 999, '53.7k/60k 90 danger'],
    [{ usage: { total: 62_000 } }, '128000', '62k/128k 48 ok'],
    [
      {
        messages: [
          { role: 'user', text: '你好' },
          { role: 'assistant', text: '水泵 hello' },
        ],
      },
      null,
      '6/60k 0 ok',
    ],
  ];
  for (const [session, contextBudget, expected] of cases) {
    const { usage, budget, pct, level } = buildState(session, { contextBudget })!;
    assert.equal(`${fmtTok(usage.total)}/${fmtTok(budget)} ${pct} ${level}`, expected);
  }
  assert.equal(buildState({ messages: [{ role: 'user', text: '你好' }] }), null, 'nothing was answered yet');
  const counted = { role: 'assistant' as const, text: 'x', tokensIn: 3000, tokensOut: 1000 };
  const left = (total: number) => buildState({ usage: { total }, messages: [counted] })?.turns;
  // The counted turn took 4000: the 10,000 left hold two whole ones, and a session past its budget
  // has 0, not a negative number.
  assert.deepEqual([left(50_000), left(62_000)], [2, 0]);
  // 999,949 still rounds to 999.9k; 999,950 would become 1000.0k, so it moves to the next unit.
  assert.deepEqual([999, 999_949, 999_950, 1_234_567, -1, Number.NaN].map(fmtTok), [
    '999',
    '999.9k',
    '1M',
    '1.2M',
    '0',
    '0',
  ]);
});
