/*
 * Checks `loadSigning` with real key files in a temporary folder: which keys it accepts, when the
 * market may sign, what it prints and when it throws. An unsuitable pairing of keys only turns
 * signing off, while a file that can't be used stops the loading. `keyFiles` makes the inputs for
 * both tests, and each case overrides a few fields of the shared `settings`.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { tempDir } from '#tests/support';
import { generateKeyPair, verifyAny } from '../../sign.ts';
import { loadSigning } from './signing.ts';

function keyFiles(t: TestContext) {
  const folder = tempDir(t);
  const file = (name: string, text: string) => {
    fs.writeFileSync(path.join(folder, name), text);
    return path.join(folder, name);
  };
  const [first, second] = [generateKeyPair(), generateKeyPair()];
  // Looks like a key but holds none. It sits between two good ones, so a count of 2 shows that it
  // is skipped and that reading goes on after it.
  const broken = '-----BEGIN PUBLIC KEY-----\nAAAA\n-----END PUBLIC KEY-----\n';
  return {
    bundle: file('trust.pem', first.publicPem + broken + second.publicPem),
    first: file('first.pem', first.privatePem),
    second: file('second.pem', second.privatePem),
    stranger: file('stranger.pem', generateKeyPair().privatePem),
    rsa: file('rsa.pem', rsaKey()),
    text: file('text.pem', 'no key'),
    missing: path.join(folder, 'missing.pem'),
  };
}

/**
 * A proper private key of the wrong type: it loads, and is refused only by the check for Ed25519,
 * unlike `text.pem`, which fails at loading.
 */
const rsaKey = () =>
  generateKeyPairSync('rsa', { modulusLength: 1024 }).privateKey.export({ type: 'pkcs8', format: 'pem' }).toString();

const settings = { trustPub: '', signKey: '', token: 't', allowUnsigned: false };

test('the market signs with a key that its clients trust, and with no other', (t) => {
  const files = keyFiles(t);
  const said = ['log', 'warn', 'error'].map((level) => t.mock.method(console, level as 'log', () => {}).mock);
  // Grouped by level, log before warn before error, not by time.
  const lines = () => said.flatMap((mock) => mock.calls.map((call) => String(call.arguments[0])));

  // Signs with the second key of the bundle, so comparing with the first trust root alone wouldn't
  // be enough.
  const on = loadSigning({ ...settings, trustPub: files.bundle, signKey: files.second });
  assert.equal(on.trustPubKeys.length, 2);
  assert.equal(on.trustPubKey, on.trustPubKeys[0]);
  const bytes = Buffer.from('package');
  const signature = on.marketSignature(bytes);
  assert.ok(verifyAny(on.trustPubKeys, bytes, signature.signatureB64));
  // The signature and the time differ from run to run, so they are blanked; the rest must match
  // field for field.
  assert.deepEqual(
    { ...signature, signatureB64: '', signedAt: '' },
    { signatureB64: '', trusted: true, signedBy: 'market', signedAt: '', signatureFingerprint: on.signPubFingerprint },
  );
  assert.deepEqual(lines(), [
    `[market] 代签已启用 · Ed25519 指纹 ${on.signPubFingerprint.slice(0, 16)}… · 信任根 2 把`,
  ]);

  // A key outside the bundle, a key with no trust root at all, and no key. The last gives an empty
  // reason, since nothing was named that could be turned off; its pattern spans two lines because
  // two warnings are due.
  const cases: [Partial<typeof settings>, string, RegExp][] = [
    [{ trustPub: files.bundle, signKey: files.stranger }, 'sign_key_not_in_trust_pub', /（信任根 2 把）—— 宁可不签/],
    [{ signKey: files.first, allowUnsigned: true }, 'trust_pub_missing', /（未配置信任根）—— 宁可不签/],
    [{ token: '' }, '', /未设置 MARKET_TOKEN .*\n.*未配置验签公钥/],
  ];
  for (const [given, reason, line] of cases) {
    // Clears the lines of the case before, which could otherwise satisfy this pattern.
    for (const mock of said) mock.resetCalls();
    const off = loadSigning({ ...settings, ...given });
    assert.deepEqual([off.signKey, off.signPubFingerprint, off.signDisabledReason], [null, '', reason]);
    assert.throws(() => off.marketSignature(bytes));
    assert.match(lines().join('\n'), line);
  }
});

test('a key file that cannot be used ends the start', (t) => {
  const files = keyFiles(t);
  const cases: [Partial<typeof settings>, RegExp][] = [
    [{ trustPub: files.missing }, /^无法读取 MARKET_TRUST_PUB（.*missing\.pem）：/],
    [{ trustPub: files.text }, /^无法读取 MARKET_TRUST_PUB（/],
    [{ signKey: files.text }, /^无法读取 MARKET_SIGN_KEY（/],
    [{ signKey: files.rsa }, /^MARKET_SIGN_KEY 不是可用的 Ed25519 私钥（/],
  ];
  for (const [given, message] of cases) assert.throws(() => loadSigning({ ...settings, ...given }), { message });
});
