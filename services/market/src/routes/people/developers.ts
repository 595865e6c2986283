/*
 * Covers a developer's way from registration to a session and their own view of their apps.
 * Registration creates an ordinary account marked as wishing to publish; a session comes either
 * from signInDeveloper or from devs.sso, which exchanges a signed-in account for a developer
 * session. Both end in signedIn, which moves the token into the cookie. ownDeveloper then builds
 * its view from the apps, their owners and the applications. Approving and rejecting share one
 * handler, open to administrators only.
 */
import { asRecord, isAbsent, Refusal } from '#common';
import type { DevView, OwnApp, PublicDev } from '#contracts/market-people';
import * as calls from '#contracts/market-people';
import { passwordOf } from '#identity';
import { answer, type RouteSpec, route, serve } from '#server';
import { ownedApps } from '../../apps/owners.ts';
import { audit } from '../../audit.ts';
import * as devs from '../../devs.ts';
import type { Parts } from '../../parts.ts';
import { clearDevCookie, devCookie, devToken } from '../../people/identities.ts';
import { requireDevLevel } from '../../people/sign-in/dev-level.ts';
import { signInDeveloper } from '../../people/sign-in/developers.ts';
import { listApps } from '../../store.ts';
import * as users from '../../users.ts';

/**
 * Overrides the usual statuses for these reasons, in both calls that open a developer session.
 */
const SIGN_IN_STATUSES = { bad_email: 403, not_found: 400 };

/** How developers register, sign in and see their apps, and what becomes of a profile that waits for approval. */
export function developerRoutes({ settings, identities }: Parts): RouteSpec[] {
  const { dataRoot } = settings;
  // Called twice at the end of the list. A missing comment is answered with 409 here, and the
  // journal names the actor as plain admin, since the caller check passes on no identity.
  const decide = (call: typeof calls.approveDeveloper | typeof calls.rejectDeveloper, decision: 'approve' | 'reject') =>
    serve(call, { statuses: { comment_required: 409 }, caller: administrator }, async ({ params, body }) => {
      const { dev } = await devs.decide(dataRoot, params.id, { decision, comment: body?.comment });
      const { id, status } = dev;
      audit(dataRoot, { actor: 'admin', action: `dev.${decision}`, target: `dev:${id}`, detail: { status } });
      return { dev };
    });

  const publisher = identities.requirePublisher('未登录（开发者入口 /market/dev/）');

  // Lets the request through by returning and stops it by throwing. As a function declaration it
  // can be used by decide above.
  function administrator(asked: Parameters<typeof identities.isAdmin>[0]): void {
    if (!identities.isAdmin(asked)) throw new Refusal('admin_required', '需要管理员身份');
  }

  return [
    route('POST', '/market/api/v1/dev/register', {}, async ({ body }) => {
      const { password, password2, confirm, ...given } = asRecord(body);
      // The repeated password is compared only if it was sent. Both go through passwordOf first,
      // so they are compared in the form that function gives them.
      if (!isAbsent(password2) && passwordOf(password2) !== passwordOf(password))
        throw new Refusal('password_mismatch', '两次输入的密码不一致');
      // The fixed fields follow the spread, so a requestedDeveloper of false in the body has no
      // effect. confirm wins over password2; a form that sends just password2 has it passed on as
      // confirm.
      const registration = { ...given, password, confirm: confirm ?? password2, requestedDeveloper: true };
      const { user } = await users.register(dataRoot, registration);
      console.log(`[market] 开发者（统一账号）注册申请 user=${user.id}（待 ops/admin 审批）`);
      const message = '注册申请已提交，等 ops/admin 审批；通过后由管理员分配开发者权限';
      return answer({ status: 201, data: { user, pending: true, message } });
    }),
    serve(calls.developerSignIn, { statuses: SIGN_IN_STATUSES }, async ({ body }) =>
      signedIn(await signInDeveloper(dataRoot, body ?? {})),
    ),
    serve(calls.enterAsDeveloper, { statuses: SIGN_IN_STATUSES, body: 'none' }, async (ctx) => {
      // Rests on the account's own session, not a developer's. Without one the refusal has a
      // reason of its own, which lets a client tell this case from a missing level.
      const user = await identities.accountOf(ctx);
      if (!user) {
        const message = '请先在客户端登录Tarnello 账号（与应用市场同一账号），再提交发布';
        throw new Refusal('user_login_required', message);
      }
      // Its result isn't used: it can stop the request only by throwing, and it has to do so
      // before devs.sso may create a profile.
      requireDevLevel(user);
      const autoApprove = settings.devSsoAutoApprove;
      const session = await devs.sso(dataRoot, user, { autoApprove });
      const who = `user=${user.id} dev=${session.dev.id}`;
      const created = session.created ? `（新建） ${who} email=${user.email} autoApprove=${autoApprove}` : ` ${who}`;
      console.log(`[market] 使用者账号换开发者会话${created}`);
      return signedIn(session);
    }),
    serve(calls.leaveAsDeveloper, {}, async (ctx) => {
      // The developer session ends in the store before the cookie is cleared. The account's own
      // session, from which it may have come, isn't touched here.
      await devs.logout(dataRoot, devToken(ctx));
      return answer({ headers: { 'set-cookie': clearDevCookie() } });
    }),
    serve(calls.ownDeveloper, { caller: publisher }, ({ caller }) =>
      caller.actor === 'admin' ? { admin: true, dev: null, apps: [] } : ownView(dataRoot, caller.dev),
    ),
    decide(calls.approveDeveloper, 'approve'),
    decide(calls.rejectDeveloper, 'reject'),
  ];
}

/** The token itself travels in the cookie alone. */
function signedIn<Session extends devs.DevSignedIn>({ token, ...session }: Session) {
  return answer({ headers: { 'set-cookie': devCookie(token) }, data: session });
}

const SHOWN_APPLIES = 5;
const SHOWN_REVIEWS = 3;

async function ownView(dataRoot: string, dev: PublicDev): Promise<DevView> {
  const apps = await appsOf(dataRoot, dev.id);
  const applies = (await devs.listApplies(dataRoot)).filter(({ devId }) => devId === dev.id);
  // used counts all owned apps, so it can be set against the quota, whereas applies is cut: of
  // eight applications the first five in the store's order are sent.
  return { dev, apps, used: apps.length, quota: dev.quota, applies: applies.slice(0, SHOWN_APPLIES) };
}

async function appsOf(dataRoot: string, devId: string): Promise<OwnApp[]> {
  // Not awaited yet: the same promise goes to ownedApps and is awaited below, so one reading of
  // the apps serves both.
  const all = listApps(dataRoot);
  const owned = await ownedApps(dataRoot, devId, all);
  // Fields are copied by name, down to the versions, so a field added to the store's records
  // doesn't reach developers until it is named here. The order is that of listApps.
  return (await all)
    .filter(({ appId }) => owned.has(appId))
    .map(({ appId, name, type, description, latestVersion, updatedAt, versionCount, versions }) => ({
      appId,
      name,
      type,
      description,
      latestVersion,
      updatedAt,
      versionCount,
      versions: versions.map(({ version, status, statusLabel, uploadedAt, trusted, reviews }) => ({
        version,
        status,
        statusLabel,
        uploadedAt,
        trusted,
        reviews: reviews.slice(-SHOWN_REVIEWS),
      })),
    }));
}
