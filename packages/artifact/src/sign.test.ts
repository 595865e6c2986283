/*
 * Signs a short message with fresh Ed25519 keys and checks which signatures verify, then writes
 * PEM text to a temporary file and checks which keys come back from it. Both tests share that
 * message, and the fixed openssl signature covers it too, so changing its bytes breaks checks in
 * both.
 */
import assert from 'node:assert/strict';
import { createPrivateKey, createPublicKey } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import {
  generateKeyPair,
  loadPrivateKey,
  loadPublicKey,
  loadPublicKeys,
  signBytes,
  verifyAny,
  verifyBytes,
} from '#artifact';
import { tempDir } from '#tests/support';

const bytes = Buffer.from('泵站包 v1\n');

// Made by `openssl pkeyutl -sign -rawin`.
const opensslKey = `-----BEGIN PUBLIC KEY-----
MCowBQYDK2VwAyEAHLflVIm+dufr0kaN9q9v/zaHUbjbt7YPhpF6aT5x8rQ=
-----END PUBLIC KEY-----
`;
const opensslSignature = 'HlVQ2PAJEhepChcrt8TPAYr+ljrWrT6fHnuKpAvU/XCORjBXBYjf8zNcoL3rUs8DeSfAUZOvIk6xnOXKHVa1Cw==';

test('a signature holds for the very bytes that were signed', () => {
  const { publicPem, privatePem } = generateKeyPair();
  const key = createPublicKey(publicPem);
  const signature = signBytes(createPrivateKey(privatePem), bytes);
  const changed = Buffer.from(bytes);
  // `Buffer.from` made a copy, so flipping one bit here leaves the shared `bytes` as they were
  // signed.
  changed[3]! ^= 1;
  const raw = Buffer.from(signature, 'base64');
  const cases: [string, Uint8Array, string | undefined, boolean][] = [
    ['as signed', bytes, signature, true],
    ['white space around it', bytes, ` ${signature}\n`, true],
    ['one bit changed', changed, signature, false],
    ['63 bytes', bytes, raw.subarray(1).toString('base64'), false],
    ['65 bytes', bytes, Buffer.concat([raw, Buffer.alloc(1)]).toString('base64'), false],
    ['no signature', bytes, undefined, false],
  ];
  // 64 bytes make 22 groups of three, the last one padded, and 22 × 4 characters are 88.
  assert.equal(signature.length, 88);
  for (const [name, data, text, expected] of cases) assert.equal(verifyBytes(key, data, text), expected, name);
  assert.ok(verifyBytes(createPublicKey(opensslKey), bytes, opensslSignature), 'made by another program');
});

test('a trust root holds old and new keys, and damage to one spares the others', (t) => {
  const file = path.join(tempDir(t), 'trust.pem');
  const old = generateKeyPair();
  const torn = old.publicPem.split('\n').slice(0, 2).join('\n').slice(0, -9);
  const damaged = old.publicPem.replace('MCow', '!!!!');
  // The torn block has no end line and must not swallow its neighbour; the damaged one matches as
  // a block but doesn't parse. That leaves the old key, then the openssl key.
  fs.writeFileSync(file, `# retired 2026\n${torn}\n${damaged}${old.publicPem}between\n${opensslKey}`);
  const keys = loadPublicKeys(file);
  assert.equal(keys.length, 2);
  assert.ok(verifyAny(keys, bytes, opensslSignature));
  // `loadPublicKey` takes the first usable key, here the old one, which didn't make this
  // signature.
  assert.equal(verifyAny(loadPublicKey(file), bytes, opensslSignature), false);
  assert.equal(verifyAny([], bytes, opensslSignature), false);

  // `keys` were loaded before the file is overwritten, so they can still check what the old
  // private key signs.
  fs.writeFileSync(file, old.privatePem);
  assert.ok(verifyAny(keys, bytes, signBytes(loadPrivateKey(file), bytes)));
  fs.writeFileSync(file, 'no key at all');
  assert.throws(() => loadPublicKeys(file), { message: `公钥文件里没有可用的 PEM 公钥：${file}` });
});
