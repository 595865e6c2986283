/*
 * Opens, reports and ends sessions of the administrators' console. Signing in passes three checks
 * in turn: that some console account can exist, that name and password fit, and that the role is
 * more than user. Then identities.console opens a session whose cookie goes back with the answer.
 * The other two calls find the operator through identities.consoleIdentity, which also knows
 * callers that come with a token instead of an account.
 */
import { asRecord, Refusal, textOf } from '#common';
import * as calls from '#contracts/market-people';
import { answer, type RouteSpec, serve } from '#server';
import { audit } from '../../audit.ts';
import type { Parts } from '../../parts.ts';
import { authenticatePassword, listUsers } from '../../users.ts';

/** Signing in to the administrators' console, which the built-in accounts alone may do. */
export function consoleRoutes({ settings, identities }: Parts): RouteSpec[] {
  const { dataRoot, admin, ops } = settings;

  async function requireSomeAccount(): Promise<void> {
    // One configured password is enough, and then the accounts needn't be read. Without either, a
    // built-in account with a role above user must already be stored, or signing in is reported as
    // disabled rather than as a wrong password.
    if (admin.pass || ops.pass) return;
    const people = await listUsers(dataRoot);
    if (!people.some(({ builtin, role }) => builtin && role !== 'user')) {
      const message = '本实例未配置管理员密码（MARKET_ADMIN_PASS / MARKET_OPS_PASS）';
      throw new Refusal('login_disabled', message);
    }
  }

  return [
    serve(calls.consoleSignIn, { statuses: { admin_required: 403 } }, async ({ req, body }) => {
      await requireSomeAccount();
      const given = asRecord(body);
      // The name may come under three keys and the first with a text wins: an empty user beside a
      // username of ops gives ops. If none has one, identifier is undefined.
      const identifier = [given.user, given.username, given.identifier].map(textOf).find(Boolean);
      const { user } = await authenticatePassword(dataRoot, { identifier, password: given.password }).catch(explain);
      // Checked after the password, so the role's refusal is seen only by someone who has signed
      // in correctly. The statuses above turn it into a 403 for this call.
      if (user.role === 'user') throw new Refusal('admin_required', '只有运维/管理员账号可以登录控制台');
      const { id, role } = user;
      const username = user.username || admin.user;
      const { cookie, expiresAt } = identities.console.open(req, id);
      audit(dataRoot, { actor: username, action: 'admin.login', target: 'console', detail: { user: username, role } });
      return answer({
        headers: { 'set-cookie': cookie },
        data: {
          user: username,
          role,
          account: { id, username, role },
          expiresInSec: Math.round((expiresAt - Date.now()) / 1000),
        },
      });
    }),
    serve(calls.consoleSignOut, {}, async (ctx) => {
      // Looked up before signOut, since the session that names the operator is about to end.
      // Without an operator the journal entry has no actor, and the cookie is answered all the
      // same.
      const operator = await identities.consoleIdentity(ctx);
      const cookie = identities.console.signOut(ctx.req);
      audit(dataRoot, { actor: operator?.actor, action: 'admin.logout', target: 'console' });
      return answer({ headers: { 'set-cookie': cookie } });
    }),
    serve(calls.consoleAccount, {}, async (ctx) => {
      const operator = await identities.consoleIdentity(ctx);
      if (!operator) throw new Refusal('unauthorized', '未登录');
      const { actor, role, accountId, user, token } = operator;
      // A token belongs to no stored account, so the configured administrator's name and the role
      // ops stand in and account is null.
      if (token) return { user: admin.user, role: 'ops', builtin: false, account: null };
      const account = accountId ? { id: accountId, username: actor, role } : null;
      return { user: actor, role, builtin: user?.builtin ?? false, account };
    }),
  ];
}

/** The console's accounts are no e-mail addresses. */
function explain(error: unknown): never {
  // The reason stays the same, so the status derived from it does too; only the wording changes.
  // Other errors pass untouched. As the function never returns, the catch leaves the type of the
  // awaited result alone.
  if (error instanceof Refusal && error.reason === 'bad_credentials') throw new Refusal(error.reason, '账号或密码不对');
  throw error;
}
