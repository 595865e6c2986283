import { anyRecord, documentStore, installPath, isRecord } from '#common';
import type { Role } from '#contracts/accounts';
import type { PasswordHash } from '#identity';

/** An account on this machine. */
export interface LocalUser extends PasswordHash {
  username: string;
  role?: Role;
  /** Milliseconds since 1970. */
  createdAt?: number;
}

export function roleOf(user: LocalUser): Role {
  return user.role || 'operator';
}

export interface LocalSession {
  username: string;
  /** Milliseconds since 1970; the session is good up to and including this moment. */
  expiresAt: number;
}

export type SignInMode = 'local' | 'key';

export type LocalSessions = Record<string, LocalSession>;

const usersIn = (found: unknown = { users: [] }): { users: LocalUser[] } | null =>
  isRecord(found) && Array.isArray(found.users) ? { ...found, users: found.users.filter(isUser) } : null;
const isUser = (value: unknown): value is LocalUser => isRecord(value) && typeof value.username === 'string';

export const userFile = () =>
  documentStore(installPath('var', 'users', 'users.json'), usersIn, { private: true, damaged: 'set-aside' });

/** The open sessions by their token. */
export const sessionFile = () =>
  documentStore<LocalSessions>(installPath('var', 'users', 'tokens.json'), anyRecord, {
    private: true,
    damaged: 'set-aside',
  });

const modeFile = () =>
  documentStore<{ mode?: SignInMode }>(installPath('config', 'auth.json'), anyRecord, { damaged: 'set-aside' });

export function readUsers(): readonly LocalUser[] {
  return userFile().read().users;
}

/** Whether the client is meant to be used with local accounts or without any sign-in. */
export function readMode(): SignInMode {
  return modeFile().read().mode === 'local' ? 'local' : 'key';
}

export function writeMode(mode: SignInMode): void {
  modeFile().write({ mode });
}
