import { sameSecret, sha256 } from '#common';

/** The names that may log in, each with the SHA-256 of its password as lower-case hexadecimal text. */
export type Accounts = ReadonlyMap<string, string>;

/** The single account and the list. A name in the list goes before the single one; what is no entry is passed over. */
export function readAccounts(env: NodeJS.ProcessEnv): Accounts {
  const accounts = new Map<string, string>();
  const password = env.RELEASE_ADMIN_PASSWORD ? sha256(env.RELEASE_ADMIN_PASSWORD) : '';
  const hash = env.RELEASE_ADMIN_PASSWORD_SHA256?.trim().toLowerCase() || password;
  if (hash) accounts.set(env.RELEASE_ADMIN_USER?.trim() || 'admin', hash);
  for (const entry of (env.RELEASE_ADMIN_USERS ?? '').split(',')) {
    const [, name, listed] = /^\s*([^:]*?)\s*:\s*([\da-f]{64})\s*$/i.exec(entry) ?? [];
    if (name && listed) accounts.set(name, listed.toLowerCase());
  }
  return accounts;
}

export function passwordOk(accounts: Accounts, name: string, password: string): boolean {
  return sameSecret(sha256(password), accounts.get(name));
}
