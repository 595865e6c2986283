/*
 * Puts together the views of the application centre for administrators, reviewers and developers.
 * Routes made by view note the time, look up the data and turn unexpected errors into one general
 * refusal, while refusals pass through. Who may look is settled by the route's caller; for the
 * developer views that caller is also the person whose apps are shown. The last route catches the
 * rest of the paths, so new ones have to stand before it.
 */
import { describeError, Refusal } from '#common';
import type { Call } from '#contracts/call';
import type { Viewed } from '#contracts/market-center-views';
import * as calls from '#contracts/market-center-views';
import type { PublicDev } from '#contracts/market-people';
import {
  type CallContext,
  type RouteContext,
  type RouteOptions,
  type RouteSpec,
  route,
  routeGroup,
  serve,
} from '#server';
import { appBlockers, centerApp } from '../center/app.ts';
import { centerApps } from '../center/app-list.ts';
import { centerEnv, centerEnvs } from '../center/environments.ts';
import { myApp, myApps } from '../center/my-apps.ts';
import { centerOverview } from '../center/overview.ts';
import { reviewDetail } from '../center/review.ts';
import { sessionView } from '../center/session.ts';
import * as devs from '../devs.ts';
import { replyHeaders, serviceForm } from '../entrance.ts';
import type { Parts } from '../parts.ts';
import { devToken } from '../people/identities.ts';
import { VERSION } from '../settings.ts';

const CENTER = '/market/api/v1/center';

/**
 * What the apps, their versions, reviews and environments look like together. Everything here only reads, but for one
 * route that lets the online versions follow production. It answers all of its paths, so whoever has one of their own
 * below it stands before it.
 */
export function centerRoutes(parts: Parts): RouteSpec[] {
  const { settings, identities, environments, following } = parts;
  const { dataRoot, environmentId, corsOrigin } = settings;
  const admin = { caller: identities.adminRequired };
  // Spread into several views. Where it stands first, a view's own field of the same name wins; in
  // the session it stands last and wins itself.
  const market = { environmentId, version: VERSION, centerStage: 1 };
  // Gives null when the token belongs to no developer. The session shows that case, while the
  // owner check below refuses it.
  const developer = (ctx: RouteContext): Promise<PublicDev | null> => devs.authenticate(dataRoot, devToken(ctx));

  async function reviewer(ctx: RouteContext): Promise<void> {
    if (await identities.reviewerIdentity(ctx)) return;
    throw new Refusal('review_required', '需要审核员（services.market=reviewer）或管理员身份');
  }

  // The developer is looked up first, so somebody who is also an administrator still gets their
  // own apps. An administrator without a developer account gets dev_required and a pointer to the
  // right page; others are asked to sign in.
  const owner = (forAdmins: string) => async (ctx: RouteContext) => {
    const dev = await developer(ctx);
    if (dev) return dev;
    if (identities.isAdmin(ctx)) throw new Refusal('dev_required', forAdmins);
    throw new Refusal('login_required', '请先登录开发者账号（/market/dev/）');
  };
  const myAppsOwner = owner('「我的应用」是开发者视图：请用开发者账号登录 /market/dev/，管理员请用 #/apps');
  const myAppOwner = owner('这是开发者工作台：请用开发者账号登录 /market/dev/；管理员请用 #/apps');

  const routes = [
    view(calls.centerSession, {}, async (ctx, asOf) => ({
      ...sessionView(await identities.reviewerIdentity(ctx), await developer(ctx), asOf),
      ...market,
    })),
    view(calls.centerOverview, { caller: reviewer }, async () => ({
      ...market,
      ...(await centerOverview(dataRoot, environments)),
    })),
    view(calls.centerApps, admin, ({ query }) => centerApps(dataRoot, environments, query)),
    view(calls.centerApp, admin, async ({ params }) => ({
      ...market,
      ...(await centerApp(dataRoot, environments, params.appId)),
    })),
    view(calls.centerBlockers, admin, ({ params }) => appBlockers(dataRoot, environments, params.appId)),
    view(calls.myApps, { caller: myAppsOwner }, ({ caller }) => myApps(dataRoot, environments, caller)),
    view(calls.myApp, { caller: myAppOwner }, async ({ params, caller }) => ({
      ...market,
      ...(await myApp(dataRoot, environments, caller, params.appId)),
    })),
    view(calls.centerEnvs, admin, () => centerEnvs(environments)),
    view(calls.centerEnv, admin, ({ params }, asOf) => centerEnv(dataRoot, environments, params.envId, asOf)),
    view(calls.reviewDetail, { caller: reviewer }, ({ params }) =>
      reviewDetail(dataRoot, params.appId, params.version),
    ),
    route('POST', `${CENTER}/listings/reconcile`, admin, async () => {
      // Taken before the work starts, so both outcomes below carry the time at which it began.
      const asOf = new Date().toISOString();
      try {
        return { asOf, ...(await following.reconcileListings({ reason: 'manual_api' })) };
      } catch (error) {
        // A failure is answered as data with ok false and a described error, not thrown, so
        // callers have to look at ok.
        return { ok: false, asOf, error: describeError(error) };
      }
    }),
    route('*', /^\/market\/api\/v1\/center\/(?<rest>.*)$/, { body: 'stream' }, ({ req, params }) => {
      // The views take GET and HEAD, so a POST to one of their paths ends up here as well and is
      // told that the centre is read-only. What is left after this check is a path that nobody
      // knows.
      if (req.method !== 'GET' && req.method !== 'HEAD')
        throw new Refusal('method_not_allowed', '应用中心除「校准可见版本」外均为只读（仅 GET）');
      throw new Refusal('not_found', `未映射的应用中心接口：${CENTER}/${params.rest}`);
    }),
  ];
  // These headers go on the whole group through its envelope, so the answers, which depend on who
  // is asking, aren't stored by caches.
  const headers = { ...replyHeaders(corsOrigin), 'cache-control': 'no-store' };
  return routeGroup({ envelope: { ...serviceForm(corsOrigin), headers } }, routes);
}

/** A view says when it began to look. */
function view<Sent, View extends object, Caller>(
  call: Call<Sent, Viewed<View>>,
  options: RouteOptions<Caller>,
  look: (ctx: CallContext<Sent, Awaited<Caller>>, asOf: string) => Promise<NoInfer<View>>,
): RouteSpec {
  const answering = serve(call, options, async (ctx) => {
    // The time is taken before looking, so data that changes during the look is newer than asOf
    // says, not older. It goes to look as well, so a view can reckon with the same moment.
    const asOf = new Date().toISOString();
    try {
      return { asOf, ...(await look(ctx, asOf)) };
    } catch (error) {
      // A refusal is meant for the client and keeps its code. Other errors are written to the log,
      // and the client learns just that something failed.
      if (error instanceof Refusal) throw error;
      console.error('[market] center 接口异常:', error);
      throw new Refusal('center_internal_error', '应用中心聚合异常（详情见服务端日志）');
    }
  });
  // Widens the method of the served call, so that HEAD reaches the views too and not the
  // catch-all.
  return { ...answering, method: 'GET|HEAD' };
}
