import { installPath, isRecord, readJson, replaceJson } from '#common';
import type { Role } from '#contracts/accounts';

/** An account on this machine. */
export interface LocalUser {
  username: string;
  /** Hexadecimal text; new with every password. */
  salt: string;
  hash: string;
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

const usersFile = () => installPath('var', 'users', 'users.json');
const sessionsFile = () => installPath('var', 'users', 'tokens.json');
const modeFile = () => installPath('config', 'auth.json');

const isUserList = (value: unknown): value is { users: unknown[] } => isRecord(value) && Array.isArray(value.users);
const isUser = (value: unknown): value is LocalUser => isRecord(value) && typeof value.username === 'string';

export function readUsers(): LocalUser[] {
  return readJson(usersFile(), { users: [] }, isUserList).users.filter(isUser);
}

export function writeUsers(users: LocalUser[]): void {
  replaceJson(usersFile(), { users }, { private: true, check: isUserList });
}

/** The open sessions by their token. */
export function readSessions(): Map<string, LocalSession> {
  return new Map(Object.entries(readJson<Record<string, LocalSession>>(sessionsFile(), {}, isRecord)));
}

export function writeSessions(sessions: Map<string, LocalSession>): void {
  replaceJson(sessionsFile(), Object.fromEntries(sessions), { private: true, check: isRecord });
}

/** Whether the client is meant to be used with local accounts or without any sign-in. */
export function readMode(): SignInMode {
  return readJson<{ mode?: unknown }>(modeFile(), {}, isRecord).mode === 'local' ? 'local' : 'key';
}

export function writeMode(mode: SignInMode): void {
  replaceJson(modeFile(), { mode }, { check: isRecord });
}
