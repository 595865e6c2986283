/*
 * Issues and checks a signed pass with a limited life, carried in a cookie. signEnvPass joins a
 * fixed header, the encoded claims and a signature over both into one token; verifyEnvPass takes
 * such a token apart and accepts it only if the same secret gives the same signature. Nothing is
 * stored on the server, so a pass ends by its own expiry or by a change of the secret. Faults come
 * back as values, for the caller to branch on.
 */
import { asRecord, numberOf, parseJson, sameSecret, sha256 } from '#common';
import { clearCookie, signatureOf, writeCookie } from '#identity';

/** Opens the environment back office for a while, whatever its holder's account may do. */
export interface EnvPass {
  /** The holder's account id. */
  sub: string;
  env: EnvPassLevel;
  /** Seconds since 1970. */
  exp: number;
}

export const ENV_PASS_ENVS = ['admin', 'viewer'] as const;
export type EnvPassLevel = (typeof ENV_PASS_ENVS)[number];

export const ENV_PASS_COOKIE = 'qz_env_admin';
export const ENV_PASS_TTL_SEC = 1800;
/** Browsers send the pass to the environment pages alone. */
const PATH = '/env/';

type IssueFault = 'env_pass_secret_missing' | 'subject_required' | 'bad_env';
type PassFault = 'missing' | 'malformed' | 'secret_missing' | 'bad_signature' | 'bad_payload' | 'expired';

const encoded = (text: string) => Buffer.from(text).toString('base64url');
/**
 * Compared as text when a pass is checked, so even the same two fields in another order are
 * refused.
 */
const HEADER = encoded('{"alg":"HS256","typ":"JWT"}');

/** Read at each use. Empty while the operator has set no secret at all: then no pass is good. */
export function envPassSecret(env: NodeJS.ProcessEnv = process.env): string {
  const set = (name: string) => env[name]?.trim() ?? '';
  // The first of these that isn't blank counts, so changing it also ends the passes made from it.
  const other = set('MARKET_KEY_SECRET') || set('MARKET_SESSION_SECRET') || set('MARKET_TOKEN');
  // A secret borrowed from another use is hashed with a prefix, which keeps the pass key different
  // from the borrowed value itself.
  return set('MARKET_ENV_PASS_SECRET') || (other && sha256(`market-env-pass:${other}`));
}

export function signEnvPass(
  holder: { sub: string; env: string; ttlSec?: number },
  now = Date.now(),
): { token: string; payload: EnvPass; ttlSec: number } | { error: IssueFault } {
  const secret = envPassSecret();
  const sub = holder.sub.trim();
  const env = holder.env.trim();
  if (!secret) return { error: 'env_pass_secret_missing' };
  if (!sub) return { error: 'subject_required' };
  if (!isLevel(env)) return { error: 'bad_env' };
  // Whole seconds alone: 90.7 becomes 90, while 0.5 floors to 0 and gives way to the default.
  const ttlSec = Math.floor(numberOf(holder.ttlSec)) > 0 ? Math.floor(holder.ttlSec!) : ENV_PASS_TTL_SEC;
  // `now` is in milliseconds and `exp` in seconds: 10,999 with a life of 60 gives 10 + 60 = 70.
  const payload: EnvPass = { sub, env, exp: Math.floor(now / 1000) + ttlSec };
  const signed = `${HEADER}.${encoded(JSON.stringify(payload))}`;
  return { token: `${signed}.${signatureOf(secret, signed, 'base64url')}`, payload, ttlSec };
}

export function verifyEnvPass(
  token: string,
  now = Date.now(),
): { ok: true; payload: EnvPass } | { ok: false; reason: PassFault } {
  const refused = (reason: PassFault) => ({ ok: false, reason }) as const;
  if (!token) return refused('missing');
  // `more` catches a fourth part, so "a.b.c.d" is malformed rather than cut down to three.
  const [header, claims, signature, ...more] = token.split('.');
  if (!header || !claims || !signature || more.length > 0) return refused('malformed');
  const secret = envPassSecret();
  if (!secret) return refused('secret_missing');
  // Signed over the text as it arrived, and checked before the claims are parsed, so unsigned
  // claims are never read.
  const isSigned = sameSecret(signature, signatureOf(secret, `${header}.${claims}`, 'base64url'));
  if (!isSigned || header !== HEADER) return refused('bad_signature'); // no other way of signing is believed
  const { sub, env, exp } = asRecord(parseJson(Buffer.from(claims, 'base64url').toString()));
  // A numeric text as `exp` is refused too, for Number.isFinite converts nothing.
  if (typeof sub !== 'string' || !sub.trim() || !isLevel(env) || !Number.isFinite(exp)) return refused('bad_payload');
  const payload: EnvPass = { sub, env, exp: exp as number };
  // The last moment is already too late: with `exp` 70 the pass ends at exactly 70,000 ms.
  return payload.exp * 1000 <= now ? refused('expired') : { ok: true, payload };
}

/**
 * A pass signed with a life of its own needs that same `ttlSec` here, or cookie and token end at
 * different times.
 */
export function envPassCookie(token: string, ttlSec = ENV_PASS_TTL_SEC): string {
  return writeCookie(ENV_PASS_COOKIE, token, { path: PATH, maxAge: ttlSec });
}

/**
 * Browsers tell cookies apart by path as well as name, so this must use the path that the cookie
 * was set with.
 */
export function clearEnvPassCookie(): string {
  return clearCookie(ENV_PASS_COOKIE, { path: PATH });
}

function isLevel(value: unknown): value is EnvPassLevel {
  return ENV_PASS_ENVS.includes(value as EnvPassLevel);
}
