/*
 * Answers the HTTP calls for signing in and out, for managing the accounts of this machine and for
 * the return from the market's sign-in. The handlers mostly pick plain values out of the request
 * and leave the work to the account modules. A route that needs a signed-in user or an
 * administrator names a guard as `caller`, and its handler receives the account which that guard
 * returned. The market callback stands apart: it answers with an HTML page or a redirect instead
 * of data.
 */
import type { IncomingMessage } from 'node:http';
import { asRecord, Refusal, textOf } from '#common';
import type { BaseKeyResult } from '#contracts/accounts';
import * as calls from '#contracts/accounts';
import { passwordOf } from '#identity';
import { type Answer, answer, type RouteContext, route, routeGroup, serve } from '#server';
import { tokenOf, userOf } from '../accounts/current.ts';
import { ensureBaseKey } from '../accounts/data-key.ts';
import { type LocalUser, readMode, roleOf, writeMode } from '../accounts/files.ts';
import {
  changeOwnPassword,
  changeRole,
  createFirstAdmin,
  createUser,
  deleteUser,
  endSession,
  listUsers,
  resetPassword,
  signIn,
} from '../accounts/local-accounts.ts';
import { marketUser } from '../accounts/market-session.ts';
import { safeShellReturn, signInWithCode, signOutOfMarket } from '../accounts/market-sign-in.ts';
import { registeredPage, signInPage } from '../accounts/sign-in-pages.ts';
import { accountStatus } from '../accounts/status.ts';
import { askerOf } from '../auth.ts';
import { featureForm } from '../http.ts';

/**
 * Both guards are function declarations further down; hoisting is what lets these constants and
 * the route table use them here.
 */
const user = { caller: signedIn };
const admin = { caller: signedInAdmin };

export const routes = routeGroup({ envelope: featureForm }, [
  serve(calls.accountStatus, {}, ({ req }) => accountStatus(req)),
  route('GET', '/auth/me', {}, (ctx) => marketUser() ?? describe(signedIn(ctx))),
  route('POST', '/auth/setup', {}, ({ body }) => createFirstAdmin(credentialsIn(body))),
  route('POST', '/auth/login', {}, ({ body }) => signIn(credentialsIn(body))),
  serve(calls.signOut, {}, signOut),
  route('POST', '/auth/password', user, ({ caller, body }) =>
    changeOwnPassword(caller, passwordIn(body, 'oldPassword'), passwordIn(body, 'newPassword')),
  ),
  route('GET', '/auth/mode', {}, () => ({ mode: readMode() })),
  route('POST', '/auth/mode', admin, ({ body }) => setMode(textOf(body?.mode))),
  route('GET', '/auth/users', admin, listUsers),
  route('POST', '/auth/users', admin, ({ body }) =>
    createUser({ ...credentialsIn(body), role: textOf(body?.role) || 'operator' }),
  ),
  route('POST', '/auth/users/:name/role', admin, ({ params, body }) => changeRole(params.name!, textOf(body?.role))),
  route('POST', '/auth/users/:name/reset', admin, ({ params, body }) =>
    resetPassword(params.name!, passwordIn(body, 'password')),
  ),
  route('DELETE', '/auth/users/:name', admin, ({ params, caller }) => deleteUser(params.name!, caller)),
  serve(calls.refreshDataKey, {}, refreshDataKey),
  route('GET', calls.MARKET_CALLBACK, {}, finishMarketSignIn),
]);

/**
 * `/auth/me` calls this directly instead of naming it as its guard, because a user of the market
 * is answered first and needs no local account.
 */
function signedIn({ req }: RouteContext): LocalUser {
  const found = userOf(req);
  if (found) return found;
  throw new Refusal('not_logged_in');
}

/**
 * Goes through `signedIn` first, so a request without an account is refused as `not_logged_in`,
 * and `admin_required` is kept for a known account with another role.
 */
function signedInAdmin(ctx: RouteContext): LocalUser {
  const found = signedIn(ctx);
  if (found.role === 'admin') return found;
  throw new Refusal('admin_required', '需要管理员权限');
}

function describe(found: LocalUser): { username: string; role: string } {
  return { username: found.username, role: roleOf(found) };
}

/**
 * Ends the market session and the local one together, without asking which of them the user had.
 */
function signOut({ req }: Pick<RouteContext, 'req'>): { loggedOut: true } {
  signOutOfMarket();
  endSession(tokenOf(req));
  return { loggedOut: true };
}

/**
 * The word is checked before `writeMode`, so a refused request leaves the stored mode as it was.
 */
function setMode(mode: string): { mode: string } {
  if (mode !== 'local' && mode !== 'key') throw new Refusal('mode_must_be_local_or_key');
  writeMode(mode);
  return { mode };
}

async function refreshDataKey(): Promise<BaseKeyResult | Answer<never>> {
  const result = await ensureBaseKey(true);
  if (result.ok) return result;
  // A market that answers without a key has failed, whatever status it chose.
  const status = result.status && result.status >= 400 ? result.status : 400;
  // A result with status 200 but no key goes out as 400, while 503 stays 503; a missing status or
  // 0 becomes 400 too. The body repeats the number in `code` and carries the whole result as
  // `data`.
  return answer({ status, body: { code: status, message: result.message, data: result } });
}

async function finishMarketSignIn({ req, query }: RouteContext): Promise<Answer> {
  // The market sends the whole window here. A picture or frame of some website must not sign in an account of its own.
  const asked = req.headers['sec-fetch-dest'] ?? 'document';
  // A client that sends no such header counts as a visit, because of the default above; `image` or
  // `iframe` is refused before the code is looked at.
  if (asked !== 'document') throw new Refusal('not_a_visit');
  const code = textOf(query.code);
  const back = safeShellReturn(query.return);
  // This notice needs the absence of a code: with both a code and `registered=1` the sign-in goes
  // ahead.
  if (!code && query.registered === '1') return page(registeredPage(back));
  // Where a website passes on somebody who has just opened it, the browser names no page.
  const byPage = req.headers['sec-fetch-dest'] !== undefined || askerOf(req) !== 'user';
  // `byPage` is false in one case alone: the header is missing and `askerOf` says `user`.
  const result = await signInWithCode(code, { byPage });
  // The redirect needs both a successful sign-in and a return address. Success without an address
  // still ends on the page, which also gets a callback for trying again.
  if (!result.ok || !back) return page(signInPage(result, callbackOf(req, back), back));
  return answer({ status: 302, headers: { location: back }, body: '' });
}

/** This gateway's own callback, for another attempt. */
function callbackOf(req: IncomingMessage, back: string): string {
  // The Host header keeps the port and name the browser itself used. The return address is encoded
  // so that its own query stays inside one parameter: `/a?b=1` becomes `?return=%2Fa%3Fb%3D1`.
  const callback = `http://${req.headers.host || '127.0.0.1:18080'}${calls.MARKET_CALLBACK}`;
  return back ? `${callback}?return=${encodeURIComponent(back)}` : callback;
}

function page(html: string): Answer {
  return answer({ headers: { 'content-type': 'text/html; charset=utf-8' }, body: html });
}

function credentialsIn(body: unknown): { username: string; password: string } {
  return { username: textOf(asRecord(body).username), password: passwordIn(body, 'password') };
}

/**
 * The field is a parameter because a change of password carries two of them, `oldPassword` and
 * `newPassword`, in one body.
 */
function passwordIn(body: unknown, field: string): string {
  return passwordOf(asRecord(body)[field]);
}
