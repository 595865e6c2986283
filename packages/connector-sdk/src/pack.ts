/*
 * Turns a connector folder into a package, with a signature beside it when a key is given. The
 * manifest is checked and the whole package built in memory before anything on disk changes, so a
 * folder that can't be packed leaves an earlier package and its signature as they were. Failures
 * are thrown; the number returned is 0.
 */
import fs from 'node:fs';
import path from 'node:path';
import { buildZip, loadPrivateKey, parseManifest, sha256Hex, signBytes } from '#artifact';
import { describeError, replaceFile } from '#common';
import { type ConnectorManifest, validateConnectorManifest } from '#contracts/connectors';
import { pathOption } from './command-line.ts';
import { packageFiles } from './package-files.ts';

const USAGE = '用法：pack --dir <连接器目录> --out <x.lconn> [--key <private.pem>]';

export function pack(args: string[]): number {
  const [folder, out, key] = ['--dir', '--out', '--key'].map((name) => pathOption(args, name));
  if (!folder || !out) throw new Error(USAGE);
  const { connectorId, version } = readManifest(folder);
  const signature = `${out}.sig`;
  // Output, signature and key may lie inside the folder itself; packed along, they would change
  // the digest from run to run.
  const files = packageFiles(folder, [out, signature, ...(key ? [key] : [])]);
  const bytes = buildZip(files);
  fs.rmSync(signature, { force: true }); // the one of an earlier package fits no more
  replaceFile(out, bytes);
  console.log(`已打包 ${connectorId}@${version} → ${out}`);
  console.log(`  条目 ${files.length} 个 / ${bytes.length} B / sha256 ${sha256Hex(bytes)}`);
  if (!key) {
    console.log('  未签名：市场要求签名上架（本环境 fail-closed），仅本地调试用');
    return 0;
  }
  replaceFile(signature, signBytes(loadPrivateKey(key), bytes));
  console.log(`  已签名（Ed25519）→ ${signature}`);
  console.log('  上架：X-Market-Kind: connector + X-Market-Signature: <该文件内容>');
  return 0;
}

function readManifest(folder: string): ConnectorManifest {
  let manifest: unknown;
  try {
    manifest = parseManifest(fs.readFileSync(path.join(folder, 'manifest.json')));
  } catch (error) {
    throw new Error(`读不到 manifest.json：${describeError(error)}`);
  }
  // The validator answers with the fault as text, or with something falsy when there is none.
  const fault = validateConnectorManifest(manifest);
  if (fault) throw new Error(`manifest 不合法：${fault}`);
  return manifest as ConnectorManifest;
}
