/*
 * Prints what a package says about itself, then checks its signature if a public key is given. The
 * description comes first, whatever the check finds, so it is no sign that the signature holds.
 * The package is read once, and digest, listing and signature check all work on those bytes.
 */
import fs from 'node:fs';
import { loadPublicKey, openZip, readJsonEntry, sha256Hex, verifyBytes } from '#artifact';
import { asRecord, recordsIn } from '#common';
import { padDisplay } from '#connector-core';
import { pathOption } from './command-line.ts';

const USAGE = '用法：verify --file <x.lconn> [--pub <public.pem>] [--sig <x.lconn.sig>]';
const LABEL_COLUMNS = 10;
/**
 * Exit code when a key was given but the signature is missing or doesn't fit; without a key
 * nothing is checked and the code is 0.
 */
const NOT_VERIFIED = 3;

export function verify(args: string[]): number {
  const [file, pub, sig] = ['--file', '--pub', '--sig'].map((name) => pathOption(args, name));
  if (!file) throw new Error(USAGE);
  const bytes = fs.readFileSync(file);
  const zip = openZip(bytes);
  const manifest = asRecord(readJsonEntry(zip, 'manifest.json'));
  tell('文件', file);
  tell('大小', `${bytes.length} B / ${zip.names.length} 条目`);
  tell('sha256', sha256Hex(bytes));
  describe(manifest);
  return checkSignature(bytes, pub, sig ?? `${file}.sig`);
}

function describe(manifest: Record<string, unknown>): void {
  const protocol = asRecord(manifest.protocol);
  // `valve` with write access shows as `valve(写)`; whatever else `access` says goes unmarked, as
  // the manifest isn't validated here.
  const domains = recordsIn(manifest.dataDomains).map(({ id, access }) => `${id}${access === 'write' ? '(写)' : ''}`);
  const devices = recordsIn(manifest.devices).map(({ deviceType }) => deviceType);
  tell('连接器', `${manifest.connectorId}@${manifest.version}`);
  tell('系统', manifest.system);
  tell('协议', `${protocol.type ?? '—'} ${protocol.endpoint ? `(${protocol.endpoint})` : ''}`);
  tell('数据域', domains.join(', ') || '（无）');
  tell('设备类型', devices.join(', ') || '（无）');
}

function checkSignature(bytes: Buffer, pub: string | undefined, signatureFile: string): number {
  if (!pub) {
    tell('签名', '未指定 --pub，跳过验签');
    return 0;
  }
  const signature = readText(signatureFile);
  if (signature === null) {
    tell('签名', `找不到 ${signatureFile}`);
    return NOT_VERIFIED;
  }
  const valid = verifyBytes(loadPublicKey(pub), bytes, signature);
  tell('签名', valid ? '通过（用该公钥可验）' : '失败（不是这个公钥签的，或包已被改动）');
  return valid ? 0 : NOT_VERIFIED;
}

/**
 * Null for any failure to read, so a file that may not be opened is told as not found too.
 */
function readText(file: string): string | null {
  try {
    return fs.readFileSync(file, 'utf8');
  } catch {
    return null;
  }
}

/**
 * The width counts columns, not characters: `文件` takes four of the ten and gets six spaces.
 */
function tell(label: string, value: unknown): void {
  console.log(padDisplay(label, LABEL_COLUMNS) + value);
}
