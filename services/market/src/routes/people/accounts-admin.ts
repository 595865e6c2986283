/*
 * Lets administrators list and approve people, set their grants, rights and status, and reset
 * passwords, and lets a signed-in account see the apps granted to it. The administrators' calls
 * share one caller check, which hands the operator's identity to the handler. Changes go through
 * the users store first and are then entered in the journal under that operator. Approval and a
 * change of rights may also open a developer profile, which has to follow the change since it
 * depends on the account's new state.
 */
import { Refusal, textOf } from '#common';
import type { PublicUser } from '#contracts/market-people';
import * as calls from '#contracts/market-people';
import { type RouteSpec, serve } from '#server';
import { audit } from '../../audit.ts';
import { ensureForUser } from '../../devs.ts';
import type { Parts } from '../../parts.ts';
import type { Asked, ConsoleIdentity } from '../../people/identities.ts';
import { isDevAllowed } from '../../people/sign-in/dev-level.ts';
import { listApps } from '../../store.ts';
import * as users from '../../users.ts';

/** What administrators do with people's accounts, and the list of apps that an account may use. */
export function accountAdminRoutes({ settings: { dataRoot }, identities, delivery }: Parts): RouteSpec[] {
  // Passed to serve as the options of the administrators' calls. What caller returns arrives in
  // the handler as caller, so handlers can rely on an operator being there.
  const admin = {
    async caller(asked: Asked): Promise<ConsoleIdentity> {
      const operator = await identities.consoleIdentity(asked);
      if (!operator) throw new Refusal('admin_required', '需要管理员身份');
      return operator;
    },
  };
  const account = identities.requireAccount('未登录（使用者入口 /market/user/）');
  const note = ({ actor }: ConsoleIdentity, action: string, user: PublicUser, detail: Record<string, unknown>) =>
    audit(dataRoot, { actor, action, target: `user:${user.id}`, detail });
  // The account as it stands ahead of a change, or nothing where the id is unknown. Handlers that
  // report a difference must call it before they write.
  const before = (id: string) => users.getById(dataRoot, id);

  /** Whoever may publish gets a profile to do so, without a password. */
  async function openProfile({ actor }: ConsoleIdentity, user: PublicUser): Promise<void> {
    // Takes the user as returned by the change, not as read before it. A rejected or disabled
    // account, or one without the level to publish, ends here without a journal entry.
    if (user.status !== 'active' || !isDevAllowed(user)) return;
    // The account's change is already stored at this point. A Refusal thus counts as no profile
    // opened and the administrator still gets a normal answer; other errors go on and fail the
    // request.
    const opened = await ensureForUser(dataRoot, user).catch((error) => {
      if (error instanceof Refusal) return null; // the account has changed all the same
      throw error;
    });
    // A profile that was there already isn't reported as created, so repeated approvals or changes
    // of rights add no further entries.
    if (!opened?.created) return;
    const detail = { userId: user.id, market: user.services.market, requestedDeveloper: user.requestedDeveloper };
    audit(dataRoot, { actor, action: 'dev.profile.ensure', target: `dev:${opened.dev.id}`, detail });
  }

  // Builds the approving and the rejecting route from one handler. The decision is also the end of
  // the journal's action, giving user.approve or user.reject.
  const decide = (call: typeof calls.approveUser | typeof calls.rejectUser, decision: 'approve' | 'reject') =>
    serve(call, admin, async ({ params, body, caller }) => {
      const { comment } = body ?? {};
      const { actor, role } = caller;
      const { user, pending } = await users.decide(dataRoot, params.id, { decision, comment, actor, role });
      const { status, decidedBy, decidedAt } = user;
      // Entered before the profile is opened, so that the decision is on record even if that next
      // step throws.
      note(caller, `user.${decision}`, user, { status, decidedBy, decidedAt });
      // Called after a rejection too; the check of status and level inside openProfile decides
      // whether something happens.
      await openProfile(caller, user);
      return { user, pending };
    });

  return [
    serve(calls.listUsers, admin, async ({ query: { status } }) => {
      const people = await users.listUsers(dataRoot, { status });
      return { count: people.length, users: people };
    }),
    serve(calls.ownGrants, { caller: account }, async ({ caller: user }) => {
      const apps = [];
      for (const app of await listApps(dataRoot)) {
        // An app is listed when it has a published version and its id is among the account's
        // grants. A grant for an app not yet published stays stored but doesn't show.
        if (!app.publishedVersion || !user.appIds.includes(app.appId)) continue;
        const { appId, name, description, latestVersion, updatedAt } = app;
        // The delivery's fields are spread last, so they win where a name occurs twice. Apps are
        // awaited one after another, which keeps the store's order.
        apps.push({ appId, name, description, latestVersion, updatedAt, ...(await delivery.deliveryFor(app)) });
      }
      return { user, count: apps.length, apps };
    }),
    decide(calls.approveUser, 'approve'),
    decide(calls.rejectUser, 'reject'),
    serve(calls.setUserApps, admin, async ({ params, body, caller }) => {
      // Read before setGrants, because afterwards the old list can't be had. An unknown id gives
      // an empty set here, and setGrants is left to deal with it.
      const had = new Set((await before(params.id))?.appIds);
      const { user } = await users.setGrants(dataRoot, params.id, body ?? {});
      const has = new Set(user.appIds);
      // With a and b granted before and b and c after, added is c and removed is a. The count
      // entered beside them is that of the new set, here 2.
      const changes = { added: [...has.difference(had)], removed: [...had.difference(has)] };
      note(caller, 'user.grants', user, { count: has.size, ...changes });
      return { user };
    }),
    serve(calls.setUserRights, admin, async ({ params, body, caller }) => {
      // Turned into texts at once, so the entry holds the old levels whatever setServices does
      // with the account afterwards.
      const had = servicesSummary(await before(params.id));
      const { user } = await users.setServices(dataRoot, params.id, body ?? {});
      note(caller, 'user.services', user, { before: had, after: servicesSummary(user) });
      await openProfile(caller, user);
      return { user };
    }),
    serve(calls.setUserStatus, admin, async ({ params, body, caller }) => {
      const { user } = await users.setStatus(dataRoot, params.id, body ?? {});
      note(caller, 'user.status', user, { status: user.status });
      return { user };
    }),
    serve(calls.resetPassword, admin, async ({ params, body, caller }) => {
      const known = await before(params.id);
      // An unknown account is refused before the operator's role is looked at, and the id used
      // from here on is that of the record found.
      if (!known) throw new Refusal('not_found', '用户不存在');
      // Being an administrator isn't enough for this call: the operator must have come with a
      // token or be signed in to an account whose role is ops.
      if (!caller.token && caller.user?.role !== 'ops') throw new Refusal('ops_required', '只有运维账号可以重置密码');
      const { newPassword } = body ?? {};
      const { user, generated, password } = await users.resetPassword(dataRoot, known.id, { newPassword });
      const self = user.id === caller.accountId;
      note(caller, 'user.password_reset', user, { target: user.username, self, generated });
      // The password goes back to the operator only if it was generated, since nobody would know
      // it otherwise. When generated is false the spread adds nothing. The journal entry notes
      // that it was generated, not the password.
      return { user, generated, ...(generated && { password }) };
    }),
  ];
}

/** As texts, for the journal keeps no records within records. */
function servicesSummary(user: PublicUser | null): string[] {
  // A service market at level x becomes market:x, and a level without text becomes market:none. No
  // account, or one without services, gives an empty list.
  return Object.entries(user?.services ?? {}).map(([service, level]) => `${service}:${textOf(level) || 'none'}`);
}
