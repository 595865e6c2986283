/*
 * Runs the market's signing end to end, once at upload and once afterwards through `signIfNeeded`.
 * Both tests verify the resulting signature with the public keys in the market's trust file and
 * the bytes that were sent, so a signature over anything else would fail.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { test } from 'node:test';
import { loadPublicKeys, verifyAny } from '#artifact';
import { developerOf } from '#tests/market/data';
import { API, admin } from '#tests/market/market';
import { packed, startSigningMarket } from '#tests/market/uploads';
import { readSettings } from '../../settings.ts';
import { readMeta, sigPath } from '../../store.ts';
import { signIfNeeded } from './co-signing.ts';
import { loadSigning } from './signing.ts';

test('what comes unsigned is signed by the market, if it has a key that clients trust', async (t) => {
  const market = await startSigningMarket(t, { coSign: true });
  const bytes = packed('pump-a', '1.0.0');
  const { signedBy, signatureB64, signatureFingerprint, trusted } = (await market.put('pump-a/1.0.0', bytes, admin))
    .body;
  const { body: key, headers } = await market.get(`${API}/signing-key`);
  // The fingerprint in the upload's record must equal the one that the key endpoint gives out,
  // which ties the two answers to one key.
  assert.deepEqual([trusted, signedBy, signatureFingerprint], [true, 'market', key.fingerprint]);
  assert.deepEqual([key.alg, key.trustRoots, headers.get('cache-control')], ['ed25519', 2, 'no-cache']);
  assert.match(key.publicPem, /^-----BEGIN PUBLIC KEY/);
  assert.ok(verifyAny(loadPublicKeys(market.trust), bytes, signatureB64));
});

test('a version that a developer uploaded is signed before it is published', async (t) => {
  const market = await startSigningMarket(t);
  const closed = await market.get(`${API}/signing-key`);
  assert.deepEqual([closed.status, closed.body.signing, closed.body.reason], [503, false, 'no_sign_key']);
  const bytes = packed('pump-a', '1.0.0');
  // Refused because trust roots exist, no signing key is loaded and the sender isn't a developer.
  // The next line sends the same bytes as a developer, and they are stored unsigned.
  assert.equal((await market.put('pump-a/1.0.0', bytes, admin)).body.error, 'signature_invalid');
  await market.put('pump-a/1.0.0', bytes, await developerOf(market, 'dev@example.com'));

  const env = { MARKET_DATA: market.dataRoot, MARKET_TRUST_PUB: market.trust };
  // Reads settings and keys anew at each call, on the running market's data folder, so one stored
  // version can be tried without a key and then with one.
  const sign = (more = {}) => {
    const settings = readSettings({ ...env, ...more });
    return signIfNeeded({ settings, signing: loadSigning(settings) }, 'pump-a', '1.0.0');
  };
  assert.deepEqual(
    [(await sign()).reason, fs.existsSync(sigPath(market.dataRoot, 'pump-a', '1.0.0'))],
    ['no_sign_key', false],
  );
  const signed = await sign({ MARKET_SIGN_KEY: market.key });
  assert.deepEqual([signed.signed, signed.reason, signed.meta?.signedBy], [true, 'ok', 'market']);
  const signature = fs.readFileSync(sigPath(market.dataRoot, 'pump-a', '1.0.0'), 'utf8');
  assert.ok(verifyAny(loadPublicKeys(market.trust), bytes, signature));
  // The signature is kept twice, in its own file and in the record, and both must hold the same
  // text.
  assert.equal(signed.meta?.signatureB64, signature);
  // `trusted` is now true in the record, so a second call must leave it as it is.
  const again = await sign({ MARKET_SIGN_KEY: market.key });
  assert.deepEqual([again.signed, again.reason], [false, 'already_signed']);
  assert.deepEqual(again.meta, await readMeta(market.dataRoot, 'pump-a', '1.0.0'));
});
