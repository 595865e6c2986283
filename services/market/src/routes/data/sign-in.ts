/*
 * Serves the sign-in page of the data workbench and takes its form. A GET sends whoever may enter
 * on to the wanted place, shows the form to whoever isn't signed in and refuses the rest. A POST
 * tries to log in and answers with a cookie and a redirect, or with the same page and an error.
 * Targets go through dataAdminRedirect before they are used or written into the page.
 */
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, cutPoints, escapeHtml, Refusal, textOf } from '#common';
import { answer, BodyTooLarge, type RouteSpec, readBody, redirect, route } from '#server';
import type { Parts } from '../../parts.ts';
import { userCookie } from '../../people/identities.ts';
import { login } from '../../users.ts';
import { dataForbidden } from '../doors/forbidden.ts';

const TEMPLATE = path.join(codeRoot, 'services/market/public/data/login.html');
const WORKBENCH = '/data/admin/';
const MAX_FORM = 64 << 10;
/** A form tells where it comes from only if its page may. */
const PAGE = {
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  'referrer-policy': 'same-origin',
};

/**
 * Reasons with words of their own; any other refusal by login reads as a wrong account or
 * password.
 */
const REASONS: Partial<Record<string, string>> = {
  pending_approval: '账号还在审批中，等管理员通过后再登录',
  user_disabled: '账号已停用，请联系管理员',
};

/** Where people sign in who decide about data. It needs no script. */
export function dataSignInRoutes({ settings: { dataRoot }, backOffice }: Parts): RouteSpec[] {
  return [
    route('*', /^\/data\/admin\/login\/?$/, { body: 'stream' }, async (ctx) => {
      const { method } = ctx.req;
      const wanted = dataAdminRedirect(ctx.query.redirect);
      if (method === 'GET') {
        const operator = await backOffice.serviceIdentity(ctx, 'data');
        // A string is the reason why nobody can be let in; anything else is an operator who needs
        // no form.
        if (typeof operator !== 'string') return redirect(wanted);
        return operator === 'login_required' ? renderDataAdminLogin({ redirect: wanted }) : dataForbidden();
      }
      if (method !== 'POST') throw new Refusal('method_not_allowed', `不支持的方法：${method}`);
      // The route takes its body as a stream, so the limit is applied here, and a form beyond
      // 65,536 bytes gets its own error text.
      let form: URLSearchParams;
      try {
        form = new URLSearchParams((await readBody(ctx.req, MAX_FORM)).toString());
      } catch (error) {
        const tooLarge = error instanceof BodyTooLarge;
        return renderDataAdminLogin({ error: tooLarge ? '提交内容过大' : '提交内容无法解析', redirect: wanted });
      }
      const identifier = cutPoints(textOf(form.get('identifier')), 120);
      const password = form.get('password') ?? '';
      // The form's field goes before the query, even when it is empty; an empty one leads to the
      // workbench.
      const place = dataAdminRedirect(form.get('redirect') ?? ctx.query.redirect);
      if (!identifier || !password)
        return renderDataAdminLogin({ error: '请输入账号和密码', identifier, redirect: place });
      try {
        const { token } = await login(dataRoot, { identifier, password });
        return redirect(place, { 'set-cookie': userCookie(token) });
      } catch (error) {
        // Only a refusal is told on the page. Any other fault goes on to the server.
        if (!(error instanceof Refusal)) throw error;
        return renderDataAdminLogin({ error: REASONS[error.reason] ?? '账号或密码不对', identifier, redirect: place });
      }
    }),
  ];
}

/** A place in the workbench to go to after signing in; the workbench itself for everything else. */
function dataAdminRedirect(wanted: unknown): string {
  const text = textOf(wanted);
  // URL parsing reads a backslash as a slash, so text with one is turned down before it is parsed.
  if (!text.startsWith('/data/admin') || /\\|:\/\//.test(text)) return WORKBENCH;
  // Parsing resolves dot segments, so /data/admin/../../market/console/ becomes /market/console/
  // and fails the test below. The base serves to parse a bare path and to notice a change of
  // origin.
  const { origin, pathname, search, hash } = new URL(text, 'http://market.invalid');
  // The login page is left out, since someone signed in would be redirected from it to itself
  // without end.
  const isInside = /^\/data\/admin(?!\/login)/.test(pathname);
  return origin === 'http://market.invalid' && isInside ? pathname + search + hash : WORKBENCH;
}

function renderDataAdminLogin({
  error = '',
  identifier = '',
  redirect,
}: {
  error?: string;
  identifier?: string;
  redirect: string;
}) {
  let template: string;
  try {
    template = fs.readFileSync(TEMPLATE, 'utf8');
  } catch (fault) {
    console.error('[market] 数据审批登录页缺失:', fault);
    throw new Refusal('login_page_missing', '数据审批登录页未部署');
  }
  // The replacements are functions because a plain string would have patterns such as $& expanded,
  // and an identifier may contain them. Escaping also keeps an identifier from posing as the next
  // marker.
  const body = template
    .replace('<!--LOGIN_ERROR-->', () => error && `<div class="msg err" role="alert">${escapeHtml(error)}</div>`)
    .replace('<!--LOGIN_IDENTIFIER-->', () => escapeHtml(identifier))
    .replace('<!--LOGIN_REDIRECT-->', () => escapeHtml(redirect));
  return answer({ headers: PAGE, body });
}
