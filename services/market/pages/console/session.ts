import type { PublicUser } from '#contracts/market-people';
import { consoleSession, type Person, type Reply, type RequestOptions, request } from '#kit';
import { roleLabel } from '../shared/labels.ts';
import { introduction, otherWaysIn } from './sign-in.ts';

const API = '/market/api/v1';

/** Reviewers work under their own account, which is no console account: the address says so. */
export const forReviewers = new URLSearchParams(location.search).has('reviewer');

/** Who works here: `ops` or `admin`, or an account that may `review` and nothing else; `none` for any other account. */
interface Operator extends Person {
  code: string;
  /** The back office for environments lets them in; it signs out whoever it doesn't. */
  seesEnvironments: boolean;
}

/** The administrator's token. It lives in this tab's memory alone. */
let token = '';

export const session = consoleSession({
  async who() {
    const reply = await request(`${API}/${forReviewers ? 'auth' : 'console'}/me`);
    if (reply.status === 0 || reply.status >= 500) return '应用市场没有应答，请稍后再试';
    return forReviewers ? reviewerIn(reply) : operatorIn(reply);
  },
  signIn: forReviewers
    ? () => location.assign(`/market/user/?redirect=${encodeURIComponent(location.href.slice(location.origin.length))}`)
    : {
        title: '运维 / 管理员登录',
        text: '使用统一账号登录；登录会话 8 小时。会话仅存于 HttpOnly Cookie。',
        fields: [
          { name: 'user', label: '账号', placeholder: '管理员账号', required: '请输入账号', autocomplete: 'username' },
          {
            name: 'password',
            label: '密码',
            kind: 'password',
            placeholder: '管理员密码',
            required: '请输入密码',
            autocomplete: 'current-password',
          },
        ],
        async send(values) {
          const reply = await request(`${API}/console/login`, { body: values });
          token = '';
          if (reply.status === 0) return `登录请求失败：${reply.message}`;
          return operatorIn(reply) ?? (reply.message || `登录失败（HTTP ${reply.status}）`);
        },
        more: () => otherWaysIn(useToken),
        aside: introduction,
      },
  signOut: async () => {
    const reply = await ask(forReviewers ? 'auth/logout' : 'console/logout', { method: 'POST' });
    token = '';
    return reply;
  },
  texts: { expired: '会话已过期，请重新登录' },
});

const operator = () => session.person as Operator | null;

/** The code of the role under which somebody works here. */
export const operatorRole = () => operator()?.code ?? '';
export const seesEnvironments = () => operator()?.seesEnvironments ?? false;

/**
 * Asks the market, with a path below its API or a whole one. Never throws; `data` of a success is the whole reply.
 *
 *     const reply = await ask<{ users: PublicUser[] }>('users', { signal });
 *     if (!reply.ok) return errText(reply);
 */
export async function ask<T>(path: string, options: RequestOptions = {}): Promise<Reply<T>> {
  const headers = { ...options.headers, ...credentials() };
  const reply = await session.request(path.startsWith('/') ? path : `${API}/${path}`, { ...options, headers });
  if (reply.status === 401 && !session.person) token = '';
  // The reviews answer alike to whoever has no right and to whose log-in has expired; the account's own page knows.
  if (reply.body?.error === 'review_required') await session.request(`${API}/auth/me`);
  return reply.ok ? { ...reply, data: reply.body } : reply;
}

/** The headers by which the market knows who asks, where the cookie alone doesn't say so. */
export const credentials = (): Record<string, string> => (token ? { 'x-market-token': token } : {});

/** Why a call came to nothing, in a line. */
export function errText({ status, message, body }: Reply<unknown>): string {
  if (status === 0) return `网络不可达：${message || '请求失败'}`;
  return message || body?.error || `请求失败（HTTP ${status}）`;
}

/** Lets a program's token in; gives why not. */
async function useToken(given: string): Promise<string | undefined> {
  const reply = await request(`${API}/console/me`, { headers: { 'x-market-token': given } });
  const operator = operatorIn(reply);
  if (reply.status === 0) return `请求失败：${reply.message}`;
  if (!operator) return `令牌无效（HTTP ${reply.status}）`;
  token = given;
  session.signedIn(operator);
}

function operatorIn({ ok, body }: Reply<unknown>): Operator | null {
  if (!ok) return null;
  const code = body?.role || 'admin';
  return { name: body?.user || 'admin', role: roleLabel(code), code, seesEnvironments: true };
}

function reviewerIn({ ok, body }: Reply<unknown>): Operator | null {
  if (!ok) return null;
  const { username, email, services }: PublicUser = body.user;
  const mayReview = ['reviewer', 'admin'].includes(services.market);
  return {
    name: username || email,
    role: mayReview ? '审核员' : '',
    code: mayReview ? 'review' : 'none',
    seesEnvironments: services.env !== 'none',
  };
}
