/*
 * Lists accounts and carries out decisions about them: approval, app grants, service rights,
 * status and password. The changes meet in changeUser, which puts a copy of the account in its
 * place inside changePeople and hands it to a callback. A refusal thrown in the callback leaves
 * the file as it was. Where an account is rejected, disabled or given a new password, its sessions
 * end in the same change.
 */
import { cutPoints, newId, Refusal, textOf } from '#common';
import type { PublicUser } from '#contracts/market-people';
import { hashPassword, passwordOf } from '#identity';
import { approve, publicUser, type User } from './record.ts';
import { isValidPassword, validateServices } from './rules.ts';
import { endSessions } from './sign-in.ts';
import { changePeople, editUser, indexOf, type People, readPeople } from './store.ts';

/** In the order of registration; all when no status is named. */
export async function listUsers(dataRoot: string, { status }: { status?: string } = {}): Promise<PublicUser[]> {
  const { users } = readPeople(dataRoot);
  return users.filter((user) => !status || user.status === status).map(publicUser);
}

export async function getById(dataRoot: string, id: string): Promise<PublicUser | null> {
  const user = indexOf(readPeople(dataRoot)).byId.get(id);
  return user ? publicUser(user) : null;
}

export interface Decision {
  decision?: unknown;
  comment?: unknown;
  /** Who decides, and in which role. */
  actor?: string;
  role?: string;
}

/** Decides about a registration. One approval is enough. */
export async function decide(
  dataRoot: string,
  id: string,
  { decision, comment, actor = 'admin', role = 'admin' }: Decision,
): Promise<{ user: PublicUser; pending: false }> {
  // The status is checked inside the change, where edits run one at a time. Of two approvals sent
  // together, the second finds active and gets not_pending.
  const changed = await changeUser(dataRoot, id, (user, people) => {
    if (user.builtin) throw new Refusal('builtin_immutable', '内置账号不可审批/停用');
    if (user.status !== 'pending') throw new Refusal('not_pending', `当前状态 ${user.status}，不是待审批`);
    const now = new Date().toISOString();
    const by = cutPoints(actor, 40);
    if (decision === 'approve') {
      // Any role but ops stamps adminAt. approve then fills the empty stamp with the same time, so
      // one decision leaves both set.
      user.approvals[role === 'ops' ? 'opsAt' : 'adminAt'] = now;
      approve(user, now);
      delete user.rejectReason;
    } else if (decision === 'reject') {
      // The reason is cut to 200 before it is tested; a comment of blanks counts as none.
      const reason = cutPoints(textOf(comment), 200);
      if (!reason) throw new Refusal('comment_required', '驳回必须写理由');
      Object.assign(user, { status: 'rejected', rejectReason: reason, reviewedBy: by });
      endSessions(people, id);
    } else throw new Refusal('bad_decision', 'decision 只能是 approve / reject');
    // Reached after approve and reject alone, since a bad decision has thrown by now.
    Object.assign(user, { decidedBy: by, decidedAt: now });
  });
  return { ...changed, pending: false };
}

/** Replaces the list of apps that the account may use. */
export function setGrants(dataRoot: string, id: string, { appIds }: { appIds?: unknown }) {
  return changeUser(dataRoot, id, (user) => {
    if (!Array.isArray(appIds)) throw new Refusal('bad_grants', 'appIds 必须是数组');
    // Blanks and repeats go, order stays: [' a', 'a', '', 'b'] becomes ['a', 'b']. An empty list
    // takes every app away.
    user.appIds = [...new Set(appIds.map(textOf).filter(Boolean))];
  });
}

export function setServices(dataRoot: string, id: string, { services }: { services?: unknown }) {
  return changeUser(dataRoot, id, (user) => {
    if (user.builtin) throw new Refusal('builtin_immutable', '内置账号服务权限固定，不可修改');
    // Merges into the rights already held, so { env: 'viewer' } leaves market alone. A single bad
    // entry throws before anything is assigned.
    Object.assign(user.services, validateServices(services));
  });
}

export function setStatus(dataRoot: string, id: string, { status }: { status?: unknown }) {
  return changeUser(dataRoot, id, (user, people) => {
    if (user.builtin) throw new Refusal('builtin_immutable', '内置账号不可停用/删除');
    if (status !== 'active' && status !== 'disabled')
      throw new Refusal('bad_status', 'status 只能是 active / disabled');
    user.status = status;
    // Without this, tokens from before would work again once the account is set back to active.
    if (status === 'disabled') endSessions(people, id);
  });
}

/** For somebody who has forgotten it. A password that is made up here is told this once. */
export async function resetPassword(
  dataRoot: string,
  id: string,
  { newPassword }: { newPassword?: unknown } = {},
): Promise<{ user: PublicUser; generated: boolean; password?: string }> {
  // Spares the hashing for an unknown id. changeUser looks again, as the account may be gone by
  // then.
  if (!(await getById(dataRoot, id))) throw unknownUser();
  const given = passwordOf(newPassword);
  // An empty password isn't weak: it asks for one to be made up.
  if (given && !isValidPassword(given)) throw new Refusal('weak_password', '新密码至少 8 位');
  const password = given || newId('', 12);
  // Hashed ahead of the change, so that other changes don't wait for it.
  const stored = await hashPassword(password);
  const changed = await changeUser(dataRoot, id, (user, people) => {
    Object.assign(user, stored);
    endSessions(people, id);
  });
  return given ? { ...changed, generated: false } : { ...changed, generated: true, password };
}

function changeUser(
  dataRoot: string,
  id: string,
  edit: (user: User, people: People) => void,
): Promise<{ user: PublicUser }> {
  return changePeople(dataRoot, (people) => {
    const user = editUser(people, id);
    if (!user) throw unknownUser();
    edit(user, people);
    return { user: publicUser(user) };
  });
}

const unknownUser = () => new Refusal('not_found', '用户不存在');
