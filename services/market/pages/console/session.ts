import * as calls from '#contracts/market-people';
import { consoleSession, type Person, type Reply } from '#kit';
import type { Manner } from '../calls/market.ts';
import * as people from '../calls/people.ts';
import { roleLabel } from '../shared/labels.ts';
import { introduction, otherWaysIn } from './sign-in.ts';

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
  who: async () =>
    forReviewers ? known(await people.ownAccount(), reviewerIn) : known(await people.atConsole(), operatorIn),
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
          const reply = await people.enterConsole(values);
          token = '';
          if (reply.ok) return operatorIn(reply.data);
          if (reply.status === 0) return `登录请求失败：${reply.message}`;
          return reply.message || `登录失败（HTTP ${reply.status}）`;
        },
        more: () => otherWaysIn(useToken),
        aside: introduction,
      },
  signOut: async () => {
    const reply = await (forReviewers ? people.endSession() : people.leaveConsole());
    token = '';
    return reply;
  },
  texts: { expired: '会话已过期，请重新登录' },
});

const operator = () => session.person as Operator | null;

/** The code of the role under which somebody works here. */
export const operatorRole = () => operator()?.code ?? '';
export const seesEnvironments = () => operator()?.seesEnvironments ?? false;

/** How the market is asked here. */
export const asOperator: Manner = {
  async send(address, options) {
    const reply = await session.request(address, { ...options, headers: { ...credentials(), ...options.headers } });
    if (reply.status === 401 && !session.person) token = '';
    // The reviews answer alike to whoever has no right and to whose log-in has expired; the account's own page knows.
    if (reply.body?.error === 'review_required') await session.request(calls.ownAccount.path);
    return reply;
  },
  noAnswer: (why) => `网络不可达：${why || '请求失败'}`,
};

/** The headers by which the market knows who asks, where the cookie alone doesn't say so. */
export const credentials = (): Record<string, string> => (token ? { 'x-market-token': token } : {});

/** Lets a program's token in; gives why not. */
async function useToken(given: string): Promise<string | undefined> {
  const reply = await people.atConsole(given);
  if (reply.status === 0) return `请求失败：${reply.message}`;
  if (!reply.ok) return `令牌无效（HTTP ${reply.status}）`;
  token = given;
  session.signedIn(operatorIn(reply.data));
}

/** Null for nobody, and a text where the market can't say. */
function known<Account>(reply: Reply<Account>, personIn: (account: Account) => Operator): Operator | null | string {
  if (reply.status === 0 || reply.status >= 500) return '应用市场没有应答，请稍后再试';
  return reply.ok ? personIn(reply.data) : null;
}

function operatorIn({ user, role }: calls.ConsoleAccount): Operator {
  const code = role || 'admin';
  return { name: user || 'admin', role: roleLabel(code), code, seesEnvironments: true };
}

function reviewerIn({ user: { username, email, services } }: { user: calls.PublicUser }): Operator {
  const mayReview = ['reviewer', 'admin'].includes(services.market);
  return {
    name: username || email,
    role: mayReview ? '审核员' : '',
    code: mayReview ? 'review' : 'none',
    seesEnvironments: services.env !== 'none',
  };
}
