/*
 * Runs the encoding gate and the byte-order-mark script as commands and checks their exit codes
 * and output. Damaged samples are made on the spot in a temporary folder, while the last part of
 * the gate's test goes over the project's own documents.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { tempDir } from '#tests/support';
import { runScript } from '../lib/run.fixture.ts';

/** What an editor makes of a text that it takes for another encoding. */
const misread = (text: string) => new TextDecoder('gbk').decode(Buffer.from(text));

test('damaged documents are stopped, with the place of the damage', async (t) => {
  const folder = tempDir(t);
  const write = (name: string, content: string | Uint8Array) => fs.writeFileSync(path.join(folder, name), content);
  const damaged = misread('修复了设备在线状态的显示');
  // Damage inside inline code and a fence is only quoted, and the byte-order mark goes when the
  // text is decoded, so this one passes.
  write('sound.md', `\uFEFF# 说明\n\n旧版会写出 \`${damaged}\`：\n\n\`\`\`\n${damaged}\n\`\`\`\n`);
  write('damaged.md', `# 说明\n\`\`\`\n\n\`\`\`\n${`${damaged}\n`.repeat(8)}`);
  write('gbk.md', Uint8Array.of(0xd6, 0xd0, 0xce, 0xc4));
  // Valid UTF-8 without suspect characters: the kind is told, but no line is listed.
  write('replaced.md', '中\uFFFD文');
  const cases: [string, number, RegExp][] = [
    ['sound.md', 0, /编码闸门通过：1 份/],
    [
      'damaged.md',
      1,
      /→ mojibake\n {6}第 5 行 \[\S{2,}\] [\s\S]*第 9 行 .*\n {6}…… 另有 3 行\n\n编码闸门失败：1\/1 份/,
    ],
    ['gbk.md', 1, /→ invalid-utf8\n {6}字节不是合法 UTF-8/],
    ['replaced.md', 1, /→ replacement-char\n\n/],
    ['missing.md', 0, /跳过（不存在）.*\n\n编码闸门通过：0 份/],
  ];
  for (const [name, expected, told] of cases) {
    // `--all` is there to show that a named file takes precedence over it.
    const { code, output } = await runScript('doc-encoding-check.ts', ['--all', path.join(folder, name)]);
    assert.equal(code, expected, name);
    assert.match(output.join('\n'), told, name);
  }
});

test('the gate still works, and this project’s documents pass it', async () => {
  // `--selftest` is looked at first, so the missing file is never sought.
  const own = await runScript('doc-encoding-check.ts', ['--selftest', 'missing.md']);
  assert.deepEqual([own.code, own.output.at(-1)], [0, '自测 7/7'], own.output.join('\n'));
  const all = await runScript('doc-encoding-check.ts', ['--all']);
  assert.equal(all.code, 0, all.output.join('\n'));
  assert.match(all.output.join('\n'), /✓ README\.md（\d+ B）/);
});

test('a script gets its byte-order mark once', async (t) => {
  const file = path.join(tempDir(t), 'build.ps1');
  fs.writeFileSync(file, 'Write-Host "打包"');
  // The second run must find the mark and leave the content as it is.
  for (const tag of ['BOM+ ', 'ok   ']) {
    const { output } = await runScript('add-bom.ts', [file]);
    assert.deepEqual(output, [`${tag} ${file}`]);
    assert.equal(fs.readFileSync(file, 'utf8'), '\uFEFFWrite-Host "打包"');
  }
  assert.equal((await runScript('add-bom.ts', [`${file}.missing`])).code, 1);
});
