#!/usr/bin/env node
import fs from 'node:fs';
import path from 'node:path';
import { replaceFile } from '#common';
import { generateKeyPair } from '../src/sign.ts';
import { optionIn, runTool } from './command-line.ts';

const USAGE = '用法：market-keygen [--out <目录>]';

// The tool starts at once, within this call, so constants that it reads must stand above this
// line; functions may follow below.
void runTool(makeKeys);

function makeKeys(args: string[]): number {
  if (args.includes('--help')) {
    console.log(USAGE);
    return 0;
  }
  const named = optionIn(args, '--out');
  // `--out` without a folder leaves one word where none is expected, and `-out keys` leaves two,
  // so both end here.
  if (args.length !== (named ? 2 : 0)) throw new Error(USAGE); // a slip of the pen must not replace keys in use
  const folder = path.resolve(named ?? 'keys/dev');
  const [privateFile, publicFile] = ['private.pem', 'public.pem'].map((name) => path.join(folder, name)) as [
    string,
    string,
  ];
  const { privatePem, publicPem } = generateKeyPair();
  // Must come before the writes, which would otherwise replace the old pair, and after the new
  // pair exists, so that a failure to make one leaves the old files in place.
  keepOld([privateFile, publicFile]);
  replaceFile(privateFile, privatePem, { private: true });
  replaceFile(publicFile, publicPem);
  console.log(`已生成密钥对：${folder}`);
  console.log('  服务端：MARKET_TRUST_PUB=<dir>/public.pem');
  console.log('  打包端：--key <dir>/private.pem');
  console.log('注意：private.pem 不进仓库、不进安装包、不进聊天记录。');
  return 0;
}

/** Whatever was signed with the old key needs it: nobody could make it again. */
function keepOld(files: string[]): void {
  // Digits only, as in 20250102030405678; both files of a pair get the same ending and can be
  // matched later.
  const time = new Date().toISOString().replace(/\D/g, '');
  for (const file of files.filter((file) => fs.existsSync(file))) {
    const kept = `${file}.${time}`;
    fs.renameSync(file, kept);
    console.log(`原有密钥已保留：${kept}`);
  }
}
