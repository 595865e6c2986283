import type { IncomingMessage, ServerResponse } from 'node:http';
import { isRecord, type RouteContext, type RouteSpec, textOf } from '#common';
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
import { sendJson, sendOk } from '../http.ts';

type Handler = (ctx: RouteContext) => unknown;

export const routes: RouteSpec[] = [
  route('GET', '/auth/status', async ({ req, res }) => sendOk(res, await accountStatus(req))),
  route('GET', '/auth/me', aboutMe),
  route('POST', '/auth/setup', async ({ res, body }) => answer(res, await createFirstAdmin(credentialsIn(body)))),
  route('POST', '/auth/login', async ({ res, body }) => answer(res, await signIn(credentialsIn(body)))),
  route('POST', '/auth/logout', signOut),
  route('POST', '/auth/password', changePassword),
  route('GET', '/auth/mode', ({ res }) => sendOk(res, { mode: readMode() })),
  route('POST', '/auth/mode', forAdmins(setMode)),
  route(
    'GET',
    '/auth/users',
    forAdmins(({ res }) => sendOk(res, listUsers())),
  ),
  route('POST', '/auth/users', forAdmins(addUser)),
  route('POST', '/auth/users/:name/role', forAdmins(setRole)),
  route('POST', '/auth/users/:name/reset', forAdmins(setPassword)),
  route(
    'DELETE',
    '/auth/users/:name',
    forAdmins(async ({ res, params }, caller) => answer(res, await deleteUser(params.name!, caller))),
  ),
  route('GET', '/auth/market-callback', finishMarketSignIn),
  route('POST', '/auth/refresh-data-key', refreshDataKey),
];

function route(method: string, path: string, handle: Handler): RouteSpec {
  return { method, path, raw: true, handle };
}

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

/** A text names a fault, a record is the answer. */
function answer(res: ServerResponse, result: object | keyof typeof REFUSALS): void {
  if (typeof result === 'string') {
    const [status, message] = REFUSALS[result];
    sendJson(res, status, { code: 4000 + status, message });
  } else sendOk(res, result);
}

function forAdmins(handle: (ctx: RouteContext, caller: LocalUser) => unknown): Handler {
  return (ctx) => {
    const caller = userOf(ctx.req);
    if (!caller) return answer(ctx.res, 'not_logged_in');
    return caller.role === 'admin' ? handle(ctx, caller) : answer(ctx.res, 'not_admin');
  };
}

function aboutMe({ req, res }: RouteContext): void {
  const user = userOf(req);
  answer(res, marketUser() ?? (user ? { username: user.username, role: roleOf(user) } : 'not_logged_in'));
}

function signOut({ req, res }: RouteContext): void {
  signOutOfMarket();
  endSession(tokenOf(req));
  sendOk(res, { loggedOut: true });
}

async function changePassword({ req, res, body }: RouteContext): Promise<void> {
  const user = userOf(req);
  if (!user) return answer(res, 'not_logged_in');
  answer(res, await changeOwnPassword(user, passwordIn(body, 'oldPassword'), passwordIn(body, 'newPassword')));
}

function setMode({ res, body }: RouteContext): void {
  const mode = textOf(body?.mode);
  const known = mode === 'local' || mode === 'key';
  if (known) writeMode(mode);
  answer(res, known ? { mode } : 'bad_mode');
}

async function addUser({ res, body }: RouteContext): Promise<void> {
  answer(res, await createUser({ ...credentialsIn(body), role: textOf(body?.role) || 'operator' }));
}

async function setRole({ res, params, body }: RouteContext): Promise<void> {
  answer(res, await changeRole(params.name!, textOf(body?.role)));
}

async function setPassword({ res, params, body }: RouteContext): Promise<void> {
  answer(res, await resetPassword(params.name!, passwordIn(body, 'password')));
}

async function finishMarketSignIn({ req, res, query }: RouteContext): Promise<void> {
  const code = textOf(query.code);
  const back = safeShellReturn(query.return);
  if (!code && query.registered === '1') return sendPage(res, registeredPage(back));
  const result = await signInWithCode(code);
  if (result.ok && back) {
    res.writeHead(302, { location: back, 'cache-control': 'no-store' }).end();
    return;
  }
  sendPage(res, signInPage(result, callbackOf(req, back)));
}

/** This gateway's own callback, for another attempt. */
function callbackOf(req: IncomingMessage, back: string): string {
  const callback = `http://${req.headers.host || '127.0.0.1:18080'}/auth/market-callback`;
  return back ? `${callback}?return=${encodeURIComponent(back)}` : callback;
}

function sendPage(res: ServerResponse, page: string): void {
  res.writeHead(200, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' }).end(page);
}

async function refreshDataKey({ res }: RouteContext): Promise<void> {
  const result = await ensureBaseKey(true);
  if (result.ok) return sendOk(res, result);
  // A market that answers without a key has failed, whatever status it chose.
  const status = result.status && result.status >= 400 ? result.status : 400;
  sendJson(res, status, { code: status, message: result.message || '领取失败', data: result });
}

function credentialsIn(body: unknown): { username: string; password: string } {
  return { username: textOf(isRecord(body) ? body.username : ''), password: passwordIn(body, 'password') };
}

/** Passwords are taken as they were typed, blanks included. */
function passwordIn(body: unknown, field: string): string {
  const value = isRecord(body) ? body[field] : undefined;
  return typeof value === 'number' ? String(value) : typeof value === 'string' ? value : '';
}
