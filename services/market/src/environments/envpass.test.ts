/*
 * Checks that environment passes are signed and verified by one exact recipe. The helper builds
 * its tokens by hand with HMAC-SHA256, so the expected text doesn't come from the code under test.
 * Each test sets the secrets it needs through setEnv before it signs or verifies.
 */
import assert from 'node:assert/strict';
import { createHmac } from 'node:crypto';
import { test } from 'node:test';
import { setEnv } from '#tests/support';
import { envPassCookie, envPassSecret, signEnvPass, verifyEnvPass } from '../envpass.ts';

/**
 * The half second brings out the rounding: exp counts whole seconds, so the fraction of the clock
 * is dropped.
 */
const now = Date.parse('2027-01-01T00:00:00.500Z');
const seconds = Math.floor(now / 1000);

/** A pass made outside, as an attacker or another version would. */
function made(claims: unknown, { secret = 's1', header = '{"alg":"HS256","typ":"JWT"}' } = {}): string {
  const parts = [header, typeof claims === 'string' ? claims : JSON.stringify(claims)];
  // The signature covers the encoded header and claims with the dot between them, so even another
  // order of the header's keys gives another token.
  const signed = parts.map((part) => Buffer.from(part).toString('base64url')).join('.');
  return `${signed}.${createHmac('sha256', secret).update(signed).digest('base64url')}`;
}

test('a pass is good for its holder until it ends', (t) => {
  setEnv(t, { MARKET_ENV_PASS_SECRET: ' s1 ' });
  // Blanks around the secret and the sub are dropped. The 90.7 seconds become 90 before they are
  // added; 0.5 + 90.7 would otherwise reach 91.
  const issued = signEnvPass({ sub: ' u_1 ', env: 'viewer', ttlSec: 90.7 }, now);
  assert.ok('token' in issued);
  const payload = { sub: 'u_1', env: 'viewer', exp: seconds + 90 };
  assert.equal(issued.token, made(payload));
  assert.deepEqual(verifyEnvPass(issued.token, now), { ok: true, payload });
  // At the very second of exp the pass has already ended.
  assert.deepEqual(verifyEnvPass(issued.token, (seconds + 90) * 1000), { ok: false, reason: 'expired' });
  // A ttl of 0 gives the usual 1800 seconds, not a pass that ends at once.
  const usual = signEnvPass({ sub: 'u_1', env: 'admin', ttlSec: 0 }, now);
  assert.equal('ttlSec' in usual && usual.ttlSec, 1800);
  assert.equal(envPassCookie('a.b.c'), 'qz_env_admin=a.b.c; Path=/env/; HttpOnly; SameSite=Lax; Max-Age=1800');
  assert.deepEqual(signEnvPass({ sub: ' ', env: 'admin' }), { error: 'subject_required' });
  assert.deepEqual(signEnvPass({ sub: 'u_1', env: 'owner' }), { error: 'bad_env' });
});

test('every other pass is refused, and says why', (t) => {
  setEnv(t, { MARKET_ENV_PASS_SECRET: 's1' });
  const good = { sub: 'u_1', env: 'admin', exp: seconds + 9 };
  // The reordered header is signed with the right secret and still refused; an exp given as text
  // is refused as well.
  for (const [token, reason] of [
    ['', 'missing'],
    ['a.b', 'malformed'],
    ['a..c', 'malformed'],
    [made(good, { secret: 's2' }), 'bad_signature'],
    [made(good, { header: '{"typ":"JWT","alg":"HS256"}' }), 'bad_signature'],
    [made('{'), 'bad_payload'],
    [made({ ...good, env: 'owner' }), 'bad_payload'],
    [made({ ...good, sub: ' ' }), 'bad_payload'],
    [made({ ...good, exp: String(good.exp) }), 'bad_payload'],
  ] as const) {
    assert.deepEqual(verifyEnvPass(token, now), { ok: false, reason });
  }
});

test('without a secret of its own the pass depends on another one, and without any none is good', (t) => {
  const none = { MARKET_ENV_PASS_SECRET: '', MARKET_KEY_SECRET: ' ', MARKET_SESSION_SECRET: '', MARKET_TOKEN: '' };
  setEnv(t, none);
  assert.deepEqual(signEnvPass({ sub: 'u_1', env: 'admin' }), { error: 'env_pass_secret_missing' });
  assert.deepEqual(verifyEnvPass(made({}, { secret: 'x' })), { ok: false, reason: 'secret_missing' });
  // With MARKET_TOKEN alone, the secret is 64 hex digits and not the token itself.
  setEnv(t, { MARKET_TOKEN: 'operator' });
  assert.match(envPassSecret(), /^[\da-f]{64}$/);
});
