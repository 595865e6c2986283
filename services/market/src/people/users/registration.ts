/*
 * Creates accounts in two ways: pending ones that people ask for, and active built-in ones from
 * names and passwords handed in by the caller. Both start from blankUser and hash the password
 * before the change begins. Inside the change they compare with the accounts present at that
 * moment, then replace the list by a longer one, because readers may still hold the old array.
 */
import { cutPoints, isAbsent, newId, Refusal, textOf } from '#common';
import type { MarketRole, PublicUser } from '#contracts/market-people';
import { hashPassword, type PasswordHash, passwordOf } from '#identity';
import { ALL_RIGHTS, publicUser, rightsFrom, type User, usernameFrom } from './record.ts';
import { isValidEmail, isValidPassword, isValidPhone } from './rules.ts';
import { changePeople, readPeople } from './store.ts';

/** What a form or a program says; everything is checked here. */
export interface Registration {
  email?: unknown;
  phone?: unknown;
  password?: unknown;
  confirm?: unknown;
  name?: unknown;
  requestedDeveloper?: unknown;
}

/** Asks for an account: it opens nothing until somebody approves it. */
export async function register(dataRoot: string, given: Registration): Promise<{ user: PublicUser }> {
  const email = textOf(given.email).toLowerCase();
  const phone = textOf(given.phone);
  const password = passwordOf(given.password);
  if (!isValidEmail(email)) throw new Refusal('bad_email', '邮箱格式不对');
  // The phone may be left out; only one that is given has to be valid.
  if (phone && !isValidPhone(phone)) throw new Refusal('bad_phone', '手机号要填 11 位内地号码（1 开头）');
  if (!isValidPassword(password)) throw new Refusal('weak_password', '密码至少 8 位');
  // A caller without a second password field leaves confirm out, and then nothing is compared.
  if (!isAbsent(given.confirm) && passwordOf(given.confirm) !== password)
    throw new Refusal('password_mismatch', '两次输入的密码不一致');
  const refuseTaken = (users: readonly User[]) => {
    if (users.some((user) => user.email === email))
      throw new Refusal('email_taken', '这个邮箱已经申请过了，等管理员审批或直接登录');
  };
  // This first look only saves hashing a password for an address that is already taken.
  refuseTaken(readPeople(dataRoot).users);
  const user: User = {
    ...blankUser(await hashPassword(password)),
    username: usernameFrom(email),
    email,
    phone,
    name: cutPoints(textOf(given.name), 40),
    requestedDeveloper: given.requestedDeveloper === true,
  };
  await changePeople(dataRoot, (people) => {
    // This look is the one that counts: another registration for the same address may have got in
    // during the hashing.
    refuseTaken(people.users);
    people.users = [...people.users, user];
  });
  return { user: publicUser(user) };
}

/** Names and first passwords of the accounts that are there from the beginning. */
interface Builtins {
  opsUser?: string;
  opsPass?: string;
  adminUser?: string;
  adminPass?: string;
}

/**
 * Makes them. One that exists stays as it is, its password too. `taken` names those that can't be made because somebody
 * registered under that name before.
 */
export async function ensureBuiltins(
  dataRoot: string,
  { opsUser = 'ops', opsPass, adminUser = 'admin', adminPass }: Builtins,
): Promise<{ created: { id: string; username: string; role: MarketRole }[]; taken: string[] }> {
  const seeds = [
    { role: 'ops', name: '运维', username: opsUser.trim(), password: opsPass },
    { role: 'admin', name: '管理员', username: adminUser.trim(), password: adminPass },
  ] as const;
  // A seed whose password is missing or shorter than eight characters is dropped, and appears in
  // neither created nor taken.
  const wanted = seeds.filter(({ password }) => isValidPassword(password));
  const made = await Promise.all(wanted.map(async (seed) => builtinUser(seed, await hashPassword(seed.password!))));
  // With nothing to make, no change is begun.
  if (made.length === 0) return { created: [], taken: [] };
  return changePeople(dataRoot, (people) => {
    const created = [];
    const taken = [];
    for (const user of made) {
      // Compared without regard to case, and against seeds added earlier in this loop. If both
      // seeds are named root, the second finds the first, which is built in, and is passed over
      // silently.
      const holder = people.users.find(({ username }) => username.toLowerCase() === user.username.toLowerCase());
      if (!holder) {
        people.users = [...people.users, user];
        created.push({ id: user.id, username: user.username, role: user.role });
      } else if (!holder.builtin) taken.push(user.username);
    }
    return { created, taken };
  });
}

function builtinUser(
  { role, name, username }: { role: MarketRole; name: string; username: string },
  password: PasswordHash,
): User {
  const user = blankUser(password);
  // One time serves for creation, both stamps and approvedAt, so a built-in account counts as
  // approved from its first moment.
  const { createdAt: now } = user;
  return {
    ...user,
    username,
    email: `${username}@market.local`,
    name,
    builtin: true,
    role,
    status: 'active',
    services: ALL_RIGHTS,
    approvals: { opsAt: now, adminAt: now },
    approvedAt: now,
  };
}

/**
 * The least an account can have: pending, no apps, and none for each service. Callers override
 * what differs; the spread password brings the salt and hash.
 */
function blankUser(password: PasswordHash): User {
  return {
    id: newId('usr-'),
    username: '',
    email: '',
    phone: '',
    name: '',
    ...password,
    builtin: false,
    role: 'user',
    status: 'pending',
    services: rightsFrom({}),
    approvals: { opsAt: null, adminAt: null },
    requestedDeveloper: false,
    appIds: [],
    createdAt: new Date().toISOString(),
    approvedAt: null,
    lastLoginAt: null,
  };
}
