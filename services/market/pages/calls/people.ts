/*
 * Holds the calls about people: signing in and out, the console, user accounts, developers and
 * their applications. Nearly all pass straight through `askMarket` and return its reply. The
 * exception is `applyForApps`, which goes through `asDeveloper` so that an ended developer session
 * can be renewed from the account's and the request repeated.
 */
import * as calls from '#contracts/market-people';
import type { Reply } from '#kit';
import { askMarket } from './market.ts';

export const signIn = (identifier: string, password: string) => askMarket(calls.signIn, {}, { identifier, password });
export const signOut = () => askMarket(calls.signOut);
/**
 * The password is sent a second time as `confirm`, so the two can't differ here. A page that has
 * people type it twice must compare the entries itself.
 */
export const register = (person: { email: string; name: string; password: string }) =>
  askMarket(calls.register, {}, { ...person, confirm: person.password });
export const changePassword = (oldPassword: string, newPassword: string) =>
  askMarket(calls.changePassword, {}, { oldPassword, newPassword });
export const loadContact = () => askMarket(calls.forgottenPassword);
export const loadMyApps = () => askMarket(calls.ownGrants);
export const issueCode = () => askMarket(calls.issueCode);

export const ownAccount = () => askMarket(calls.ownAccount);
export const endSession = () => askMarket(calls.endSession);

export const enterConsole = (login: calls.ConsoleLogin) => askMarket(calls.consoleSignIn, {}, login);
export const leaveConsole = () => askMarket(calls.consoleSignOut);
/** Who works at the console, by the cookie or by the token that programs show. */
export const atConsole = (token?: string) =>
  askMarket(calls.consoleAccount, {}, null, token ? { headers: { 'x-market-token': token } } : {});

export const listUsers = (signal: AbortSignal) => askMarket(calls.listUsers, {}, {}, { signal });
export const setUserApps = (id: string, appIds: string[]) => askMarket(calls.setUserApps, { id }, { appIds });
export const setUserRights = (id: string, services: calls.ServiceRights) =>
  askMarket(calls.setUserRights, { id }, { services });
export const resetPassword = (id: string, newPassword: string) =>
  askMarket(calls.resetPassword, { id }, { newPassword });

export const listDevelopers = (signal: AbortSignal) => askMarket(calls.listDevelopers, {}, {}, { signal });
export const setQuota = (id: string, quota: number, envId: string) =>
  askMarket(calls.setQuota, { id }, { quota, envId });
export const listApplies = (signal: AbortSignal) => askMarket(calls.listApplies, {}, null, { signal });
/**
 * Grants exactly what was asked for: with `wantApps` 3 the quota is 3 and the comment says `额度 3
 * 个`. Both come from the one value and so agree.
 */
export const approveApply = ({ id, wantApps }: calls.DevApply) => {
  const comment = `按申请批准：额度 ${wantApps} 个`;
  return askMarket(calls.decideApply, { id }, { decision: 'approve', comment, quota: wantApps });
};

type Standing = 'active' | 'disabled';

/** What administrators decide about people, who come as accounts and as developers. */
export const decisions = {
  users: {
    // `users` and `devs` have the same three methods with the same parameters, so a page can pick
    // one of them by name and use it without knowing which.
    approve: (id: string) => askMarket(calls.approveUser, { id }),
    reject: (id: string, comment: string) => askMarket(calls.rejectUser, { id }, { comment }),
    setStatus: (id: string, status: Standing) => askMarket(calls.setUserStatus, { id }, { status }),
  },
  devs: {
    approve: (id: string) => askMarket(calls.approveDeveloper, { id }),
    reject: (id: string, comment: string) => askMarket(calls.rejectDeveloper, { id }, { comment }),
    setStatus: (id: string, status: Standing) => askMarket(calls.setDeveloperStatus, { id }, { status }),
  },
};

export const loadDeveloper = () => askMarket(calls.ownDeveloper);
/** Makes a developer's session of the account's. */
export const enterAsDeveloper = () => askMarket(calls.enterAsDeveloper);
export const leaveAsDeveloper = () => askMarket(calls.leaveAsDeveloper);
/**
 * `asDeveloper` gets a function and not a promise, because it may have to send the request twice.
 */
export const applyForApps = (wantApps: number | null, reason: string) =>
  asDeveloper(() => askMarket(calls.applyForApps, {}, { wantApps, reason }));

/** Asks once more where the developer's session has ended and the account's, which makes another one, has not. */
export async function asDeveloper<T>(ask: () => Promise<Reply<T>>): Promise<Reply<T>> {
  const reply = await ask();
  // Only a 401 is taken for an ended session. Other failures go back as they are, also when no
  // answer came.
  if (reply.status !== 401) return reply;
  // There is one repeat at most: what the second attempt returns is final, even another 401.
  if ((await enterAsDeveloper()).ok) return ask();
  // The reply stays a failure with status 401. Only its message is replaced, which `whyNot`
  // prefers to the error in the body.
  return { ...reply, message: '登录已过期，请在新标签页重新登录，再回到这里重试' };
}
