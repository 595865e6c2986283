/*
 * Finds the local account that a request acts for. The request's token leads to a session in
 * `tokens.json`, and the name in that session to an account in `users.json`. A miss at either step
 * gives nulls, not an error.
 */
import type { IncomingMessage } from 'node:http';
import { cachedFile, installPath, isRecord, readJson, textOf } from '#common';

/** The local account behind a request; nulls for nobody. */
export interface Actor {
  username: string | null;
  role: string | null;
}

/** The session token of a local account that a request carries, or empty text. */
export function tokenOf(req: IncomingMessage): string {
  // Without a match the pattern leaves `bearer` empty; the service's own header comes before it.
  const [, bearer = ''] = /^Bearer\s+(.+)$/i.exec(req.headers.authorization?.trim() ?? '') ?? [];
  return textOf(req.headers['x-davudov-token']) || bearer.trim();
}

export function resolveActor(req: IncomingMessage): Actor {
  const token = tokenOf(req);
  const sessions = readRecord(installPath('var', 'users', 'tokens.json'));
  // `hasOwn` keeps a token such as `__proto__` from finding an inherited object.
  const session = Object.hasOwn(sessions, token) ? sessions[token] : null;
  const valid = isRecord(session) && Number(session.expiresAt) >= Date.now();
  const { users } = readRecord(installPath('var', 'users', 'users.json'));
  const accounts = valid && Array.isArray(users) ? users.filter(isRecord) : [];
  // The cast holds because `accounts` is empty unless `session` is a record.
  const account = accounts.find(({ username }) => username === (session as Record<string, unknown>).username);
  if (!account) return { username: null, role: null };
  return { username: textOf(account.username), role: textOf(account.role) || 'operator' };
}

const readRecord = cachedFile((file) => readJson<Record<string, unknown>>(file, {}, isRecord));
