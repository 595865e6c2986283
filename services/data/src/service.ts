import { cutPoints, unescaped } from '#common';
import { createService, type Exchange, type RouteSpec, type Service } from '#server';
import { entryFor } from './access-log.ts';
import { corsHeaders, EntranceRefusal, entrance, STATUSES, serviceForm } from './entrance.ts';
import type { Gates } from './identity.ts';
import { createParts, type Parts } from './parts.ts';
import { northboundRoutes, ownRoutes } from './routes/index.ts';
import type { Settings } from './settings.ts';

/** The one door to the owner's systems: who calls, what for, and what became of it. */
export function createDataService(settings: Settings): Service & { parts: Parts } {
  const parts = createParts(settings);
  const { gates } = parts;
  const routes = [...northboundRoutes.map((route) => forApps(route, gates)), ...ownRoutes(parts)];
  const service = createService({
    ...entrance,
    routes: routes.map((route) => ({ limit: settings.maxBody, ...route })),
    envelope: serviceForm(settings.allowedOrigins),
    statuses: STATUSES,
    before: (exchange) => {
      if (answerPreflight(exchange, settings)) return true;
      readAddress(exchange);
      return false;
    },
    onReply: (exchange) => record(exchange, parts),
  });
  return { ...service, parts };
}

/** The local gateway, which may serve the same routes, asks for no key; this service does, unless they are public. */
function forApps(route: RouteSpec, { actorOf }: Gates): RouteSpec {
  if (route.public) return route;
  return {
    ...route,
    async caller(ctx) {
      const actor = await actorOf(ctx);
      return route.caller ? route.caller(ctx) : actor;
    },
  };
}

/** In this service's own addresses the first of two values counts, and what can't be read is a fault. */
function readAddress(exchange: Exchange): void {
  const { pathname, searchParams } = exchange.url;
  if (unescaped(pathname) === null) throw new EntranceRefusal('internal', `地址无法解析：${cutPoints(pathname, 200)}`);
  if (!pathname.startsWith('/data/v1/')) return;
  exchange.query = Object.fromEntries([...searchParams].toReversed());
}

function answerPreflight({ req, res }: Exchange, { allowedOrigins }: Settings): boolean {
  if (req.method !== 'OPTIONS') return false;
  res.writeHead(204, corsHeaders(req, allowedOrigins)).end();
  return true;
}

function record(exchange: Exchange, { accessLog, gates, settings }: Parts): void {
  if (exchange.req.method === 'OPTIONS') return;
  const entry = entryFor(exchange, gates, settings.environmentId);
  accessLog.append(entry);
  const { method, path, status, ms, appId } = entry;
  if (settings.quiet && status < 400) return;
  console.log(`[data] ${method} ${path} ${status} ${ms}ms${appId ? ` app=${appId}` : ''}`);
}
