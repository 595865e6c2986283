import type { IncomingMessage } from 'node:http';
import { Refusal } from '#common';
import { clearCookie, parseCookies, type WithHeaders, writeCookie } from './cookies.ts';
import type { SignInGuard } from './sign-in-guard.ts';
import type { Claims, SignedValues } from './signed-values.ts';

export interface AdminSessionOptions {
  /** The name of the cookie. */
  cookie: string;
  /** Makes and reads what the cookie holds. */
  values: SignedValues;
  lifeMs: number;
  guard?: SignInGuard;
  /** Marks the cookie as one for HTTPS alone when the proxy in front says that the browser came that way. */
  secureBehindProxy?: boolean;
  /** Whether signing out also ends copies of the cookie; true unless it says otherwise. */
  revoke?: boolean;
}

export interface SignedIn extends Claims {
  /** For the `Set-Cookie` header of the reply. */
  cookie: string;
}

/** The log-in of a console: a signed cookie, and nothing stored on the server. */
export interface AdminSession {
  /**
   * `check` gives the account whose name and password are right, else null. Refuses as `bad_credentials` or
   * `too_many_attempts`.
   */
  signIn(req: IncomingMessage, check: () => Promise<string | null> | string | null): Promise<SignedIn>;
  /** The session of somebody who has proven who it is. */
  open(req: WithHeaders, subject: string): SignedIn;
  /** Who is signed in; null for nobody. */
  who(req: WithHeaders): Claims | null;
  /** The same for a route's `caller`: refuses nobody as `unauthorized`. */
  require(req: WithHeaders): Claims;
  /** Ends the session and gives the `Set-Cookie` text that clears it. */
  signOut(req: WithHeaders): string;
}

/** What a service answers to the refusals above. */
export const SIGN_IN_STATUSES = { unauthorized: 401, bad_credentials: 401, too_many_attempts: 429 };

export function adminSession(options: AdminSessionOptions): AdminSession {
  const { cookie, values, lifeMs, guard } = options;
  const valueIn = (req: WithHeaders) => parseCookies(req).get(cookie);
  const who = (req: WithHeaders) => values.read(valueIn(req));
  const isSecure = ({ headers }: WithHeaders) =>
    options.secureBehindProxy === true && String(headers['x-forwarded-proto']).toLowerCase() === 'https';

  function open(req: WithHeaders, subject: string): SignedIn {
    const claims = { subject, expiresAt: Date.now() + lifeMs };
    const maxAge = Math.floor(lifeMs / 1000);
    return { ...claims, cookie: writeCookie(cookie, values.issue(claims), { maxAge, secure: isSecure(req) }) };
  }

  return {
    async signIn(req, check) {
      const subject = await (guard ? guard.attempt(req, check) : check());
      if (!subject) throw new Refusal('bad_credentials', '账号或密码不正确');
      return open(req, subject);
    },
    open,
    who,
    require(req) {
      const claims = who(req);
      if (!claims) throw new Refusal('unauthorized', '请先登录');
      return claims;
    },
    signOut(req) {
      if (options.revoke !== false) values.revoke(valueIn(req));
      return clearCookie(cookie, { secure: isSecure(req) });
    },
  };
}
