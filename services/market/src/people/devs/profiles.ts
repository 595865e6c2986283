/*
 * Reads developer profiles from the stored document and changes them: makes or links one for an
 * account, settles pending ones, sets quotas and switches profiles off and on. Changes run as a
 * callback inside the store's `change`, which edits the loaded objects in place. Edits of a
 * profile by its id share `changeDev`, which refuses an unknown id before the edit runs. Profiles
 * are handed out as `publicDev` makes them, so salt and hash stay behind.
 */
import { cutPoints, newestFirst, Refusal, textOf } from '#common';
import type { PublicDev, PublicUser } from '#contracts/market-people';
import { isValidEmail } from '../users/rules.ts';
import { closeCovered } from './applies.ts';
import { grant, isQuota } from './quota.ts';
import {
  type Developers,
  type DevProfile,
  developersIn,
  emailOf,
  findProfile,
  indexOf,
  profileFor,
  publicDev,
  unknownDev,
} from './store.ts';

/** Newest first; all when no status is named. */
export async function listDevs(dataRoot: string, { status }: { status?: string } = {}): Promise<PublicDev[]> {
  const { devs } = developersIn(dataRoot).read();
  // An empty status counts as none. The filter makes a new array, so sorting it leaves the stored
  // order alone.
  const wanted = devs.filter((dev) => !status || dev.status === status).map(publicDev);
  return wanted.sort(newestFirst(({ createdAt }) => createdAt));
}

export async function findByEmail(dataRoot: string, email: unknown): Promise<PublicDev | null> {
  if (!isValidEmail(email)) return null;
  const found = developersIn(dataRoot)
    .read()
    .devs.find((dev) => emailOf(dev.email) === emailOf(email));
  return found ? publicDev(found) : null;
}

/** How many apps a developer may own. */
export async function quotaOf(dataRoot: string, id: string): Promise<number> {
  // An unknown id gets 1, which is also what a new profile starts with.
  return indexOf(developersIn(dataRoot).read()).byId.get(id)?.quota ?? 1;
}

/** The profile of an account: found, linked to it, or made. */
export async function ensureForUser(
  dataRoot: string,
  user: PublicUser,
): Promise<{ dev: PublicDev; created: boolean; reused: boolean }> {
  if (!user.id) throw new Refusal('bad_user', '账号信息不完整，请重新登录后再试');
  if (!isValidEmail(user.email)) throw new Refusal('bad_email', '账号邮箱未通过校验，不能开通开发者档案');
  return developersIn(dataRoot).change(({ devs, audit }) => {
    const note = { at: new Date().toISOString(), userId: user.id, email: emailOf(user.email) };
    // A profile already linked to this account wins over one that merely shares its e-mail or
    // phone. `findProfile` passes over those linked to other accounts.
    const found = devs.find((dev) => dev.ownerUserId === user.id) ?? findProfile(devs, user);
    if (!found) {
      const dev = profileFor(user, 'user-unified');
      devs.push(dev);
      audit.push({ ...note, action: 'dev-profile-ensure', devId: dev.id, autoApprove: true });
      return { dev: publicDev(dev), created: true, reused: false };
    }
    // Linking leaves the status as it is, so a pending or disabled profile stays so. A second call
    // finds the link and adds no further note.
    if (!found.ownerUserId) {
      found.ownerUserId = user.id;
      audit.push({ ...note, action: 'dev-profile-link', devId: found.id });
    }
    return { dev: publicDev(found), created: false, reused: true };
  });
}

/** Decides about a profile that waits for approval. */
export function decide(dataRoot: string, id: string, { decision, comment }: { decision?: unknown; comment?: unknown }) {
  return changeDev(dataRoot, id, (dev) => {
    if (dev.status !== 'pending') throw new Refusal('not_pending', `当前状态 ${dev.status}，不是待审批`);
    if (decision === 'approve') {
      Object.assign(dev, { status: 'active', approvedAt: new Date().toISOString() });
    } else if (decision === 'reject') {
      const rejectReason = cutPoints(textOf(comment), 200);
      // Checked before anything is assigned, so a rejection without a reason leaves the profile
      // pending.
      if (!rejectReason) throw new Refusal('comment_required', '驳回必须写理由');
      Object.assign(dev, { status: 'rejected', rejectReason });
    } else throw new Refusal('bad_decision', 'decision 只能是 approve / reject');
  });
}

/** Also closes the applications that the new quota covers, and tells which. */
export async function setQuota(
  dataRoot: string,
  id: string,
  { quota, envId }: { quota?: unknown; envId?: unknown },
): Promise<{ dev: PublicDev; closed: string[] }> {
  // `changeDev` returns just the profile, so the callback hands the closed applications out
  // through this variable.
  let closed: string[] = [];
  const changed = await changeDev(dataRoot, id, (dev, { applies }) => {
    if (!isQuota(quota)) throw new Refusal('bad_quota', '额度需为 1–50 的整数');
    // Has to come before `closeCovered`, which is given the profile with its new quota.
    grant(dev, quota, envId);
    closed = closeCovered(dev, applies, new Date().toISOString());
  });
  return { ...changed, closed };
}

export function setStatus(dataRoot: string, id: string, { status }: { status?: unknown }) {
  return changeDev(dataRoot, id, (dev, developers) => {
    if (status !== 'active' && status !== 'disabled')
      throw new Refusal('bad_status', 'status 只能是 active / disabled');
    // A pending or rejected profile can't be made active from here, which would leave `approvedAt`
    // unset.
    if (dev.status !== 'active' && dev.status !== 'disabled') {
      const message = `当前状态 ${dev.status}，不是已通过的开发者；待审批请用批准 / 驳回`;
      throw new Refusal('not_active', message);
    }
    dev.status = status;
    // `authenticate` refuses a disabled profile anyway, but sessions left here would work again
    // once it is made active.
    if (status === 'disabled') developers.sessions = developers.sessions.filter(({ devId }) => devId !== id);
  });
}

function changeDev(
  dataRoot: string,
  id: string,
  edit: (dev: DevProfile, developers: Developers) => void,
): Promise<{ dev: PublicDev }> {
  return developersIn(dataRoot).change((developers) => {
    const dev = developers.devs.find((one) => one.id === id);
    if (!dev) throw unknownDev();
    edit(dev, developers);
    // Made after the edit, so the caller sees the new values.
    return { dev: publicDev(dev) };
  });
}
