/*
 * Lets people with the right role reach the data asset service and the release service through the
 * market's own origin. Small factories make the routes for a door: HTML pages, small calls,
 * streamed files and a closing refusal. The open routes first ask the back office who is calling,
 * then check that the service has an address, and then relay with the market's service token. The
 * releases' upload has its own route, because its size limit comes from the settings and its body
 * is streamed.
 */
import { cutPoints, headerText, Refusal } from '#common';
import { answer, BodyTooLarge, type RouteContext, type RouteSpec, redirect, requestedUrl, route } from '#server';
import type { Parts } from '../../parts.ts';
import type { Operator } from '../../people/back-office.ts';
import { serviceTokenHeaders } from '../../settings.ts';
import { type Door, dataDoor, releaseDoor } from './doors.ts';
import { injectMarketSso } from './market-sso.ts';
import {
  fetchPage,
  passOn,
  relayStream,
  relayWhole,
  requireBase,
  requireMethod,
  smallBody,
  unsupported,
} from './upstream.ts';

/**
 * Covers a small call as a whole, the reading of its reply included. Downloads and uploads go
 * through `relayStream`, which has its own limit.
 */
const CALL_MS = 30_000;
const PAGE = {
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  'x-content-type-options': 'nosniff',
};

/** What a release brings with it, beside its bytes. */
const UPLOAD_HEADERS = [
  'content-type',
  'content-length',
  'x-release-platform',
  'x-release-filename',
  'x-release-meta',
  'x-release-overwrite',
  'x-release-signature',
];

/**
 * Text for the refusal in `closed` and nothing more: the patterns in the route list decide what is
 * open, so a change there has to be repeated here by hand.
 */
const OPEN_PATHS = {
  data: '/data/admin/、/data/admin/login、/data/v1/*、/market/data-admin/v1/*',
  release: '/release/、/release/console/、/release/api/*、/release/assets/*、/release/dl/*',
};

/**
 * The ways to the data asset service and the release service, for whoever has the right to work there. Both take a
 * request from here for their administrator's, so only these paths are open.
 */
export function serviceDoors({ settings, backOffice }: Parts): RouteSpec[] {
  const data = dataDoor(settings);
  const release = releaseDoor(settings);

  // `signIn` is where somebody signed out is sent, the door's own address unless the route names
  // another, as `/release/` does to be returned to afterwards.
  const page = (door: Door, address: RegExp, path: string, signIn = door.signIn) =>
    route('*', address, { body: 'none' }, async (ctx) => {
      // The route takes every method so that a wrong one, HEAD included, is refused as such here
      // and doesn't reach the closing route's `not_found`.
      if (ctx.req.method !== 'GET') throw unsupported(ctx.req.method);
      const operator = await backOffice.serviceIdentity(ctx, door.name);
      // This test must precede the next: both failures are strings, and somebody signed out would
      // otherwise get the 403 page.
      if (operator === 'login_required') return redirect(signIn);
      if (typeof operator === 'string') return door.forbidden();
      requireBase(door);
      const { status, text, type } = await fetchPage(door, path);
      // Errors and other types keep their own status and type and get no script: a 404 or a JSON
      // reply goes on as text.
      if (status !== 200 || !/text\/html/i.test(type))
        return answer({ status, headers: { 'content-type': type, 'cache-control': 'no-store' }, body: text });
      return answer({ headers: PAGE, body: door === data ? injectMarketSso(text) : text });
    });

  /** Who may call, settled before any byte of the body is read. */
  const caller = (door: Door) => async (ctx: RouteContext) => {
    const operator = await backOffice.serviceIdentity(ctx, door.name);
    if (operator === 'login_required')
      throw new Refusal(operator, '请先登录应用市场账号（/market/user/）或控制台（/market/console/）');
    if (typeof operator === 'string') throw new Refusal(operator, door.noRight);
    // Comes after the rights, so that an unset address is reported just to those who may work
    // there.
    requireBase(door);
    return operator;
  };

  const calls = (door: Door, address: RegExp) => {
    const admitted = caller(door);
    return route(
      '*',
      address,
      {
        body: 'stream',
        // The method is checked first, so an unsupported one is refused without looking up the
        // account.
        caller(ctx) {
          requireMethod(ctx.req.method);
          return admitted(ctx);
        },
      },
      async (ctx) => {
        // The actor's headers are spread last and win over a token header of the same name. For
        // the release service the condition is false, and spreading false adds nothing.
        const headers = { ...serviceTokenHeaders(door), ...(door === data && serviceActorHeaders(door, ctx.caller)) };
        const body = await smallBody(ctx.req);
        return passOn(await relayWhole(ctx, door, upstreamPath(ctx), { body, headers, limitMs: CALL_MS }));
      },
    );
  };

  const files = (door: Door, address: RegExp) =>
    route('GET', address, { raw: true, caller: caller(door) }, (ctx) =>
      relayStream(ctx, door, upstreamPath(ctx), { pass: [] }),
    );

  // Needs no sign-in. The patterns end in a slash or the end of the path, so `/data/x` is caught
  // and `/database` is not.
  const closed = ({ name }: Door, address: RegExp) =>
    route('*', address, { body: 'none' }, ({ req }) => {
      const asked = `${req.method} ${requestedUrl(req)!.pathname}`;
      throw new Refusal('not_found', `该路径不在同源代理白名单：${asked}（只开放 ${OPEN_PATHS[name]}）`);
    });

  // Narrow patterns stand before wide ones, for the closing patterns also match the open
  // addresses. An export fits the pattern of the small calls too and must come before it, or it
  // would be collected whole under their time limit. `/data/v1/` alone is kept out of the calls by
  // the lookahead and ends at the closing route.
  return [
    page(data, /^\/data\/admin\/?$/, '/data/admin/'),
    files(data, /^\/(market\/data-admin|data)\/v1\/.+\/export$/),
    calls(data, /^\/(market\/data-admin|data)\/v1\/(?!\/?$)/),
    closed(data, /^\/(market\/data-admin|data)(\/|$)/),
    page(release, /^\/release\/?$/, '/release/', '/market/user/?redirect=%2Frelease%2F'),
    page(release, /^\/release\/console\/?$/, '/release/console/'),
    route(
      'PUT',
      /^\/release\/api\/v1\/admin\/releases\/[^/]+$/,
      { raw: true, body: 'stream', caller: caller(release) },
      async (ctx) => {
        const { maxUpload: maxBody } = settings.release;
        const message = `发布包超过上限 ${maxBody} 字节（MARKET_RELEASE_MAX_UPLOAD）`;
        const tooLarge = new Refusal('payload_too_large', message);
        // Without a length header the number is NaN, which is not greater than the limit; such an
        // upload goes on, and `maxBody` applies while it streams.
        if (Number(ctx.req.headers['content-length']) > maxBody) throw tooLarge; // said at once, not after minutes
        try {
          await relayStream(ctx, release, upstreamPath(ctx), { pass: UPLOAD_HEADERS, maxBody });
        } catch (error) {
          throw error instanceof BodyTooLarge ? tooLarge : error;
        }
      },
    ),
    calls(release, /^\/release\/(api|assets)\/./),
    files(release, /^\/release\/dl\/./),
    closed(release, /^\/release(\/|$)/),
  ];
}

/** Below the service's own address; the data service's workbench asks under a path of the market's. */
function upstreamPath({ req }: RouteContext): string {
  const { pathname, search } = requestedUrl(req)!;
  // `/market/data-admin/v1/items?n=1` becomes `/data/v1/items?n=1`; paths under `/data/` and
  // `/release/` stay as they are.
  return pathname.replace(/^\/market\/data-admin\//, '/data/') + search;
}

/** The data service notes who has decided; its connector routes expect the token under a second name. */
function serviceActorHeaders({ token }: Door, { user, actor }: Operator): Record<string, string> {
  // Empty values fall through to the next, and with none left the header is omitted.
  // `x-user-email` can therefore carry a username.
  const name = cutPoints(user?.username || user?.email || actor, 120);
  return {
    ...(token && { 'x-data-admin-token': headerText(token) }),
    ...(name && { 'x-user-email': headerText(name) }),
  };
}
