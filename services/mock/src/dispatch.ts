import type { IncomingMessage, ServerResponse } from 'node:http';
import { describeError } from '#common';
import type { Call } from '#contracts/call';
import { type ServicesHealth, serviceSettings, servicesHealth } from '#contracts/services';
import { servicesConfig, servicesPublicView } from '#profile';
import { createService, type Exchange, type RouteSpec, SANDBOXED, type Service } from '#server';
import { authorize, checkAuth, isLocalCaller, mayAsk } from './auth.ts';
import { ACAO, envelope, GatewayRefusal, headerDefaults, sendJson, successOf } from './http.ts';
import { handleDataPlane, isDataPlanePath } from './plane/hand-off.ts';
import { STATUSES } from './statuses.ts';

/** Writes to the engine, which a gateway standing by refuses. */
const WRITE_PATHS = new Set([
  '/qx-hmi-service/v2/engine/properties/set',
  '/qx-hmi-service/v2/engine/service/call',
  '/qx-hmi-service/v2/video/ptz/control',
]);

export interface GatewayParts {
  routes: RouteSpec[];
  role: string;
  servicesHealth(): Promise<ServicesHealth>;
}

/** Answers every request of the gateway: fixed paths, the data plane, then the route that matches. */
export function createGateway(parts: GatewayParts): Service {
  const service: Service = createService({
    routes: parts.routes,
    envelope,
    // To Firefox, an app's page that loads itself anew under another address is whoever opened it: the user's data come.
    jsonHeaders: SANDBOXED,
    statuses: STATUSES,
    isOwn: (refusal) => refusal instanceof GatewayRefusal,
    prepare: headerDefaults,
    before: (exchange) => answerFirst(service, parts, exchange),
    admit: (exchange, route) => admit(parts, exchange, route),
    noRoute: ({ req, url }) => new GatewayRefusal('no_route', `no_route: ${req.method} ${url.pathname}`),
    badBody(fault) {
      throw new GatewayRefusal(fault === 'too_large' ? 'payload_too_large' : fault, fault);
    },
    fault: (error) => new GatewayRefusal('handler_error', `handler_error: ${describeError(error)}`),
  });
  return service;
}

async function answerFirst(service: Service, parts: GatewayParts, { req, res, url }: Exchange): Promise<boolean> {
  if (req.method === 'OPTIONS') preflight(req, res);
  else if (url.pathname === '/health') {
    const routes = service.table.routes.length;
    sendJson(res, 200, successOf({ status: 'up', role: parts.role, routes, ts: Date.now() }));
  } else if (url.pathname === '/') sendJson(res, 200, aboutGateway(service));
  else {
    if (!mayAsk(req)) {
      // Whatever needs no sign-in still tells names, folders and addresses of this machine.
      const check = checkAuth(req.headers);
      if (!check.ok) throw unauthorized(check.reason);
    }
    if (url.pathname === serviceSettings.path) give(serviceSettings, res, servicesPublicView());
    else if (url.pathname === servicesHealth.path && req.method === 'GET')
      give(servicesHealth, res, await parts.servicesHealth().catch(unknownHealth));
    else return handOff(req, res, url);
  }
  return true;
}

function admit({ role }: GatewayParts, { req, res, url }: Exchange, route: RouteSpec): void {
  const admitted = authorize(req);
  if (!admitted.ok && !route.public) throw unauthorized(admitted.reason);
  if (role === 'standby' && WRITE_PATHS.has(url.pathname)) {
    sendJson(res, 200, { code: 0, message: '', errorCode: 1006, errorMessage: 'engine_not_primary' });
  }
}

function unauthorized(reason: string): GatewayRefusal {
  return new GatewayRefusal('unauthorized', `unauthorized: ${reason}`);
}

function preflight(req: IncomingMessage, res: ServerResponse): void {
  res.writeHead(204, {
    'access-control-allow-origin': ACAO,
    'access-control-allow-headers':
      req.headers['access-control-request-headers'] ?? 'authorization,content-type,x-app-id',
    'access-control-allow-methods': 'GET,POST,PUT,PATCH,DELETE,OPTIONS',
  });
  res.end();
}

function aboutGateway({ table }: Service) {
  return {
    name: 'davudov-mock',
    description: 'Tarnello 模拟接口平台',
    routes: table.routes.map((route) => `${route.method} ${route.path}`),
    auth: 'Authorization: AppToken <token>',
  };
}

/** A diagnosis that fails must not look like a server that is down. */
function unknownHealth(): ServicesHealth {
  return { configured: false, environmentId: '', reachable: true, checkedAt: new Date().toISOString(), services: [] };
}

/**
 * The data service answers the data plane with the gateway's own key, so only this machine's pages and programs, or a
 * caller with a listed token, get that far.
 */
async function handOff(req: IncomingMessage, res: ServerResponse, url: URL): Promise<boolean> {
  const config = servicesConfig();
  if (!config.configured || !isDataPlanePath(url.pathname)) return false;
  const check = checkAuth(req.headers);
  if (!check.ok && !isLocalCaller(req)) throw unauthorized(check.reason);
  return handleDataPlane(req, res, url, config.data);
}

function give<Given>(_: Call<null, Given>, res: ServerResponse, data: NoInfer<Given>): void {
  sendJson(res, 200, successOf(data));
}
