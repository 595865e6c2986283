/*
 * Serves the environments' admin page with its assets, and turns its sign-in, sign-on and logout
 * addresses into redirects. The page route asks `envAuthOf` about the visitor: a fault, which is a
 * string, selects a redirect, and anything else is injected into the `index.html` read from disk.
 * Two cookies matter throughout, the account's and the environment pass, and the redirects clear
 * whichever would stand in the way of the next step.
 */
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, describeError, Refusal } from '#common';
import { answer, type RouteContext, type RouteSpec, redirect, requestedUrl, route, staticFolder } from '#server';
import { replyHeaders } from '../../entrance.ts';
import { type EnvAuthFault, envAuthOf, injectEnvAdminAuth } from '../../environments/admin-page.ts';
import { clearEnvPassCookie } from '../../envpass.ts';
import type { Parts } from '../../parts.ts';
import { clearUserCookie, requestUserToken } from '../../people/identities.ts';
import * as users from '../../users.ts';

const PAGE = '/env/admin/';
const SIGN_IN = '/market/user/?redirect=%2Fenv%2Fadmin%2F';
const NO_ACCESS = '/market/user/?switch=1&redirect=%2Fenv%2Fadmin%2F&denied=env';
/**
 * Compared with the lower-cased extension, so `LOGO.PNG` passes and a `.map` or `.html` file is
 * refused.
 */
const ASSETS = ['.js', '.css', '.svg', '.png'];

const FOLDER = path.join(codeRoot, 'services/market/public/env-admin');

/** The environments' back office. People enter it with their account; it has no sign-in of its own. */
export function envAdminRoutes({ settings, backOffice }: Parts, folder = FOLDER): RouteSpec[] {
  const { dataRoot, corsOrigin } = settings;
  // For the static files, which write their own replies. `no-cache` lets a browser keep a file but
  // makes it ask again before each use.
  const headers = { ...replyHeaders(corsOrigin), 'cache-control': 'no-cache' };
  const deliver = staticFolder(folder, headers);
  const deliverScript = staticFolder(path.join(folder, '../js'), headers); // built beside those of the other pages
  const any = (address: RegExp, handle: (ctx: RouteContext) => unknown) =>
    route('*', address, { body: 'none' }, handle);

  return [
    any(/^\/env\/admin\/sso\/?$/, ({ req }) => {
      if (req.method !== 'GET') throw new Refusal('method_not_allowed', `不支持的方法：${req.method}`);
      return redirect(PAGE);
    }),
    any(/^\/env\/admin\/login\/?$/, ({ req }) => {
      // A pass left in the browser would be considered before the account the person is about to
      // sign in with, so it goes first.
      if (req.method === 'GET') return redirect(SIGN_IN, { 'set-cookie': clearEnvPassCookie() });
      throw new Refusal('login_retired', '环境后台已改为统一账号登录：请到 /market/user/ 登录后再进 /env/admin/');
    }),
    any(/^\/env\/admin\/logout$/, async (ctx) => {
      if (ctx.req.method !== 'GET' && ctx.req.method !== 'POST')
        throw new Refusal('method_not_allowed', '不支持的方法');
      // A session that can't be ended is logged and doesn't stop the logout: the browser still
      // loses both cookies below.
      await users.logout(dataRoot, requestUserToken(ctx)).catch((error) => {
        console.warn(`[market] 环境后台退出：会话未能结束（${describeError(error)}）`);
      });
      return redirect(SIGN_IN, { 'set-cookie': [clearUserCookie(), clearEnvPassCookie()] });
    }),
    any(/^\/env\/admin\/?$/, async (ctx) => {
      const auth = await envAuthOf(backOffice, ctx);
      if (typeof auth === 'string') return ELSEWHERE[auth]();
      // Used in place of the outer headers: the page carries the visitor's injected identity and
      // must not be stored at all.
      const headers = { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' };
      return answer({ headers, body: injectEnvAdminAuth(await pageIn(folder), auth) });
    }),
    route('*', '/env/admin/assets/*file', { raw: true, body: 'none' }, ({ req, res }) => {
      // `/env/admin/assets/css/a.css` gives `css/a.css`; the bare folder address gives an empty
      // name and is refused.
      const name = requestedUrl(req)!.pathname.slice('/env/admin/assets/'.length);
      if (!name) throw new Refusal('forbidden', '路径越界');
      const kind = path.extname(name).toLowerCase();
      if (!ASSETS.includes(kind)) throw new Refusal('not_found', '不允许的资源类型');
      // With the default folder, a script is looked up in `services/market/public/js`, everything
      // else in `env-admin`.
      return (kind === '.js' ? deliverScript : deliver)(req, res, name);
    }),
  ];
}

/**
 * The record type demands an entry for every fault. `pass_invalid` leads back to the same page, so
 * its cookie must be cleared in that very reply, or the browser would send the bad pass again and
 * go round in circles.
 */
const ELSEWHERE: Record<EnvAuthFault, () => unknown> = {
  pass_invalid: () => redirect(PAGE, { 'set-cookie': clearEnvPassCookie() }), // without it the account decides
  login_required: () => redirect(SIGN_IN),
  env_forbidden: () => redirect(NO_ACCESS),
};

/**
 * Read anew for each request, so a replaced file shows without a restart. The cause of a failure
 * goes to the log; the browser just learns `page_missing`.
 */
async function pageIn(folder: string): Promise<string> {
  try {
    return await fs.promises.readFile(path.join(folder, 'index.html'), 'utf8');
  } catch (error) {
    console.error(`[market] 环境后台页面读取失败：${describeError(error)}`);
    throw new Refusal('page_missing', '环境后台页面未部署');
  }
}
