import type { IncomingMessage } from 'node:http';
import type { AccountRef, Actor } from '#contracts/accounts';
import { sentToken } from '#identity';
import { type LocalSession, type LocalUser, readUsers, roleOf, sessionFile } from './files.ts';
import { marketUser } from './market-session.ts';

type Request = Pick<IncomingMessage, 'headers'>;

/**
 * Who is calling. Somebody who signed in to a local account comes before a market session that another person left on
 * this machine, so that two people never share one account's settings.
 */
export function currentAccount(req: Request): AccountRef | null {
  const user = userOf(req);
  if (user) return { id: user.username, role: roleOf(user), source: 'local' };
  const market = marketUser();
  return market && { id: market.username, role: market.role, source: 'market' };
}

/** The local account that acts in a request. Market sessions do not count. */
export function resolveActor(req: Request): Actor {
  const user = userOf(req);
  return user ? { username: user.username, role: roleOf(user) } : { username: null, role: null };
}

export function userOf(req: Request): LocalUser | null {
  const username = currentUser(req);
  return readUsers().find((user) => user.username === username) ?? null;
}

/** The name in a valid session, whether or not its account still exists. */
export function currentUser(req: Request): string | null {
  const token = tokenOf(req);
  const sessions = sessionFile().read();
  return Object.hasOwn(sessions, token) && isOpen(sessions[token]!) ? sessions[token]!.username : null;
}

export function isOpen(session: LocalSession | null, now = Date.now()): boolean {
  return session !== null && now <= session.expiresAt;
}

/** The token of a local session that a request carries; empty for none. */
export function tokenOf(req: Request): string {
  return sentToken(req, 'x-davudov-token');
}
