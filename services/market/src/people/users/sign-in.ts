/*
 * Proves passwords, and opens, checks and ends sessions. A token is handed out once, when its
 * session opens; the store keeps just its digest. Comparing and hashing passwords happen outside
 * changePeople, so login and changePassword check inside the change that the stored hash is still
 * the one they compared. Every refusal about an account's standing comes after the password has
 * been proven.
 */
import { newId, Refusal, sha256, textOf } from '#common';
import type { PublicUser } from '#contracts/market-people';
import { hashPassword, isPassword, passwordOf } from '#identity';
import { publicUser, type User } from './record.ts';
import { isValidPassword } from './rules.ts';
import { changePeople, editUser, indexOf, type People, readPeople } from './store.ts';

/** Whoever signs in names the account in one of the first three ways. */
export interface Credentials {
  identifier?: unknown;
  email?: unknown;
  username?: unknown;
  password?: unknown;
}

export interface SignedIn {
  user: PublicUser;
  token: string;
  /** ISO text. */
  expiresAt: string;
}

/**
 * Seven days, counted from the opening; using the session doesn't move its end.
 */
const SESSION_MS = 7 * 86_400_000;

/** Tells whose password it is, and opens no session. */
export async function authenticatePassword(dataRoot: string, given: Credentials): Promise<{ user: PublicUser }> {
  return { user: publicUser(await provenUser(dataRoot, given)) };
}

export async function login(dataRoot: string, given: Credentials): Promise<SignedIn> {
  const { id, hash } = await provenUser(dataRoot, given);
  return changePeople(dataRoot, (people) => {
    const user = editUser(people, id);
    if (user?.hash !== hash) throw badCredentials(); // changed while it was being compared
    // The standing is checked a second time, as the account may have been disabled since
    // provenUser read it.
    return openSession(people, admitted(user));
  });
}

export async function logout(dataRoot: string, token: string): Promise<boolean> {
  if (!token) return false;
  return changePeople(dataRoot, (people) => {
    const digest = sha256(token);
    const others = people.sessions.filter((session) => session.digest !== digest);
    // Equal lengths mean that no session had this digest, so there was nothing to end.
    if (others.length === people.sessions.length) return false;
    people.sessions = others;
    return true;
  });
}

/** The account behind a session; null when either is no longer good. */
export async function authenticate(dataRoot: string, token: string): Promise<PublicUser | null> {
  const user = sessionUser(dataRoot, token);
  return user && publicUser(user);
}

/** Ends every session of the account and opens a new one. */
export async function changePassword(
  dataRoot: string,
  token: string,
  { oldPassword, newPassword }: { oldPassword?: unknown; newPassword?: unknown },
): Promise<SignedIn> {
  // Read outside the change: known.hash is what the old password is compared with, and what must
  // still be stored below.
  const known = sessionUser(dataRoot, token);
  if (!known) throw notSignedIn();
  if (!isValidPassword(newPassword)) throw new Refusal('weak_password', '新密码至少 8 位');
  if (!(await isPassword(known, passwordOf(oldPassword)))) throw new Refusal('bad_old_password', '原密码不对');
  const password = await hashPassword(passwordOf(newPassword));
  return changePeople(dataRoot, (people) => {
    const user = editUser(people, known.id);
    if (user?.status !== 'active' || user.hash !== known.hash) throw notSignedIn(); // changed in the meantime
    Object.assign(user, password);
    // Has to come before openSession, or the new session would be removed with the old ones.
    endSessions(people, user.id);
    // A new password isn't a visit, so lastLoginAt keeps its value.
    return openSession(people, user, { isVisit: false });
  });
}

/**
 * Puts a new array in place and leaves the old one whole for whoever is still reading it.
 */
export function endSessions(people: People, userId: string): void {
  people.sessions = people.sessions.filter((session) => session.userId !== userId);
}

async function provenUser(dataRoot: string, given: Credentials): Promise<User> {
  // The first name that isn't empty wins, in this order: identifier, email, username.
  const name = [given.identifier, given.email, given.username].map(textOf).find(Boolean)?.toLowerCase() ?? '';
  const { users } = readPeople(dataRoot);
  // User names go before addresses, and of two equal names the earlier registration is found. The
  // later one can still sign in by its address.
  const user = name
    ? (users.find(({ username }) => username.toLowerCase() === name) ??
      users.find(({ email }) => email.toLowerCase() === name))
    : null;
  // The comparison runs even when no account was found, and both cases end in the same refusal,
  // which doesn't tell whether the name exists.
  if (!(await isPassword(user, passwordOf(given.password))) || !user) throw badCredentials();
  return admitted(user);
}

/** Only whoever knows the password learns how the account stands. */
function admitted(user: User): User {
  if (user.status === 'pending') throw new Refusal('pending_approval', '账号还在审批中，等管理员通过后再登录');
  // Rejected accounts end up here too, not just disabled ones.
  if (user.status !== 'active') throw new Refusal('user_disabled', '账号已停用');
  return user;
}

function sessionUser(dataRoot: string, token: string): User | null {
  if (!token) return null;
  const { sessionOf, byId } = indexOf(readPeople(dataRoot));
  const session = sessionOf(token);
  // Written as a negation because an unreadable date gives NaN, for which every comparison is
  // false: such a session counts as over.
  if (!session || !(Date.parse(session.expiresAt) >= Date.now())) return null;
  const user = byId.get(session.userId);
  return user?.status === 'active' ? user : null;
}

/**
 * Expects the copy from editUser, since it writes lastLoginAt into the account.
 */
function openSession(people: People, user: User, { isVisit = true } = {}): SignedIn {
  const now = Date.now();
  const createdAt = new Date(now).toISOString();
  const expiresAt = new Date(now + SESSION_MS).toISOString();
  const token = newId('', 32);
  // Each opening also clears out the expired sessions of all accounts, which keeps the list from
  // growing without end.
  const others = people.sessions.filter((session) => Date.parse(session.expiresAt) > now);
  people.sessions = [...others, { digest: sha256(token), userId: user.id, createdAt, expiresAt }];
  if (isVisit) user.lastLoginAt = createdAt;
  return { user: publicUser(user), token, expiresAt };
}

const badCredentials = () => new Refusal('bad_credentials', '邮箱/账号或密码不正确');
const notSignedIn = () => new Refusal('unauthorized', '未登录或会话已过期');
