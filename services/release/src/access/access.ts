import type { IncomingMessage } from 'node:http';
import { Refusal, sameSecret } from '#common';
import { type AdminSession, adminSession, sentToken, signedValues, signInGuard, subjectFirst } from '#identity';
import { isForeignChange } from '#server';
import type { Settings } from '../settings.ts';

/** Twelve hours. */
export const SESSION_MS = 12 * 3_600_000;

/** Who may administrate: programs with the token, and people who have logged in. All have the same rights. */
export interface Access {
  session: AdminSession;
  /** The address that a log-in comes from. */
  addressOf(req: IncomingMessage): string;
  hasToken(req: IncomingMessage): boolean;
  isAdmin(req: IncomingMessage): boolean;
  /** For a route's `caller`: refuses everybody else. */
  admin(ctx: { req: IncomingMessage }): void;
}

export function createAccess({ adminToken, accounts, sessionKey, trustedProxies }: Settings): Access {
  const guard = signInGuard({ failures: 5, lockMs: 60_000, trustedProxies });
  const session = adminSession({
    cookie: 'qr_session',
    values: signedValues({ key: sessionKey, form: subjectFirst }),
    lifeMs: SESSION_MS,
    guard,
    secureBehindProxy: true,
    revoke: false,
  });
  const hasToken = (req: IncomingMessage) => sameSecret(sentToken(req, 'x-release-token'), adminToken);
  const isAdmin = (req: IncomingMessage) => hasToken(req) || (session.who(req) !== null && !isForeignChange(req));
  return {
    session,
    addressOf: guard.addressOf,
    hasToken,
    isAdmin,
    admin({ req }) {
      if (!adminToken && accounts.size === 0) {
        throw new Refusal('writes_disabled', '本实例未配置管理账号或 RELEASE_ADMIN_TOKEN，管理操作一律拒绝');
      }
      if (!isAdmin(req)) throw new Refusal('unauthorized', '请先登录（账号密码）或提供 X-Release-Token');
    },
  };
}
