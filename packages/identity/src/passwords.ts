import { randomBytes, scrypt } from 'node:crypto';
import { sameSecret } from '#common';

/** What is kept of a password. */
export interface PasswordHash {
  /** Hexadecimal text; new with every password. */
  salt: string;
  hash: string;
}

/** A password as it was typed, blanks included. Programs may send digits as a number; what else is no text is none. */
export function passwordOf(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}

export async function hashPassword(password: string): Promise<PasswordHash> {
  const salt = randomBytes(16).toString('hex');
  return { salt, hash: await hashOf(password, salt) };
}

/** Takes as long for an account that does not exist, so that the time tells nobody which names do. */
export async function isPassword(stored: PasswordHash | null | undefined, password: string): Promise<boolean> {
  const hash = await hashOf(password, String(stored?.salt ?? ''));
  return sameSecret(hash, String(stored?.hash ?? '').toLowerCase());
}

/** The salt goes in as its hexadecimal text, as the stored hashes expect. */
function hashOf(password: string, salt: string): Promise<string> {
  return inTurn(
    () =>
      new Promise((resolve, reject) => {
        scrypt(password, salt, 64, { N: 16_384, r: 8, p: 1 }, (error, hash) =>
          error ? reject(error) : resolve(hash.toString('hex')),
        );
      }),
  );
}

/** The process has four threads for this work, which also read files: a flood of sign-ins must not take them all. */
const AT_ONCE = 2;
const waiting: (() => void)[] = [];
let running = 0;

async function inTurn<T>(work: () => Promise<T>): Promise<T> {
  if (running < AT_ONCE) running++;
  else await new Promise<void>((resolve) => waiting.push(resolve)); // takes over the place of the one before
  try {
    return await work();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else running--;
  }
}
