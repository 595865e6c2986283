/*
 * Keeps developers' applications for more apps from filing to decision, in the same store as the
 * profiles whose quota they raise. An application begins as `pending` and is closed once: by an
 * administrator's decision, by hand, by a quota that covers it, or by the cleanup. Each of these
 * ways ends in `close`, which doesn't look at the status itself, so callers have to check for
 * `pending` first. Changes run inside `developersIn(dataRoot).change`, so an application and its
 * developer's quota are altered in one step.
 */
import { randomInt } from 'node:crypto';
import { cutPoints, newestFirst, numberOf, Refusal, textOf } from '#common';
import type { DevApply } from '#contracts/market-people';
import { grant, isQuota } from './quota.ts';
import { type DevProfile, developersIn, unknownDev } from './store.ts';

export async function createApply(
  dataRoot: string,
  devId: string,
  { wantApps, reason }: { wantApps?: unknown; reason?: unknown },
): Promise<{ apply: DevApply }> {
  return developersIn(dataRoot).change(({ devs, applies }) => {
    const dev = devs.find(({ id }) => id === devId);
    if (!dev) throw unknownDev();
    // The second argument raises the lowest count from 1 to 2. Numbers written as text, such as
    // '3', pass as well, which is why `Number` converts the value below.
    if (!isQuota(wantApps, 2)) throw new Refusal('bad_want', '申请应用数需为 2–50 的整数');
    if (applies.some((one) => one.devId === devId && one.status === 'pending'))
      throw new Refusal('apply_pending', '已有一条待审批的申请，请等管理员处理');
    const now = new Date();
    // `randomInt` stays below 36⁴ = 1,679,616, so the mark fits four base-36 digits; 35 gives "z"
    // and is padded to "000z".
    const mark = randomInt(36 ** 4)
      .toString(36)
      .padStart(4, '0');
    // Email and phone are copied from the profile as they are now; later changes to the profile
    // don't reach the application.
    const apply: DevApply = {
      id: `ap-${now.getTime().toString(36)}${mark}`,
      devId,
      email: dev.email,
      phone: dev.phone,
      wantApps: Number(wantApps),
      reason: cutPoints(textOf(reason), 300),
      status: 'pending',
      createdAt: now.toISOString(),
    };
    applies.push(apply);
    return { apply };
  });
}

/** Newest first. */
export async function listApplies(dataRoot: string): Promise<DevApply[]> {
  const { applies } = developersIn(dataRoot).read();
  return applies.toSorted(newestFirst(({ createdAt }) => createdAt));
}

interface ApplyDecision {
  decision?: unknown;
  comment?: unknown;
  /** In place of what was asked for. */
  quota?: unknown;
  envId?: unknown;
}

/** Decides with a quota of the administrator's own, which may also be lower than before. */
export async function decideApply(
  dataRoot: string,
  id: string,
  { decision, comment, quota, envId }: ApplyDecision,
): Promise<{ apply: DevApply }> {
  return developersIn(dataRoot).change(({ devs, applies }) => {
    const apply = applies.find((one) => one.id === id);
    if (!apply) throw unknownApply();
    if (apply.status !== 'pending') throw new Refusal('already_decided', `该申请已处理（${apply.status}）`);
    const status = statusFor(decision);
    // Closing comes before the checks on developer and quota. That works because a refusal thrown
    // inside `change` leaves the stored application pending, so it can be decided again.
    close(apply, { status, comment: cutPoints(textOf(comment), 300), decidedBy: 'admin' });
    if (status === 'approved') {
      const dev = devs.find((one) => one.id === apply.devId);
      if (!dev) throw unknownDev();
      // A quota that is missing, empty or 0 falls back to the count asked for. With 9 asked for,
      // no quota grants 9, a quota of 1 grants 1, and 99 is refused.
      const granted = quota || apply.wantApps;
      if (!isQuota(granted)) throw new Refusal('bad_quota', '额度需为 1–50');
      grant(dev, granted, envId);
      // Has to follow `grant`, as it records the quota and environment that the profile ends up
      // with.
      Object.assign(apply, { grantedQuota: dev.quota, grantedEnvId: dev.envId });
    }
    return { apply };
  });
}

/** Closes an application by hand. Approving it never lowers a quota; one that is decided already stays as it is. */
export async function closeApply(
  dataRoot: string,
  id: string,
  { decision, comment, by }: { decision?: unknown; comment?: unknown; by?: string },
): Promise<{ apply: DevApply; changed: boolean }> {
  // Checked before the store is touched, so a bad decision is refused even for an application that
  // is unknown or already closed.
  const status = statusFor(decision);
  return developersIn(dataRoot).change(({ devs, applies }) => {
    const apply = applies.find((one) => one.id === id);
    if (!apply) throw unknownApply();
    if (apply.status !== 'pending') return { apply, changed: false };
    close(apply, { status, comment: cutPoints(textOf(comment), 300), decidedBy: cutPoints(by || 'admin', 40) });
    const dev = devs.find((one) => one.id === apply.devId);
    if (status === 'approved' && dev) {
      // With a quota of 8 and 4 asked for, it stays 8; with 1 and 4 it becomes 4. A count that
      // can't be read weighs as 1.
      dev.quota = Math.max(dev.quota, numberOf(apply.wantApps) || 1);
      Object.assign(apply, { grantedQuota: dev.quota, grantedEnvId: dev.envId });
    }
    return { apply, changed: true };
  });
}

/** Closes what has settled itself: applications of developers who are gone, and those that a quota covers by now. */
export async function reconcileApplies(
  dataRoot: string,
): Promise<{ changed: number; approved: string[]; rejected: string[] }> {
  const developers = developersIn(dataRoot);
  // A plain read settles the case where nothing is pending, without entering `change`.
  if (!developers.read().applies.some(({ status }) => status === 'pending'))
    return { changed: 0, approved: [], rejected: [] };
  return developers.change(({ devs, applies }) => {
    const now = new Date().toISOString();
    // The filter closes as it selects. It must run before the approvals: `closeCovered` looks at
    // the quota but not at the developer's status, so a disabled developer with quota 8 who asked
    // for 4 would otherwise be approved.
    const rejected = applies.filter((apply) => {
      if (apply.status !== 'pending') return false;
      const dev = devs.find(({ id }) => id === apply.devId);
      // For a developer who is gone the status is undefined, so both a missing profile and one in
      // any state but `active` go on to rejection.
      if (dev?.status === 'active') return false;
      const why = dev ? `该开发者账号当前状态是 ${dev.status}` : '开发者账号已不存在';
      close(apply, { status: 'rejected', comment: `系统结单：${why}，申请不成立`, decidedBy: 'system' }, now);
      return true;
    });
    const approved = devs.flatMap((dev) => closeCovered(dev, applies, now));
    return { changed: rejected.length + approved.length, approved, rejected: rejected.map(({ id }) => id) };
  });
}

/** Approves a developer's applications that ask for no more than the quota, and gives their ids. */
export function closeCovered(dev: DevProfile, applies: DevApply[], at: string): string[] {
  // An unreadable count weighs as 0 and so is covered by any quota from 0 up.
  const covered = applies.filter(
    ({ devId, status, wantApps }) => devId === dev.id && status === 'pending' && (numberOf(wantApps) || 0) <= dev.quota,
  );
  const comment = `系统结单：额度已由管理员在「额度与环境」设置为 ${dev.quota} 个，覆盖申请`;
  for (const apply of covered) {
    close(apply, { status: 'approved', comment, decidedBy: 'system' }, at);
    apply.grantedQuota = dev.quota;
  }
  return covered.map(({ id }) => id);
}

function statusFor(decision: unknown): 'approved' | 'rejected' {
  if (decision === 'approve') return 'approved';
  if (decision === 'reject') return 'rejected';
  throw new Refusal('bad_decision', 'decision 只能是 approve | reject');
}

/**
 * Alters the entry in place. The default time is taken anew at each call; callers that close
 * several at once pass one time for all.
 */
function close(
  apply: DevApply,
  outcome: Pick<DevApply, 'status' | 'comment' | 'decidedBy'>,
  decidedAt = new Date().toISOString(),
): void {
  Object.assign(apply, outcome, { decidedAt });
}

const unknownApply = () => new Refusal('not_found', '申请不存在');
