/*
 * Handles registration, password sign-in, sign-out, password changes and the one-time codes for
 * ordinary accounts. Handlers pass the body to the users store or the codes part and turn the
 * result into an answer. A session is carried by a cookie: signedIn sets it after a login or a
 * password change, and signedOut ends the session in the store before clearing it. Routes that
 * need an account name identities.requireAccount as their caller, with the message shown to those
 * who aren't signed in.
 */
import { asRecord, textOf } from '#common';
import type { PublicUser } from '#contracts/market-people';
import * as calls from '#contracts/market-people';
import { answer, type RouteSpec, route, serve } from '#server';
import { audit } from '../../audit.ts';
import type { Parts } from '../../parts.ts';
import { clearUserCookie, requestUserToken, userCookie, userToken } from '../../people/identities.ts';
import { accountContact } from '../../people/sign-in/account-contact.ts';
import * as users from '../../users.ts';

const AT_ACCOUNT_PAGE = '未登录（使用者入口 /market/user/）';

/** Registering, signing in and out, and what people do with their own account. */
export function accountRoutes({ settings: { dataRoot }, identities, codes }: Parts): RouteSpec[] {
  const account = identities.requireAccount;
  // An account without a username is entered under its e-mail address. The target uses the id,
  // which tells accounts apart whatever name they go by.
  const note = (user: PublicUser, action: string, detail?: Record<string, unknown>) =>
    audit(dataRoot, { actor: user.username || user.email, action, target: `user:${user.id}`, detail });
  // The session ends in the store first. If that fails, the request fails with it and the browser
  // keeps its cookie, so signing out can be tried again.
  const signedOut = async (token: string) => {
    await users.logout(dataRoot, token);
    return answer({ headers: { 'set-cookie': clearUserCookie() } });
  };

  return [
    serve(calls.register, {}, async ({ body }) => {
      // A registration opens no session: the answer carries the user and the pending mark but sets
      // no cookie.
      const { user } = await users.register(dataRoot, body ?? {});
      console.log(`[market] 使用者申请 ${user.email}（待审批）`);
      return answer({ status: 201, data: { user, pending: true as const } });
    }),
    serve(calls.signIn, {}, async ({ body }) => signedIn(await users.login(dataRoot, body ?? {}))),
    route('POST', '/market/api/v1/auth/login', {}, async ({ body }) => {
      // Goes through the same users.login as the signIn call and gives the same answer, but also
      // enters the login in the journal. asRecord is needed because this plain route has no
      // contract to give its body a type.
      const session = await users.login(dataRoot, asRecord(body));
      const { username, role } = session.user;
      note(session.user, 'auth.login', { user: username, role });
      return signedIn(session);
    }),
    route('GET', '/market/api/v1/users/me', { caller: account(AT_ACCOUNT_PAGE) }, ({ caller: user }) => ({ user })),
    serve(calls.ownAccount, { caller: account('未登录') }, ({ caller: user }) => ({ user })),
    serve(calls.signOut, {}, (ctx) => signedOut(userToken(ctx))),
    serve(calls.endSession, {}, (ctx) => signedOut(requestUserToken(ctx))),
    serve(calls.changePassword, { caller: account('未登录或会话已过期') }, async (ctx) => {
      // The store is given the token of the running session and returns a session to go on with.
      // Its token has to reach the browser, hence signedIn rather than a plain answer.
      const session = await users.changePassword(dataRoot, requestUserToken(ctx), ctx.body ?? {});
      note(session.user, 'auth.password');
      return signedIn(session);
    }),
    serve(calls.forgottenPassword, {}, () =>
      answer({ headers: { 'cache-control': 'no-store' }, data: { contact: accountContact() } }),
    ),
    serve(calls.issueCode, { caller: account(AT_ACCOUNT_PAGE) }, (ctx) =>
      codes.issue({ token: requestUserToken(ctx), user: ctx.caller }),
    ),
    serve(calls.exchangeCode, {}, ({ body }) => codes.redeem(textOf(body?.code))),
  ];
}

/** The token itself travels in the cookie alone. */
function signedIn({ user, token, expiresAt }: users.SignedIn) {
  // Expiry is in the data because a page needs it to know how long the session lasts, while the
  // token is left out field by field rather than by deleting it.
  return answer({ headers: { 'set-cookie': userCookie(token) }, data: { user, expiresAt } });
}
