import type { IncomingMessage, ServerResponse } from 'node:http';
import { asRecord, textOf } from '#common';
import type { RouteContext, RouteSpec } from '#server';
import { tokenOf, userOf } from '../accounts/current.ts';
import { ensureBaseKey } from '../accounts/data-key.ts';
import { type LocalUser, readMode, roleOf, writeMode } from '../accounts/files.ts';
import {
  type AccountFault,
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
import { rawRoute } from '../http.ts';
import { type Answer, answerRoute, refuse, sendAnswer, success } from '../plane/answer.ts';

export const routes: RouteSpec[] = [
  accountRoute('GET', '/auth/status', ({ req }) => accountStatus(req)),
  accountRoute('GET', '/auth/me', ({ req }) => marketUser() ?? localUser(req)),
  accountRoute('POST', '/auth/setup', ({ body }) => createFirstAdmin(credentialsIn(body))),
  accountRoute('POST', '/auth/login', ({ body }) => signIn(credentialsIn(body))),
  accountRoute('POST', '/auth/logout', signOut),
  accountRoute('POST', '/auth/password', changePassword),
  accountRoute('GET', '/auth/mode', () => ({ mode: readMode() })),
  adminRoute('POST', '/auth/mode', ({ body }) => setMode(textOf(body?.mode))),
  adminRoute('GET', '/auth/users', listUsers),
  adminRoute('POST', '/auth/users', ({ body }) =>
    createUser({ ...credentialsIn(body), role: textOf(body?.role) || 'operator' }),
  ),
  adminRoute('POST', '/auth/users/:name/role', ({ params, body }) => changeRole(params.name!, textOf(body?.role))),
  adminRoute('POST', '/auth/users/:name/reset', ({ params, body }) =>
    resetPassword(params.name!, passwordIn(body, 'password')),
  ),
  adminRoute('DELETE', '/auth/users/:name', ({ params }, caller) => deleteUser(params.name!, caller)),
  answerRoute('POST', '/auth/refresh-data-key', refreshDataKey),
  rawRoute('GET', '/auth/market-callback', finishMarketSignIn),
];

const REFUSALS: Record<AccountFault | 'not_logged_in' | 'not_admin' | 'bad_mode', [status: number, message: string]> = {
  not_logged_in: [401, 'not_logged_in'],
  not_admin: [403, '需要管理员权限'],
  already_initialized: [409, 'already_initialized'],
  weak_first_account: [400, '用户名至少 2 位，密码至少 6 位'],
  wrong_credentials: [401, '用户名或密码不正确'],
  wrong_password: [400, '原密码不正确'],
  short_new_password: [400, '新密码至少 6 位'],
  short_name: [400, '用户名至少 2 位'],
  short_password: [400, '密码至少 6 位'],
  unknown_role: [400, '角色不合法'],
  name_taken: [409, '用户名已存在'],
  no_such_user: [404, '用户不存在'],
  last_admin: [400, '至少要保留一个管理员'],
  own_account: [400, '不能删除当前登录用户'],
  bad_mode: [400, 'mode_must_be_local_or_key'],
};

/** What a handler gives: the data of the reply, or the name of a refusal. */
type Outcome = object | keyof typeof REFUSALS;

function accountRoute(
  method: string,
  path: string,
  handle: (ctx: RouteContext) => Outcome | Promise<Outcome>,
): RouteSpec {
  return answerRoute(method, path, async (ctx): Promise<Answer> => {
    const outcome = await handle(ctx);
    if (typeof outcome !== 'string') return success(outcome);
    return refuse(...REFUSALS[outcome]);
  });
}

function adminRoute(
  method: string,
  path: string,
  handle: (ctx: RouteContext, caller: LocalUser) => Outcome | Promise<Outcome>,
): RouteSpec {
  return accountRoute(method, path, (ctx) => {
    const caller = userOf(ctx.req);
    if (!caller) return 'not_logged_in';
    return caller.role === 'admin' ? handle(ctx, caller) : 'not_admin';
  });
}

function localUser(req: IncomingMessage): Outcome {
  const user = userOf(req);
  return user ? { username: user.username, role: roleOf(user) } : 'not_logged_in';
}

function signOut({ req }: RouteContext): Outcome {
  signOutOfMarket();
  endSession(tokenOf(req));
  return { loggedOut: true };
}

function changePassword({ req, body }: RouteContext): Outcome | Promise<Outcome> {
  const user = userOf(req);
  if (!user) return 'not_logged_in';
  return changeOwnPassword(user, passwordIn(body, 'oldPassword'), passwordIn(body, 'newPassword'));
}

function setMode(mode: string): Outcome {
  if (mode !== 'local' && mode !== 'key') return 'bad_mode';
  writeMode(mode);
  return { mode };
}

async function refreshDataKey(): Promise<Answer> {
  const result = await ensureBaseKey(true);
  if (result.ok) return success(result);
  // A market that answers without a key has failed, whatever status it chose.
  const status = result.status && result.status >= 400 ? result.status : 400;
  return { status, body: { code: status, message: result.message, data: result } };
}

async function finishMarketSignIn({ req, res, query }: RouteContext): Promise<void> {
  // The market sends the whole window here. A picture or frame of some website must not sign in an account of its own.
  const asked = req.headers['sec-fetch-dest'] ?? 'document';
  if (asked !== 'document') return sendAnswer(res, refuse(403, 'not_a_visit'));
  const code = textOf(query.code);
  const back = safeShellReturn(query.return);
  if (!code && query.registered === '1') return sendPage(res, registeredPage(back));
  const result = await signInWithCode(code);
  if (!result.ok || !back) return sendPage(res, signInPage(result, callbackOf(req, back)));
  res.writeHead(302, { location: back, 'cache-control': 'no-store' }).end();
}

/** This gateway's own callback, for another attempt. */
function callbackOf(req: IncomingMessage, back: string): string {
  const callback = `http://${req.headers.host || '127.0.0.1:18080'}/auth/market-callback`;
  return back ? `${callback}?return=${encodeURIComponent(back)}` : callback;
}

function sendPage(res: ServerResponse, page: string): void {
  res.writeHead(200, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' }).end(page);
}

function credentialsIn(body: unknown): { username: string; password: string } {
  return { username: textOf(asRecord(body).username), password: passwordIn(body, 'password') };
}

/** Passwords are taken as they were typed, blanks included. */
function passwordIn(body: unknown, field: string): string {
  const value = asRecord(body)[field];
  return typeof value === 'number' ? String(value) : typeof value === 'string' ? value : '';
}
