import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';

/** Compares two secrets in a time that tells neither where they differ nor how long they are. Two empty texts are no match. */
export function sameSecret(given: string | null | undefined, expected: string | null | undefined): boolean {
  if (!given || !expected) return false;
  const [a, b] = [given, expected].map((text) => createHash('sha256').update(text).digest());
  return timingSafeEqual(a!, b!);
}

/** What may be shown of a secret: enough to tell two apart. Real keys are far longer than the part that shows. */
export function maskSecret(secret: string | null | undefined): string {
  if (!secret) return '';
  return secret.length <= 8 ? '****' : `${secret.slice(0, 4)}****${secret.slice(-4)}`;
}

const SECRET_NAMES = /(_TOKENS?|_SECRET|_PASS|_PASSWORD|SIGN_KEY)$/i;

/**
 * An environment for programs that others write or speak to: agents, their tools, apps. With the operator's tokens and
 * passwords they could approve their own writes. What such a program needs of them is set for it on purpose.
 */
export function withoutSecrets(env: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !SECRET_NAMES.test(name)));
}

export function sha256(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}

/** A fresh id such as `ap_5f0c…`. */
export function newId(prefix: string, bytes = 6): string {
  return `${prefix}${randomBytes(bytes).toString('hex')}`;
}
