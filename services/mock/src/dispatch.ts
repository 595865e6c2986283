import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import {
  describeError,
  isForeignPage,
  isOwnMachine,
  type RouteError,
  type RouteSpec,
  type RouteTable,
  readJsonBody,
} from '#common';
import type { ServicesHealth } from '#contracts/services';
import { servicesConfig, servicesPublicView } from '#runtime';
import { authorize, checkAuth, loopbackAllowed } from './auth.ts';
import { ACAO, finishRawRoute, headerDefaults, sendPlain, successOf } from './http.ts';
import { handleDataPlane, isDataPlanePath } from './plane/hand-off.ts';

/** Writes to the engine, which a gateway standing by refuses. */
const WRITE_PATHS = new Set([
  '/qx-hmi-service/v2/engine/properties/set',
  '/qx-hmi-service/v2/engine/service/call',
  '/qx-hmi-service/v2/video/ptz/control',
]);
const WITH_BODY = new Set(['POST', 'PUT', 'PATCH']);

export interface GatewayParts {
  table: RouteTable;
  role: string;
  servicesHealth(): Promise<ServicesHealth>;
}

/** Answers every request of the gateway: fixed paths, the data plane, then the route that matches. */
export function createDispatcher(gateway: GatewayParts): RequestListener {
  return (req, res) => {
    res.on('error', () => {}); // a caller that went away is no fault
    dispatch(gateway, req, res).catch((error) => failLate(res, error));
  };
}

async function dispatch(gateway: GatewayParts, req: IncomingMessage, res: ServerResponse): Promise<void> {
  headerDefaults(res);
  const url = URL.parse(req.url ?? '/', `http://${req.headers.host || 'localhost'}`);
  if (!url) return fail(res, 400, 'invalid_request');
  if (req.method === 'OPTIONS') return preflight(req, res);
  if (answerAnybody(gateway, res, url.pathname)) return;
  if (isForeignPage(req)) {
    // Whatever needs no sign-in still tells names, folders and addresses of this machine.
    const check = checkAuth(req.headers);
    if (!check.ok) return fail(res, 401, `unauthorized: ${check.reason}`);
  }
  if (await answerFixedPath(gateway, req, res, url.pathname)) return;
  if (await handOff(req, res, url)) return;

  const query = Object.fromEntries(url.searchParams);
  const match = gateway.table.find(req, url.pathname, query);
  if (!match) return fail(res, 404, `no_route: ${req.method} ${url.pathname}`);
  const admitted = authorize(req);
  if (!admitted.ok && !match.route.public) return fail(res, 401, `unauthorized: ${admitted.reason}`);
  if (gateway.role === 'standby' && WRITE_PATHS.has(url.pathname)) {
    return sendPlain(res, 200, { code: 0, message: '', errorCode: 1006, errorMessage: 'engine_not_primary' });
  }
  const body = WITH_BODY.has(req.method ?? '') ? await readJsonBody(req) : { ok: true as const, value: {} };
  if (!body.ok) return fail(res, 400, 'invalid_json');
  await answerRoute(match.route, res, () =>
    match.route.handle({ req, res, body: body.value, query, params: match.params }),
  );
}

async function answerRoute(route: RouteSpec, res: ServerResponse, handle: () => unknown): Promise<void> {
  const result = await handle();
  if (route.raw) finishRawRoute(route, res);
  else if (isRefusal(result)) refuse(res, result.__error);
  else ok(res, result);
}

function isRefusal(result: unknown): result is RouteError {
  return Boolean(result && typeof result === 'object' && '__error' in result && result.__error);
}

/** The platform's own convention: the call came through (`code` 0), and `errorCode` says why it was refused. */
function refuse(res: ServerResponse, { code, message, reason, detail }: RouteError['__error']): void {
  sendPlain(res, code >= 4000 ? 403 : 200, {
    code: 0,
    message,
    errorCode: code,
    errorMessage: message,
    ...(reason ? { reason } : {}),
    ...(detail ? { detail } : {}),
  });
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

function answerAnybody({ table, role }: GatewayParts, res: ServerResponse, pathname: string): boolean {
  if (pathname === '/health') ok(res, { status: 'up', role, routes: table.routes.length, ts: Date.now() });
  else if (pathname === '/') sendPlain(res, 200, aboutGateway(table));
  else return false;
  return true;
}

async function answerFixedPath(
  gateway: GatewayParts,
  req: IncomingMessage,
  res: ServerResponse,
  pathname: string,
): Promise<boolean> {
  if (pathname === '/services') ok(res, servicesPublicView());
  else if (pathname === '/services/health' && req.method === 'GET') {
    res.setHeader('cache-control', 'no-store');
    ok(res, await gateway.servicesHealth().catch(unknownHealth));
  } else return false;
  return true;
}

function aboutGateway(table: RouteTable) {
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
  if (!check.ok && !(loopbackAllowed() && isOwnMachine(req))) {
    fail(res, 401, `unauthorized: ${check.reason}`);
    return true;
  }
  return handleDataPlane(req, res, url, config.data);
}

function failLate(res: ServerResponse, error: unknown): void {
  if (!res.headersSent) fail(res, 500, `handler_error: ${describeError(error)}`);
  else if (!res.writableEnded) res.destroy();
}

function ok(res: ServerResponse, data: unknown): void {
  sendPlain(res, 200, successOf(data));
}

function fail(res: ServerResponse, status: number, message: string): void {
  sendPlain(res, status, { code: status, message });
}
