/*
 * Manages local accounts and their sessions, which live in two separate files. Changes to accounts
 * run inside `userFile().change`, where rules that depend on other accounts are checked against
 * the list about to be edited; checks of the input alone mostly come before it. Signing in adds a
 * session, signing out removes it, and creating an account clears old sessions of its name.
 * Refusals leave through `refuse`.
 */
import { randomBytes } from 'node:crypto';
import { Refusal } from '#common';
import { ROLES, type Role } from '#contracts/accounts';
import { hashPassword, isPassword } from '#identity';
import { isOpen } from './current.ts';
import { type LocalUser, readUsers, roleOf, sessionFile, userFile } from './files.ts';
import { SESSION_LIFETIME_MS } from './market-session.ts';

/** Why a request about accounts is refused, in the words that the account pages show. */
const FAULTS = {
  already_initialized: 'already_initialized',
  weak_first_account: '用户名至少 2 位，密码至少 6 位',
  wrong_credentials: '用户名或密码不正确',
  wrong_password: '原密码不正确',
  short_new_password: '新密码至少 6 位',
  short_name: '用户名至少 2 位',
  short_password: '密码至少 6 位',
  unknown_role: '角色不合法',
  name_taken: '用户名已存在',
  no_such_user: '用户不存在',
  last_admin: '至少要保留一个管理员',
  own_account: '不能删除当前登录用户',
};

/**
 * The `never` tells TypeScript that nothing runs after a call, so `user` counts as found after `if
 * (!user) refuse(...)`.
 */
function refuse(fault: keyof typeof FAULTS): never {
  throw new Refusal(fault, FAULTS[fault]);
}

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

export async function createFirstAdmin(account: Credentials): Promise<{ username: string }> {
  return userFile().change(async ({ users }) => {
    // Has to be checked inside the change: of two setups at once, the second must see the account
    // of the first.
    if (users.length > 0) refuse('already_initialized');
    if (tooShort(account.username, 2) || tooShort(account.password, 6)) refuse('weak_first_account');
    // `role` comes after the spread, so a role in the request's data can't replace it.
    return addUser(users, { ...account, role: 'admin' });
  });
}

export async function signIn({ username, password }: Credentials): Promise<SignedIn> {
  const user = readUsers().find((known) => known.username === username);
  // An unknown name goes through `isPassword` too and ends in the same refusal as a wrong
  // password.
  if (!(await isPassword(user, password)) || !user) refuse('wrong_credentials');
  const token = randomBytes(32).toString('hex');
  const expiresAt = Date.now() + SESSION_LIFETIME_MS;
  sessionFile().changeNow((sessions) => {
    // Expired sessions are cleared here, at each login; `isOpen` is false for null entries, so
    // they go too.
    for (const [old, session] of Object.entries(sessions)) if (!isOpen(session)) delete sessions[old];
    sessions[token] = { username, expiresAt };
  });
  return { token, username, role: roleOf(user), expiresAt };
}

export function endSession(token: string): void {
  sessionFile().changeNow((sessions) => delete sessions[token]);
}

export async function changeOwnPassword(
  { username }: LocalUser,
  oldPassword: string,
  newPassword: string,
): Promise<{ username: string }> {
  // The old password is checked against the account as read within the change, not the caller's
  // copy. Sessions stay open.
  return changeUser(username, async (user) => {
    if (!(await isPassword(user, oldPassword))) refuse('wrong_password');
    if (tooShort(newPassword, 6)) refuse('short_new_password');
    return hashPassword(newPassword);
  });
}

export function listUsers(): { count: number; users: { username: string; role: Role; createdAt?: number }[] } {
  // Picks fields by name to keep the password hash out of the list.
  const users = readUsers().map((user) => ({ username: user.username, role: roleOf(user), createdAt: user.createdAt }));
  return { count: users.length, users };
}

export async function createUser(account: Credentials & { role: string }): Promise<{ username: string; role: Role }> {
  const { username, password, role } = account;
  if (tooShort(username, 2)) refuse('short_name');
  if (tooShort(password, 6)) refuse('short_password');
  if (!isRole(role)) refuse('unknown_role');
  return userFile().change(async ({ users }) => {
    if (users.some((user) => user.username === username)) refuse('name_taken');
    return { ...(await addUser(users, { username, password, role })), role };
  });
}

export async function changeRole(username: string, role: string): Promise<{ username: string; role: Role }> {
  if (!isRole(role)) refuse('unknown_role');
  await changeUser(username, (user) => {
    // Making the last administrator an administrator again passes, as it takes nothing away.
    if (role !== 'admin' && isLastAdmin(user)) refuse('last_admin');
    return { role };
  });
  return { username, role };
}

export async function resetPassword(username: string, password: string): Promise<{ username: string }> {
  if (tooShort(password, 6)) refuse('short_password');
  return changeUser(username, () => hashPassword(password));
}

export async function deleteUser(username: string, caller: LocalUser): Promise<{ deleted: string }> {
  return userFile().change(({ users }) => {
    const at = users.findIndex((known) => known.username === username);
    if (at < 0) refuse('no_such_user');
    // Comes before the next check, so a sole administrator who deletes their own account reads
    // `own_account`, not `last_admin`.
    if (username === caller.username) refuse('own_account');
    if (isLastAdmin(users[at]!)) refuse('last_admin');
    users.splice(at, 1);
    return { deleted: username };
  });
}

/**
 * `change` returns just the fields to replace; the others stay, so a new role keeps the password.
 * It is awaited before anything is assigned, so a refusal leaves the account as it was.
 */
async function changeUser(
  username: string,
  change: (user: LocalUser) => Promise<Partial<LocalUser>> | Partial<LocalUser>,
): Promise<{ username: string }> {
  return userFile().change(async ({ users }) => {
    const user = users.find((known) => known.username === username);
    if (!user) refuse('no_such_user');
    Object.assign(user, await change(user));
    return { username };
  });
}

async function addUser(
  users: LocalUser[],
  { username, password, role }: Credentials & { role: Role },
): Promise<{ username: string }> {
  // Hashing comes first: if it fails, no session has been dropped and no account added.
  const user = { username, ...(await hashPassword(password)), role, createdAt: Date.now() };
  dropSessionsOf(username);
  users.push(user);
  return { username };
}

/** A deleted account leaves its sessions behind; whoever gets the name next must not be entered through them. */
function dropSessionsOf(username: string): void {
  sessionFile().changeNow((sessions) => {
    for (const [token, session] of Object.entries(sessions)) if (session?.username === username) delete sessions[token];
  });
}

/**
 * Ask before altering the account, since its present role counts. With one administrator 1 <= 1
 * holds and the change is refused; with two it goes through.
 */
function isLastAdmin(user: LocalUser): boolean {
  return user.role === 'admin' && readUsers().filter(({ role }) => role === 'admin').length <= 1;
}

function isRole(role: string): role is Role {
  return (ROLES as readonly string[]).includes(role);
}

/**
 * Spreading counts code points, so a character that takes two units in `length` counts once.
 */
function tooShort(text: string, characters: number): boolean {
  return [...text].length < characters;
}
