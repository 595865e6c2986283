import { Refusal } from '#common';
import { type WebClientView, webClientSettings } from '#contracts/services';
import { readBrand } from '#contracts/settings';
import { answer, createService, type Exchange, type RouteSpec, redirect, route, type Service, serve } from '#server';
import { isForeign, type WebAccess, webAccess } from './access.ts';
import { modelView } from './chat/model.ts';
import { chatRoutes } from './routes/chat.ts';
import { forwards, isPublishedApp } from './routes/forwards.ts';
import { pageRoutes } from './routes/pages.ts';
import { sessionRoutes } from './routes/sessions.ts';
import type { Settings } from './settings.ts';

const STATUSES = {
  invalid_token: 401,
  foreign_page: 403,
  session_not_found: 404,
  history_read_failed: 500,
  history_write_failed: 500,
  web_no_runtime: 501,
  web_llm_not_configured: 501,
  upstream_unreachable: 502,
  upstream_not_configured: 503,
  history_unavailable: 503,
};

/** The client for browsers: its pages, the ways to the services behind them, and a chat of its own. */
export function createWebClient(settings: Settings): Service {
  const access = webAccess(settings.token);
  return createService({
    envelope: {
      success: (data) => ({ code: 0, message: 'success', data }),
      refusal: ({ status, reason, message }) => ({ code: status, reason, message }),
      headers: { 'cache-control': 'no-store' },
    },
    statuses: STATUSES,
    prepare(_, req) {
      // `//host/path` names a host, and which one is asked is never the caller's to say
      req.url = req.url!.replace(/^\/\/[^/?]*\/*/, '/');
    },
    admit: (exchange, route) => admit(exchange, route, access),
    badBody(fault) {
      if (fault === 'too_large') throw new Refusal('too_large', '请求体过大');
      throw new Refusal('bad_json', '请求体不是合法 JSON');
    },
    server: { requestTimeout: LONGEST_UPLOAD_MS },
    routes: [
      route('*', '/login', { public: true, body: 'none' }, ({ query }) => signIn(access, query.token)),
      route('*', webClientSettings.path, { body: 'none' }, () => runMode(settings)),
      ...chatRoutes(settings.model),
      ...sessionRoutes,
      serve(readBrand, {}, () => ({})), // the pages keep their own
      route('*', /^\/(config\/.*|chat|chat\/health)$/, { body: 'none' }, () => {
        throw new Refusal('web_no_runtime', 'Web 版不提供本机 DSH 运行时（模型/对话请用桌面客户端）');
      }),
      ...forwards(settings, access),
      ...pageRoutes(settings),
    ],
  });
}

/** Packages go through here to the market, over slow lines too. */
const LONGEST_UPLOAD_MS = 3_600_000;

function admit({ req, res, url }: Exchange, route: RouteSpec, access: WebAccess): void {
  if (route.public || isPublishedApp(req.method, url.pathname)) return;
  if (!access.admits(req)) {
    res
      .writeHead(401, { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' })
      .end('需要访问令牌：打开 /login?token=<WEB_AUTH_TOKEN>');
    return;
  }
  if (url.pathname.startsWith('/web/') && isForeign(req, access)) {
    throw new Refusal('foreign_page', '不接受其他网站发来的请求');
  }
}

/** The only place where an address holds the token; the reply leads away from it at once. */
function signIn(access: WebAccess, token = '') {
  const headers = { 'cache-control': 'no-store', 'referrer-policy': 'no-referrer' };
  if (access.isToken(token)) {
    return redirect('/shell.html', { ...headers, 'set-cookie': access.cookie() });
  }
  return answer({
    status: 401,
    headers: { ...headers, 'set-cookie': 'davudov_web=; Path=/; Max-Age=0' },
    body: { code: 401, reason: 'invalid_token', message: '访问令牌不正确' },
  });
}

/** What the pages learn of the place they run in: every way leads through this service, and no secret shows. */
function runMode({ data, center, env, model }: Settings): WebClientView {
  const { configured: enabled, model: name } = modelView(model);
  return {
    configured: Boolean(data.base),
    environmentId: process.env.WEB_ENVIRONMENT_ID ?? '',
    mode: 'web',
    data: { base: data.base && '/data', hasApiKey: Boolean(data.key) },
    center: { base: center.base && '/market' },
    env: { base: env.base && '/env', hasToken: Boolean(env.token) },
    chat: { enabled, model: name },
  };
}
