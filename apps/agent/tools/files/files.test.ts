import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { gzipSync } from 'node:zlib';
import { encodeText } from '#common';
import { tempDir } from '#tests/support';
import type { ToolInput, Workspace } from '../tool.ts';
import { readTool } from './read.ts';
import { searchTool } from './search.ts';
import { editTool, writeTool } from './write.ts';

function bench(t: TestContext) {
  const workspace: Workspace = { folder: tempDir(t), free: false, closed: [], temporary: '' };
  const place = (name: string) => path.join(workspace.folder, name);
  const tools = { read: readTool, write: writeTool, edit: editTool, grep: searchTool };
  return {
    place,
    put: (name: string, data: string | Uint8Array) => fs.writeFileSync(place(name), data),
    bytes: (name: string) => fs.readFileSync(place(name)),
    /** What the model is told. */
    call: async (tool: keyof typeof tools, input: ToolInput) => {
      try {
        return String(await tools[tool](workspace).run(input));
      } catch (error) {
        return `error: ${(error as Error).message}`;
      }
    },
  };
}

const gbk = (text: string) => encodeText(text, 'gb18030')!;
const wide = (text: string) => encodeText(`\ufeff${text}`, 'utf-16le')!;

test('a file keeps its encoding, its mark and its line ends, whichever tool changes it', async (t) => {
  const { put, bytes, call } = bench(t);
  const forms: [string, (text: string) => Uint8Array][] = [
    ['plain.txt', (text) => Buffer.from(text)],
    ['marked.txt', (text) => Buffer.from(`\ufeff${text}`)],
    ['gbk.csv', gbk],
    ['wide.txt', wide],
  ];
  for (const [name, form] of forms) {
    for (const end of ['\n', '\r\n']) {
      const written = (lines: string[]) => Buffer.from(form(lines.join(end)));
      put(name, written(['设备,水位', '泵一,1.2', '']));
      assert.equal(await call('read', { file_path: name }), '设备,水位\n泵一,1.2\n', name);
      await call('edit', { file_path: name, old_string: '水位\n泵一', new_string: '水位\n风机\n泵一' });
      assert.deepEqual(bytes(name), written(['设备,水位', '风机', '泵一,1.2', '']), `${name} edited`);
      await call('write', { file_path: name, content: '设备\n风机\n' });
      assert.deepEqual(bytes(name), written(['设备', '风机', '']), `${name} written`);
    }
  }
});

test('a text that an encoding can’t hold changes nothing, and the model is told why', async (t) => {
  const { put, bytes, call } = bench(t);
  const ledger = gbk('泵一,开\n');
  put('台账.csv', ledger);
  const lacking = await call('write', { file_path: '台账.csv', content: '泵一💧💧✔\n' });
  assert.match(lacking, /^error: 这个文件是 GBK 编码，存不下这些字符：💧 ✔。/);
  assert.deepEqual(bytes('台账.csv'), ledger);

  const odd = Buffer.concat([ledger, Buffer.from([0xff, 0x0a])]);
  put('odd.txt', odd);
  const refused = await call('edit', { file_path: 'odd.txt', old_string: '开', new_string: '关' });
  assert.match(refused, /^error: 文件里有认不出来的字符/);
  assert.deepEqual(bytes('odd.txt'), odd);
});

test('a full disk costs nothing of a file', async (t) => {
  const { place, put, bytes, call } = bench(t);
  put('台账.csv', '泵一,开\n');
  const write = fs.writeFileSync;
  for (const name of ['台账.csv', '新.csv']) {
    const full = (file: fs.PathOrFileDescriptor, data: string | NodeJS.ArrayBufferView) => {
      write(file, (data as Buffer).subarray(0, 3));
      throw new Error('ENOSPC: no space left on device, write');
    };
    t.mock.method(fs, 'writeFileSync').mock.mockImplementationOnce(full);
    assert.match(await call('write', { file_path: name, content: '泵一,关\n泵二,开\n' }), /^error: ENOSPC/);
  }
  assert.equal(bytes('台账.csv').toString(), '泵一,开\n');
  assert.equal(fs.existsSync(place('新.csv')), false);
});

test('Excel reads a new table, and programs read the tables of an app', async (t) => {
  const { put, bytes, call } = bench(t);
  put('empty.csv', 'device,level\r\n');
  put('old.csv', '设备\n');
  const cases: [file: string, content: string, expected: string][] = [
    ['日报.csv', '设备,水位\n', '\ufeff设备,水位\n'],
    ['own.CSV', '\ufeff设备\n', '\ufeff设备\n'],
    ['empty.csv', '设备\n', '\ufeff设备\r\n'],
    ['old.csv', '水位\n', '水位\n'],
    ['ascii.csv', 'device\n', 'device\n'],
    ['notes.md', '设备\n', '设备\n'],
    ['apps/pumps/data.csv', '设备\n', '设备\n'],
  ];
  for (const [file, content, expected] of cases) {
    await call('write', { file_path: file, content });
    assert.equal(bytes(file).toString(), expected, file);
  }
});

test('a passage is found whatever its lines end in', async (t) => {
  const { put, bytes, call } = bench(t);
  put('mixed.txt', '一\r\n二\n三\r\n一\n二\n');
  const change = { file_path: 'mixed.txt', old_string: '一\n二', new_string: '1$&\n2' };
  assert.match(await call('edit', change), /^error: 这段原文出现了 2 次/);
  await call('edit', { ...change, replace_all: true });
  assert.equal(bytes('mixed.txt').toString(), '1$&\r\n2\n三\r\n1$&\n2\n');
  await call('edit', { file_path: 'mixed.txt', old_string: '三\n', new_string: '' });
  assert.equal(bytes('mixed.txt').toString(), '1$&\r\n2\n1$&\n2\n');
});

test('a search looks at every text, however large and whoever wrote it', async (t) => {
  const { place, put, call } = bench(t);
  const filler = '2026-01-05 pump idle\r\n'.repeat(60_000); // more than one piece
  put('large.log', Buffer.concat([Buffer.from(filler), gbk(`报警 77\r\n${'水位 1.2\r\n'.repeat(3)}`)]));
  put('wide.txt', wide(`${'水位 1\r\n'.repeat(90_000)}报警 77\r\n`));
  fs.mkdirSync(place('out'));
  put('out/marked.txt', '\ufeff报警 77');
  assert.deepEqual((await call('grep', { pattern: '^报警 \\d+$' })).split('\n').sort(), [
    'large.log:60001:报警 77',
    'out/marked.txt:1:报警 77',
    'wide.txt:90001:报警 77',
  ]);
  assert.equal(await call('grep', { pattern: '报警 78' }), '没有找到');
  put('pump.PNG', gzipSync(filler));
  put('表.xlsx', gzipSync(filler));
  assert.equal(
    await call('grep', { pattern: '报警 78' }),
    '没有找到\n（有 1 个文件不是文本或打不开，没有查看：表.xlsx）',
  );
});

test('an encoding is known also where the first letter that tells it is cut', async (t) => {
  const { put, call } = bench(t);
  for (const form of [gbk, (text: string) => Buffer.from(text)]) {
    for (const before of ['\n', 'x']) {
      for (let cut = 0; cut < 5; cut++) {
        put('cut.log', Buffer.concat([Buffer.from('x'.repeat((1 << 20) - cut - 1) + before), form('报警 77')]));
        assert.match(await call('grep', { pattern: '报警 77$' }), /^cut\.log:/, `${before} ${cut}`);
      }
    }
  }
});

test('a long file is read in parts, and a long line is cut', async (t) => {
  const { put, call } = bench(t);
  put('long.txt', `${'字'.repeat(999)}\n`.repeat(100));
  put('line.json', `${'1'.repeat(1_500_000)}\n2`);
  put('scan.pdf', '%PDF-1.7\n\0');
  const told = (file_path: string, offset?: number) => call('read', { file_path, offset });
  assert.match(await told('long.txt', 11), /^(字{999}\n){40}…（共 101 行，下一段从第 51 行开始）$/);
  assert.equal(await told('long.txt', 100), `${'字'.repeat(999)}\n`);
  assert.match(await told('line.json'), /^1{40000}…（这一行太长.*\n…（共 2 行，下一段从第 2 行开始）$/);
  assert.equal(await told('line.json', 2), '2');
  assert.match(await told('scan.pdf'), /^error: 这不是文本文件/);
});
