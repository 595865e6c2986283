import { randomBytes } from 'node:crypto';
import { serial } from '#common';
import { ROLES, type Role } from '#contracts/accounts';
import { isOpen } from './current.ts';
import { type LocalUser, readSessions, readUsers, roleOf, writeSessions, writeUsers } from './files.ts';
import { SESSION_LIFETIME_MS } from './market-session.ts';
import { isPassword, newSecret } from './passwords.ts';

/** Why a request about accounts was refused. */
export type AccountFault =
  | 'already_initialized'
  | 'weak_first_account'
  | 'wrong_credentials'
  | 'wrong_password'
  | 'short_new_password'
  | 'short_name'
  | 'short_password'
  | 'unknown_role'
  | 'name_taken'
  | 'no_such_user'
  | 'last_admin'
  | 'own_account';

export interface Credentials {
  username: string;
  password: string;
}

export interface SignedIn {
  token: string;
  username: string;
  role: Role;
  expiresAt: number;
}

export async function createFirstAdmin(account: Credentials): Promise<{ username: string } | AccountFault> {
  return changeAccounts(async () => {
    if (readUsers().length > 0) return 'already_initialized';
    if (tooShort(account.username, 2) || tooShort(account.password, 6)) return 'weak_first_account';
    return addUser([], { ...account, role: 'admin' });
  });
}

export async function signIn({ username, password }: Credentials): Promise<SignedIn | AccountFault> {
  const user = readUsers().find((known) => known.username === username);
  if (!(await isPassword(user, password)) || !user) return 'wrong_credentials';
  const token = randomBytes(32).toString('hex');
  const expiresAt = Date.now() + SESSION_LIFETIME_MS;
  const open = [...readSessions()].filter(([, session]) => isOpen(session));
  writeSessions(new Map([...open, [token, { username, expiresAt }]]));
  return { token, username, role: roleOf(user), expiresAt };
}

export function endSession(token: string): void {
  const sessions = readSessions();
  if (sessions.delete(token)) writeSessions(sessions);
}

export async function changeOwnPassword(
  { username }: LocalUser,
  oldPassword: string,
  newPassword: string,
): Promise<{ username: string } | AccountFault> {
  return changeUser(username, async (user) => {
    if (!(await isPassword(user, oldPassword))) return 'wrong_password';
    return tooShort(newPassword, 6) ? 'short_new_password' : newSecret(newPassword);
  });
}

export function listUsers(): { count: number; users: { username: string; role: Role; createdAt?: number }[] } {
  const users = readUsers().map((user) => ({ username: user.username, role: roleOf(user), createdAt: user.createdAt }));
  return { count: users.length, users };
}

export async function createUser(
  account: Credentials & { role: string },
): Promise<{ username: string; role: Role } | AccountFault> {
  const { username, password, role } = account;
  if (tooShort(username, 2)) return 'short_name';
  if (tooShort(password, 6)) return 'short_password';
  if (!isRole(role)) return 'unknown_role';
  return changeAccounts(async () => {
    const users = readUsers();
    if (users.some((user) => user.username === username)) return 'name_taken';
    return { ...(await addUser(users, { username, password, role })), role };
  });
}

export async function changeRole(
  username: string,
  role: string,
): Promise<{ username: string; role: Role } | AccountFault> {
  if (!isRole(role)) return 'unknown_role';
  const changed = await changeUser(username, (user) =>
    role !== 'admin' && isLastAdmin(user) ? 'last_admin' : { role },
  );
  return typeof changed === 'string' ? changed : { username, role };
}

export async function resetPassword(username: string, password: string): Promise<{ username: string } | AccountFault> {
  if (tooShort(password, 6)) return 'short_password';
  return changeUser(username, () => newSecret(password));
}

export async function deleteUser(username: string, caller: LocalUser): Promise<{ deleted: string } | AccountFault> {
  return changeAccounts(() => {
    const users = readUsers();
    const user = users.find((known) => known.username === username);
    if (!user) return 'no_such_user';
    if (username === caller.username) return 'own_account';
    if (isLastAdmin(user)) return 'last_admin';
    writeUsers(users.filter((known) => known !== user));
    return { deleted: username };
  });
}

/** Hashing a password takes a moment, in which no other change may read the list. */
function changeAccounts<T>(change: () => Promise<T> | T): Promise<T> {
  return serial('local-accounts', change);
}

async function changeUser(
  username: string,
  change: (user: LocalUser) => Promise<Partial<LocalUser> | AccountFault> | Partial<LocalUser> | AccountFault,
): Promise<{ username: string } | AccountFault> {
  return changeAccounts(async () => {
    const users = readUsers();
    const user = users.find((known) => known.username === username);
    if (!user) return 'no_such_user';
    const changed = await change(user);
    if (typeof changed === 'string') return changed;
    writeUsers(users.map((known) => (known === user ? { ...user, ...changed } : known)));
    return { username };
  });
}

async function addUser(
  users: LocalUser[],
  { username, password, role }: Credentials & { role: Role },
): Promise<{ username: string }> {
  const user = { username, ...(await newSecret(password)), role, createdAt: Date.now() };
  dropSessionsOf(username);
  writeUsers([...users, user]);
  return { username };
}

/** A deleted account leaves its sessions behind; whoever gets the name next must not be entered through them. */
function dropSessionsOf(username: string): void {
  const sessions = readSessions();
  const others = [...sessions].filter(([, session]) => session?.username !== username);
  if (others.length < sessions.size) writeSessions(new Map(others));
}

function isLastAdmin(user: LocalUser): boolean {
  return user.role === 'admin' && readUsers().filter(({ role }) => role === 'admin').length <= 1;
}

function isRole(role: string): role is Role {
  return (ROLES as readonly string[]).includes(role);
}

function tooShort(text: string, characters: number): boolean {
  return [...text].length < characters;
}
