#!/usr/bin/env node
import fs from 'node:fs';
import { STATUS_CODES } from 'node:http';
import { asRecord, describeError, transfer, withoutSlash } from '#common';
import { type PathValues, requestOf } from '#contracts/call';
import { uploadVersion } from '#contracts/market-apps';
import { openZip, readJsonEntry } from '../src/zip.ts';
import { optionIn, runTool } from './command-line.ts';

const USAGE =
  '用法：market-publish --file <x.vapp> [--url <市场地址>] [--token <管理员令牌>] [--sig <签名或 .sig 文件>] [--force]';
const SILENCE_MS = 120_000;

// `publish` runs up to its first await within this call, so both constants above must already be
// set.
void runTool(publish);

/** Uploads a package as administrator. What the market answers is printed as it comes. */
async function publish(args: string[]): Promise<number> {
  const file = optionIn(args, '--file');
  if (!file) throw new Error(USAGE);
  // An empty option or variable counts as none.
  const token = optionIn(args, '--token') || process.env.MARKET_TOKEN;
  if (!token) throw new Error('缺少令牌：--token 或环境变量 MARKET_TOKEN');
  // App and version come from the manifest inside the package, so the file's name has no say in
  // where it is uploaded.
  const { bytes, place } = readPackage(file);
  const signature = signatureFor(file, optionIn(args, '--sig'));
  // The slash at the end goes because the address that follows brings its own.
  const market = withoutSlash(optionIn(args, '--url') || process.env.MARKET_URL || 'http://127.0.0.1:8091');
  const { address, method } = requestOf(uploadVersion, place, null);
  const url = market + address;
  console.log(`→ PUT ${url}  (${bytes.length} B${signature ? '，已带签名' : '，无签名'})`);
  const reply = await transfer(url, {
    method,
    headers: {
      'content-type': 'application/octet-stream',
      'x-market-token': token,
      ...(signature && { 'x-market-signature': signature }),
      ...(args.includes('--force') && { 'x-market-force': '1' }),
    },
    body: bytes,
    silenceMs: SILENCE_MS,
  });
  // For a transfer that gave an error of its own. A refusal by the market, such as 409, goes on to
  // be printed.
  if (reply.error) throw new Error(`${url}: ${reply.detail || reply.error}`);
  console.log(`${reply.status} ${STATUS_CODES[reply.status] ?? ''}`.trim());
  console.log(reply.text);
  // 0 when the market took the package, 2 when it refused; whatever is thrown ends as 1 in
  // `runTool`.
  return reply.ok ? 0 : 2;
}

function readPackage(file: string): { bytes: Buffer; place: PathValues } {
  try {
    const bytes = fs.readFileSync(file);
    const { appId, version } = asRecord(readJsonEntry(openZip(bytes), 'manifest.json'));
    return { bytes, place: { appId: String(appId), version: String(version) } };
  } catch (error) {
    throw new Error(`不是合法的 .vapp：${describeError(error)}`);
  }
}

/** What is named may be a file or the signature itself, whose base64 may hold `/`. */
function signatureFor(file: string, named: string | undefined): string {
  const beside = `${file}.sig`;
  // Without `--sig` the file that `market-pack` leaves beside the package is used; if there is
  // none, the result is empty and no signature header is sent.
  if (!named) return fs.existsSync(beside) ? fs.readFileSync(beside, 'utf8').trim() : '';
  // A name ending in `.sig` is always read as a file, so a mistyped one fails here instead of
  // being sent as a signature.
  const isFile = named.endsWith('.sig') || fs.existsSync(named);
  // A line break at the end of the file must go, as a header can't hold one.
  return (isFile ? fs.readFileSync(named, 'utf8') : named).trim();
}
