/*
 * Signs developers in by password, by account or by the id of a proven person, and looks after the
 * sessions that follow. All three ways end in `openSession`, and a profile that already exists has
 * to pass `requireActive` first. The token goes to the caller while the document keeps its digest,
 * so `authenticate` and `logout` hash what they are shown to find the session.
 */
import { newId, Refusal, sha256 } from '#common';
import type { PublicDev, PublicUser } from '#contracts/market-people';
import { isPassword, passwordOf } from '#identity';
import { isValidEmail } from '../users/rules.ts';
import {
  type Developers,
  type DevProfile,
  developersIn,
  emailOf,
  findProfile,
  indexOf,
  profileFor,
  publicDev,
} from './store.ts';

/**
 * The token can't be read back from the store later; whoever loses it has to sign in again.
 */
export interface DevSignedIn {
  dev: PublicDev;
  token: string;
  /** Milliseconds since 1970. */
  expiresAt: number;
}

/**
 * 7 × 86,400,000 is 604,800,000 milliseconds, seven days counted from the sign-in. Using a session
 * doesn't prolong it.
 */
const SESSION_MS = 7 * 86_400_000;

/** What somebody reads whose profile isn't active, by its status. */
type Standing = Record<'pending' | 'rejected' | 'disabled', [reason: string, message: string]>;

const AT_PASSWORD: Standing = {
  pending: ['pending_approval', '注册申请还在审批中，等管理员通过后再登录'],
  rejected: ['dev_rejected', '注册申请未通过，请联系市场管理员'],
  disabled: ['dev_disabled', '账号已停用，请联系市场管理员'],
};
const AT_SSO: Standing = {
  pending: ['dev_pending', '开发者身份还在审批中，等管理员通过后再提交发布'],
  rejected: ['dev_rejected', '开发者申请未通过，请联系市场管理员处理'],
  disabled: ['dev_disabled', '开发者账号已停用，请联系市场管理员处理'],
};
const AT_SIGN_IN: Standing = {
  pending: ['dev_pending', '开发者身份还在审批中，等管理员通过后再登录'],
  rejected: ['dev_rejected', '开发者申请未通过，请联系市场管理员'],
  disabled: ['dev_disabled', '开发者账号已停用，请联系市场管理员'],
};

/** For profiles with a password of their own. Others sign in with their account. */
export async function login(
  dataRoot: string,
  { email, password }: { email?: unknown; password?: unknown },
): Promise<DevSignedIn> {
  const developers = developersIn(dataRoot);
  const known = developers.read().devs.find((dev) => dev.email === emailOf(email));
  // Profiles made by `profileFor` have neither salt nor hash, so they end here with the same
  // refusal as an unknown e-mail.
  if (!known?.salt || !known.hash) throw badCredentials();
  requireActive(known, AT_PASSWORD);
  const { id, salt, hash } = known;
  if (!(await isPassword({ salt, hash }, passwordOf(password)))) throw badCredentials();
  return developers.change((all) => {
    // The password is compared outside `change`, so the profile is looked up afresh. A removed one
    // fails the hash comparison too, and the status is tested again in case it was disabled
    // meanwhile.
    const dev = all.devs.find((one) => one.id === id);
    if (dev?.hash !== hash) throw badCredentials(); // changed while it was being compared
    return openSession(all, requireActive(dev, AT_PASSWORD));
  });
}

/** Opens a session for an account that may publish, and its profile if there is none. */
export async function sso(
  dataRoot: string,
  user: PublicUser,
  { autoApprove = true }: { autoApprove?: boolean } = {},
): Promise<DevSignedIn & { created: boolean }> {
  if (!user.id) throw new Refusal('bad_user', '使用者账号信息不完整，请重新登录客户端账号');
  if (!isValidEmail(user.email)) throw new Refusal('bad_email', '使用者账号邮箱未通过校验，不能开通开发者身份');
  const outcome = await developersIn(dataRoot).change((all) => {
    const found = findProfile(all.devs, user);
    // The found profile's `ownerUserId` isn't touched here; `ensureForUser` does the linking.
    if (found) return { ...openSession(all, requireActive(found, AT_SSO)), created: false };
    const dev = profileFor(user, 'user-sso', autoApprove);
    const { id: devId, email, createdAt: at } = dev;
    all.devs.push(dev);
    all.audit.push({ at, action: 'dev-sso-create', devId, userId: user.id, email, autoApprove });
    return autoApprove ? { ...openSession(all, dev), created: true } : { waiting: publicDev(dev) };
  });
  // The refusal waits until `change` has finished, because it reports the new profile as created.
  // The next call with the same e-mail finds that profile and is refused by `requireActive`, so no
  // second one is made.
  if (!('waiting' in outcome)) return outcome;
  const detail = { created: true, dev: outcome.waiting };
  throw new Refusal('dev_pending', '开发者身份已创建，等待市场管理员审批后即可提交发布', detail);
}

/** For a person who has proven who it is. */
export async function signIn(dataRoot: string, id: string): Promise<DevSignedIn> {
  return developersIn(dataRoot).change((all) => {
    const dev = all.devs.find((one) => one.id === id);
    if (!dev) throw new Refusal('not_found', '开发者档案不存在');
    return openSession(all, requireActive(dev, AT_SIGN_IN));
  });
}

/** The profile behind a session; null when either is no longer good. */
export async function authenticate(dataRoot: string, token: string): Promise<PublicDev | null> {
  if (!token) return null;
  const { sessionOf, byId } = indexOf(developersIn(dataRoot).read());
  const session = sessionOf(token);
  // Written as a negated "greater than" so that a stored session without a usable `expiresAt`
  // counts as expired: comparing undefined with a number gives false.
  if (!session || !(session.expiresAt > Date.now())) return null;
  const dev = byId.get(session.devId);
  // The status is read on each call, so a session stops working as soon as its profile is no
  // longer active.
  return dev?.status === 'active' ? publicDev(dev) : null;
}

export async function logout(dataRoot: string, token: string): Promise<void> {
  if (!token) return;
  const digest = sha256(token);
  await developersIn(dataRoot).change((all) => {
    // Ends this one session; others of the same developer go on. An unknown token removes nothing.
    all.sessions = all.sessions.filter((session) => session.digest !== digest);
  });
}

function requireActive(dev: DevProfile, refusals: Standing): DevProfile {
  if (dev.status === 'active') return dev;
  // `normalizeDev` keeps whatever status the file holds, so one that the table doesn't know is
  // refused as disabled.
  const [reason, message] = refusals[dev.status] ?? refusals.disabled;
  throw new Refusal(reason, message);
}

/**
 * Call it inside `change`, with a profile of that same document, since it edits both.
 */
function openSession(all: Developers, dev: DevProfile): DevSignedIn {
  const now = Date.now();
  const createdAt = new Date(now).toISOString();
  const expiresAt = now + SESSION_MS;
  const token = newId('', 32);
  // Expired sessions are cleared at each sign-in, which keeps them from piling up.
  all.sessions = all.sessions.filter((session) => session.expiresAt > now);
  all.sessions.push({ digest: sha256(token), devId: dev.id, createdAt, expiresAt });
  dev.lastLoginAt = createdAt;
  return { dev: publicDev(dev), token, expiresAt };
}

const badCredentials = () => new Refusal('bad_credentials', '邮箱或密码不对');
