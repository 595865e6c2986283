import { createHmac } from 'node:crypto';
import { sameSecret } from '#common';

export interface Claims {
  /** Who holds the value. */
  subject: string;
  /** Milliseconds since 1970; good up to and including this moment. */
  expiresAt: number;
}

/** How a value is written: parts joined by dots, the last of them the signature. */
export interface SignedForm<Held extends Claims = Claims> {
  write(claims: Held): string[];
  /** Null when the parts before the signature are no such value. */
  read(parts: string[]): Held | null;
  /** The text that is signed; the parts joined by dots when not given. */
  signedText?(parts: string[]): string;
  encoding: 'hex' | 'base64url';
}

/** `<expiry>.<subject in base64url>.<signature>`; an older value without a subject is still good. */
export const expiryFirst: SignedForm = {
  write: ({ subject, expiresAt }) => [String(expiresAt), Buffer.from(subject).toString('base64url')],
  read: ([expiry, subject = '', ...more]) =>
    more.length > 0 ? null : { subject: Buffer.from(subject, 'base64url').toString(), expiresAt: Number(expiry) },
  encoding: 'hex',
};

/** `<subject>.<expiry>.<signature>`, for subjects without a dot. */
export const subjectFirst: SignedForm = {
  write: ({ subject, expiresAt }) => [subject, String(expiresAt)],
  read: ([subject, expiry, ...more]) =>
    !subject || !expiry || more.length > 0 ? null : { subject, expiresAt: Number(expiry) },
  signedText: (parts) => parts.join('|'),
  encoding: 'base64url',
};

export type ValueFault = 'malformed' | 'no_key' | 'bad_signature' | 'bad_payload' | 'expired' | 'revoked';
export type Verified<Held> = { ok: true; claims: Held } | { ok: false; reason: ValueFault };

/** Values that tell who holds them without anything being stored. Whoever has the key can make them. */
export interface SignedValues<Held extends Claims = Claims> {
  issue(claims: Held): string;
  /** What a good value says; null for any other. */
  read(value: string | undefined, now?: number): Held | null;
  /** The same with the reason. */
  verify(value: string, now?: number): Verified<Held>;
  /** Refuses a value from now on, for as long as this process lives. */
  revoke(value: string | undefined): void;
}

export function signedValues<Held extends Claims = Claims>(options: {
  /** A function is asked each time. Nothing is issued or accepted under an empty key. */
  key: string | (() => string);
  form: SignedForm<Held>;
}): SignedValues<Held> {
  const { form } = options;
  const revoked = new Map<string, number>();
  const keyNow = () => (typeof options.key === 'string' ? options.key : options.key());
  const sign = (key: string, parts: string[]) =>
    signatureOf(key, form.signedText?.(parts) ?? parts.join('.'), form.encoding);

  function verify(value: string, now = Date.now()): Verified<Held> {
    const parts = value.split('.');
    const signature = parts.pop();
    if (!signature || parts.length === 0) return { ok: false, reason: 'malformed' };
    const key = keyNow();
    if (!key) return { ok: false, reason: 'no_key' };
    if (!sameSecret(signature, sign(key, parts))) return { ok: false, reason: 'bad_signature' };
    const claims = form.read(parts);
    if (!claims || !Number.isFinite(claims.expiresAt)) return { ok: false, reason: 'bad_payload' };
    if (claims.expiresAt < now) return { ok: false, reason: 'expired' };
    return revoked.has(value) ? { ok: false, reason: 'revoked' } : { ok: true, claims };
  }

  function read(value: string | undefined, now?: number): Held | null {
    const verified = verify(value ?? '', now);
    return verified.ok ? verified.claims : null;
  }

  return {
    issue(claims) {
      const key = keyNow();
      if (!key) throw new Error('no key to sign with');
      const parts = form.write(claims);
      return [...parts, sign(key, parts)].join('.');
    },
    read,
    verify,
    revoke(value) {
      const claims = read(value); // a forged value is refused anyway, and must not fill the list
      if (!claims) return;
      for (const [old, expiresAt] of revoked) if (expiresAt < Date.now()) revoked.delete(old);
      revoked.set(value!, claims.expiresAt);
    },
  };
}

/** HMAC-SHA256 of a text. */
export function signatureOf(key: string, text: string, encoding: 'hex' | 'base64url' = 'hex'): string {
  return createHmac('sha256', key).update(text).digest(encoding);
}
