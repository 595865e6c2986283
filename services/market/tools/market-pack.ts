#!/usr/bin/env node
import fs from 'node:fs';
import path from 'node:path';
import { asRecord, describeError, filesBelow, parseJsonFile, replaceFile } from '#common';
import { loadPrivateKey, sha256Hex, signBytes } from '../src/sign.ts';
import { buildZip } from '../src/zip-write.ts';
import { optionIn, runTool } from './command-line.ts';

const USAGE = '用法：market-pack --dir <应用目录> --out <x.vapp> [--key <private.pem>]';
const LEFT_OUT = ['.git', 'node_modules'];

// Runs `pack` at once, so the constants it needs have to be set above.
void runTool(pack);

function pack(args: string[]): number {
  const [folder, out, key] = ['--dir', '--out', '--key'].map((name) => optionIn(args, name));
  if (!folder || !out) throw new Error(USAGE);
  const signature = `${out}.sig`;
  // Read before anything is removed or written: a bad manifest leaves an earlier package and its
  // signature as they were.
  const { appId, version } = readManifest(path.resolve(folder, 'manifest.json'));
  // The output may lie inside the app's folder. Without this list a second run would pack the
  // first run's package, and a key kept there would be published.
  const entries = entriesIn(folder, [out, signature, ...(key ? [key] : [])]);
  const bytes = buildZip(entries);
  fs.rmSync(signature, { force: true }); // the one of an earlier package fits no more
  replaceFile(out, bytes);
  console.log(`已打包 ${appId}@${version} → ${path.resolve(out)}`);
  console.log(`  条目 ${entries.length} 个 / ${bytes.length} B / sha256 ${sha256Hex(bytes)}`);
  if (!key) {
    console.log('  未签名：仅当市场开了 MARKET_ALLOW_UNSIGNED=1 时才能上架（开发联调用）');
    return 0;
  }
  // Signs the very bytes that were written; packing again with other contents needs a new
  // signature.
  replaceFile(signature, signBytes(loadPrivateKey(key), bytes));
  console.log(`  已签名（Ed25519）→ ${path.resolve(signature)}`);
  console.log('  上传时带上：X-Market-Signature: <该文件的 base64 内容>');
  return 0;
}

/** The market checks the rest when the package is uploaded. */
function readManifest(file: string): Record<string, unknown> {
  let manifest: Record<string, unknown>;
  try {
    manifest = asRecord(parseJsonFile(file));
  } catch (error) {
    throw new Error(`读不到合法 manifest.json（${file}）：${describeError(error)}`);
  }
  // Names the first field that is missing; an empty string or 0 counts as missing too.
  const missing = ['appId', 'version', 'name'].find((field) => !manifest[field]);
  if (missing) throw new Error(`manifest 缺少必填字段：${missing}`);
  return manifest;
}

/** The manifest first, then the other files. What this run makes or signs with stays out, wherever it lies. */
function entriesIn(folder: string, own: string[]) {
  // Absolute paths make the two spellings comparable: `app/key.pem` from the command line and
  // `key.pem` below `app` are the same file.
  const skipped = own.map((file) => path.resolve(file));
  // Only the manifest at the top is taken out here, as it is put first below; one in a subfolder,
  // like `lib/manifest.json`, stays an ordinary file.
  const names = filesBelow(folder, (name) => LEFT_OUT.includes(name)).filter(
    (name) => name !== 'manifest.json' && !skipped.includes(path.resolve(folder, name)),
  );
  return ['manifest.json', ...names].map((name) => ({ name, data: fs.readFileSync(path.join(folder, name)) }));
}
