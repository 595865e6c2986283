/*
 * Keeps accounts by client token and developer sessions by cookie token, both in memory. Signing
 * in by SSO or password stores a session and sets the cookie that `developer` later reads back.
 * The maps belong to one call of `marketAccounts`, and the caller gets `accounts` itself to fill.
 */
import type { IncomingMessage } from 'node:http';
import { newId, Refusal, textOf } from '#common';
import { answer, type RouteContext, type RouteSpec, route } from '#server';

export interface MarketAccount {
  email: string;
  developer: boolean;
  /** Its right to environments; none when not given. */
  env?: 'viewer' | 'admin';
}

/** Who is signed in to the market's double, by the client's token or as a developer. */
export function marketAccounts() {
  const accounts = new Map<string, MarketAccount>();
  // Session token to email; one email may hold several sessions at once.
  const sessions = new Map<string, string>();
  const accountOf = (req: IncomingMessage) => accounts.get(textOf(req.headers['x-davudov-token']));

  function account({ req }: RouteContext): MarketAccount {
    const found = accountOf(req);
    if (found) return found;
    throw new Refusal('unauthorized', '请先登录Tarnello 账号（或由管理员调用）');
  }

  function developer({ req }: RouteContext): string {
    // The name must stand at the start or after "; ", so `a=1; qz_dev=abc` gives `abc`, while
    // `xqz_dev=abc` gives nothing.
    const email = sessions.get(/(?:^|; )qz_dev=([^;]+)/.exec(req.headers.cookie ?? '')?.[1] ?? '');
    if (email) return email;
    throw new Refusal('unauthorized', '未登录（开发者入口 /market/dev/）');
  }

  function signIn(email: string, created: boolean) {
    const token = newId('', 32);
    sessions.set(token, email);
    return answer({
      headers: { 'set-cookie': `qz_dev=${token}; Path=/; HttpOnly; SameSite=Lax` },
      data: { dev: { id: `dev_${email}`, email }, created, expiresAt: Date.now() + 7 * 86_400_000 },
    });
  }

  const routes: RouteSpec[] = [
    route('POST', '/market/api/v1/dev/sso', {}, ({ req }) => {
      // No token and a non-developer account are refused with different codes, so a client can
      // tell them apart.
      const asking = accountOf(req);
      if (!asking) throw new Refusal('user_login_required', '请先在客户端登录');
      if (!asking.developer) throw new Refusal('dev_forbidden', '当前账号还没有「开发者」权限');
      return signIn(asking.email, true);
    }),
    route('POST', '/market/api/v1/dev/login', {}, ({ body }) => {
      if (body?.password !== 'right') throw new Refusal('bad_credentials', '邮箱或密码不对');
      return signIn(textOf(body.email), false);
    }),
    route('POST', '/market/api/v1/dev/logout', { caller: developer }, ({ caller }) => {
      // Ends every session of this email, not just the one that asked.
      for (const [token, email] of sessions) if (email === caller) sessions.delete(token);
    }),
  ];
  return { accounts, accountOf, account, developer, endSessions: () => sessions.clear(), routes };
}
