/*
 * Signs people in and out with a session cookie and tells the console who is there. A login checks
 * name and password inside the session's own signIn and leaves an audit entry whether it succeeds
 * or fails. Asking who one is never fails for lack of a login: the token goes first, then the
 * session, and otherwise the user is null.
 */
import { cutPoints, Refusal, textOf } from '#common';
import * as calls from '#contracts/releases';
import { passwordOf } from '#identity';
import { answer, type RouteSpec, serve } from '#server';
import { SESSION_MS } from '../access/access.ts';
import { passwordOk } from '../access/accounts.ts';
import type { Parts } from '../parts.ts';
import { appendAudit } from '../store.ts';

/** Characters of a name in the audit trail: anybody may try one, of any length. */
const MOST_NOTED = 120;

export function signInRoutes({ settings, access }: Parts): RouteSpec[] {
  const { data, accounts } = settings;
  const { session } = access;
  return [
    serve(calls.signIn, {}, async ({ req, body }) => {
      if (accounts.size === 0) {
        throw new Refusal('login_disabled', '本实例未配置任何管理账号，无法用账号登录；仍可用 X-Release-Token');
      }
      const name = textOf(body?.username);
      // Shortened for the audit entry alone; the password check below gets the whole name, so a
      // cut name can't match another account.
      const actor = cutPoints(name, MOST_NOTED) || 'unknown';
      const note = (action: string) => appendAudit(data, { action, version: null, actor, ip: access.addressOf(req) });
      // The callback returns the name, or null once the failed attempt has been noted. The entry
      // for a login is written after signIn has resolved.
      const { subject, cookie } = await session.signIn(req, async () => {
        if (passwordOk(accounts, name, passwordOf(body?.password))) return name;
        await note('login_failed');
        return null;
      });
      await note('login');
      return answer({
        data: { ok: true, user: subject, expiresIn: SESSION_MS / 1000 },
        headers: { 'set-cookie': cookie },
      });
    }),
    serve(calls.signOut, {}, ({ req }) =>
      answer({ data: { ok: true }, headers: { 'set-cookie': session.signOut(req) } }),
    ),
    // Through the market's door everybody comes with the token: the console then needs no log-in of its own.
    serve(calls.whoAmI, {}, ({ req }) =>
      access.hasToken(req)
        ? { ok: true, user: 'market-admin', role: 'admin' }
        : { ok: true, user: session.who(req)?.subject ?? null },
    ),
  ];
}
