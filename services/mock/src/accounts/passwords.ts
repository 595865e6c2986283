import { randomBytes, scrypt } from 'node:crypto';
import { sameSecret } from '#common';
import type { LocalUser } from './files.ts';

type Secret = Pick<LocalUser, 'salt' | 'hash'>;

export async function newSecret(password: string): Promise<Secret> {
  const salt = randomBytes(16).toString('hex');
  return { salt, hash: await hashOf(password, salt) };
}

/** Takes as long for an account that does not exist, so that the time tells nobody which names do. */
export async function isPassword(user: Secret | undefined, password: string): Promise<boolean> {
  const hash = await hashOf(password, String(user?.salt ?? ''));
  return sameSecret(hash, user?.hash);
}

/** The salt goes in as its hexadecimal text, as the stored hashes expect. */
function hashOf(password: string, salt: string): Promise<string> {
  return new Promise((resolve, reject) => {
    scrypt(password, salt, 64, { N: 16_384, r: 8, p: 1 }, (error, hash) =>
      error ? reject(error) : resolve(hash.toString('hex')),
    );
  });
}
