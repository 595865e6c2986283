import { Refusal } from '#common';
import { FROM_AN_APP } from '#contracts/app-pages';
import { ENVIRONMENT_WORK_MS, isEnvironmentWork } from '#contracts/environment-work';
import { MARKET_COOKIES, targetAt, withoutCookies } from '#page-server';
import {
  askedHost,
  type ProxyOptions,
  proxyRequest,
  type RouteContext,
  type RouteSpec,
  requestedUrl,
  route,
} from '#server';
import { ACCESS_COOKIE, ACCESS_HEADER, isForeign, type WebAccess } from '../access.ts';
import type { Settings } from '../settings.ts';

/** A service that the pages reach through this one. */
interface Upstream {
  base: string;
  /** What it asks of its callers; the pages never hold it. */
  credentials?: Record<string, string>;
  isMarket?: boolean;
}

const SILENCE_MS = 15_000;

const DATA = /^\/(data|catalog|real)\/|^\/connectors(\/|$)/;
const MARKET = /^\/market(\/|$)/;
const ENVIRONMENTS = /^\/env(\/|$)|^\/apps\/[^/]+\/api(\/|$)/;
const APP_CALL = /^(\/env)?\/apps\/[^/]+\/api(\/|$)/;
const BACK_OFFICE = /^\/env\/(admin|console)(\/|$)/;
const PUBLISHED_APP = /^\/market\/run\//;

/** The ways to the data, market and environment services. */
export function forwards({ data, center, env }: Settings, access: WebAccess): RouteSpec[] {
  const dataService = { base: data.base, credentials: { 'x-data-api-key': data.key } };
  const market = { base: center.base, isMarket: true };
  const environments = { base: env.base, credentials: { 'x-env-token': env.token } };
  const way = (path: RegExp, prefix: string, upstreamOf: (method: string, pathname: string) => Upstream) =>
    route('*', path, { raw: true, body: 'stream' }, (ctx) => forward(ctx, prefix, upstreamOf, access));
  return [
    way(DATA, '/data', () => dataService),
    way(MARKET, '/market', () => market),
    // The environment service knows machines alone. Who may change what there the market knows, and it has the pages.
    way(ENVIRONMENTS, '/env', (method, pathname) => {
      const isRead = method === 'GET' || method === 'HEAD';
      const byPerson = !APP_CALL.test(pathname) && (!isRead || BACK_OFFICE.test(pathname));
      return byPerson && center.base ? market : environments;
    }),
  ];
}

/** Published apps are for everybody who has their address: a sandboxed page asks for its files without cookies. */
export function isPublishedApp(method: string | undefined, pathname: string): boolean {
  return (method === 'GET' || method === 'HEAD') && PUBLISHED_APP.test(pathname);
}

async function forward(
  { req, res }: RouteContext,
  prefix: string,
  upstreamOf: (method: string, pathname: string) => Upstream,
  access: WebAccess,
): Promise<void> {
  const asked = requestedUrl(req)!;
  const upstream = upstreamOf(req.method ?? '', asked.pathname);
  if (!upstream.base) throw new Refusal('upstream_not_configured', `${prefix} 未配置上游`);
  const target = targetAt(upstream.base, asked);
  if (!target) throw new Refusal('bad_url', '上游地址非法');
  const credentials = Object.entries(upstream.credentials ?? {}).filter(([, value]) => value);
  const fault = await proxyRequest(req, res, target, {
    headers: {
      'x-forwarded-host': askedHost(req),
      'x-forwarded-proto': String(req.headers['x-forwarded-proto'] ?? 'http'),
      cookie: withoutCookies(req, [ACCESS_COOKIE, ...(upstream.isMarket ? [] : MARKET_COOKIES)]),
      [ACCESS_HEADER]: null,
      'x-user-email': null, // whom this names the data service believes, and a page could name anybody
      ...(!isForeign(req, access) && Object.fromEntries(credentials)),
    },
    addBack: sandbox(asked.pathname),
    timeoutMs: isEnvironmentWork(req.method, asked.pathname) ? ENVIRONMENT_WORK_MS.client : SILENCE_MS,
  });
  if (!fault) return;
  const reason = fault === 'timeout' ? 'upstream_timeout' : fault;
  throw new Refusal('upstream_unreachable', `${prefix} 上游不可达：${reason}`);
}

/** An app's pages come from this address too, and must not act as the client's own, with its visitor's rights. */
function sandbox(pathname: string): ProxyOptions['addBack'] {
  if (APP_CALL.test(pathname)) return FROM_AN_APP;
  if (!PUBLISHED_APP.test(pathname)) return undefined;
  const policy = 'sandbox allow-scripts allow-forms allow-popups allow-downloads';
  return ({ 'content-security-policy': own }) => ({
    'content-security-policy': own ? `${own}, ${policy}` : policy,
    'access-control-allow-origin': '*',
  });
}
