import {
  createServer,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type ServerOptions,
  type ServerResponse,
} from 'node:http';
import type { AddressInfo } from 'node:net';
import { Refusal } from '#common';
import { BodyTooLarge, readBody, readJsonBody } from './bodies.ts';
import { type Envelope, RelayedRefusal } from './envelope.ts';
import { sendIcon } from './icon.ts';
import { replyJson } from './reply.ts';
import { requestedUrl } from './requested-url.ts';
import { headersOf, send } from './result.ts';
import { buildRouteTable, type RouteContext, type RouteSpec, type RouteTable } from './routes.ts';

/** One request on its way through a service. */
export interface Exchange {
  req: IncomingMessage;
  res: ServerResponse;
  /** The address asked for, dot segments resolved. */
  url: URL;
  query: Record<string, string>;
  startedAt: number;
  /** Why it was refused; null when it wasn't. */
  refusal: Refusal | null;
  /** What the route's `caller` found out. */
  caller?: unknown;
}

export interface ServiceOptions {
  routes: RouteSpec[];
  envelope: Envelope;
  /** On every JSON reply, beside what its envelope and its handler give. */
  jsonHeaders?: OutgoingHttpHeaders;
  /** The HTTP status of each reason; 400 for those that are not named. */
  statuses?: Record<string, number>;
  /** Sets the headers that every reply carries, before anything else is decided. */
  prepare?(res: ServerResponse, req: IncomingMessage): void;
  /** Runs before a route is looked for. True when it has answered. */
  before?(exchange: Exchange): boolean | Promise<boolean>;
  /** Decides about a request whose route is known, before its own `caller`: throws a refusal, or answers itself. */
  admit?(exchange: Exchange, route: RouteSpec): void | Promise<void>;
  /** What a request gets that no route matches; `allowed` names the methods that its path does answer. */
  noRoute?(exchange: Exchange, allowed: string[]): Refusal;
  /** What a body gets that can't be used; one that only doesn't parse may be replaced by the value returned. */
  badBody?(fault: 'invalid_json' | 'too_large'): unknown;
  /** What the caller reads of a fault; its words stay in the log unless this tells them. */
  fault?(error: unknown): Refusal;
  /** Whether a refusal has the service's own form and status also where the route has others. */
  isOwn?(refusal: Refusal): boolean;
  /** Told every fault that no feature foresaw; they go to the error output when not given. */
  onFault?(error: unknown, exchange: Exchange | null): void;
  /** Called once the reply is over: for the access log. */
  onReply?(exchange: Exchange): void;
  /** Limits of the platform's server that don't suit: by itself it ends a request that takes five minutes to arrive. */
  server?: Pick<ServerOptions, 'maxHeaderSize' | 'requestTimeout'>;
}

export interface Listening {
  port: number;
  /** Such as `http://127.0.0.1:8091`. */
  url: string;
  /** Ends when all requests have been answered, or the service's patience is over. */
  stop(): Promise<void>;
}

export interface Service {
  table: RouteTable;
  handle(req: IncomingMessage, res: ServerResponse): void;
  /** Fails when the port is taken. */
  listen(place: Place): Promise<Listening>;
}

export interface Place {
  host?: string;
  port: number;
  /** How long requests that are under way may take once the service is told to stop; three seconds when not given. */
  patienceMs?: number;
}

const USUAL_LIMIT = 1 << 20;
const STATUSES: Record<string, number> = {
  invalid_request: 400,
  invalid_json: 400,
  payload_too_large: 413,
  not_found: 404,
  method_not_allowed: 405,
  internal_error: 500,
};

/** What every HTTP service of this system is made of. */
export function createService(options: ServiceOptions): Service {
  const table = buildRouteTable(options.routes);
  const handle = (req: IncomingMessage, res: ServerResponse) => {
    res.on('error', () => {}); // a caller that went away is no fault
    const isLast = !res.shouldKeepAlive;
    if (isLast && hasBody(req)) {
      // the platform would close the connection with the reply, in the middle of what is still being sent
      res.shouldKeepAlive = true;
      res.removeHeader('connection');
    }
    res.on('finish', () => letGoBy(req, isLast));
    void serveRequest(options, table, req, res);
  };
  return { table, handle, listen: (place) => listen(options, handle, place) };
}

function hasBody({ headers }: IncomingMessage): boolean {
  return Number(headers['content-length']) > 0 || headers['transfer-encoding'] !== undefined;
}

const LINGER_MS = 5000;

/**
 * Many read the answer only when they have sent the whole body, which may take minutes. Browsers also read it once they
 * are cut off. `isLast`: the caller wants the connection closed.
 */
function letGoBy(req: IncomingMessage, isLast: boolean): void {
  const end = () => {
    if (isLast) req.socket.destroySoon();
  };
  req.resume();
  if (req.complete) {
    end();
    return;
  }
  const last = setTimeout(() => req.destroy(), LINGER_MS);
  req.on('close', () => {
    clearTimeout(last);
    end();
  });
}

async function serveRequest(
  options: ServiceOptions,
  table: RouteTable,
  req: IncomingMessage,
  res: ServerResponse,
): Promise<void> {
  let exchange: Exchange | null = null;
  let route: RouteSpec | undefined;
  try {
    options.prepare?.(res, req);
    const url = requestedUrl(req);
    if (!url) throw new Refusal('invalid_request', 'invalid_request');
    if (await sendIcon(req, res, url)) return;
    exchange = { req, res, url, query: Object.fromEntries(url.searchParams), startedAt: Date.now(), refusal: null };
    if (await options.before?.(exchange)) return;
    const match = table.find(req, url.pathname, exchange.query);
    if (!match) throw noRoute(options, exchange, table.methodsOf(url.pathname));
    route = match.route;
    await options.admit?.(exchange, route);
    if (res.writableEnded) return;
    await runRoute(options, exchange, route, match.params);
  } catch (error) {
    refuse(options, exchange, res, route, error);
  } finally {
    if (exchange) options.onReply?.(exchange);
  }
}

async function runRoute(
  options: ServiceOptions,
  exchange: Exchange,
  route: RouteSpec,
  params: Record<string, string>,
): Promise<void> {
  const { req, res, query } = exchange;
  const ctx: RouteContext = { req, res, query, params, body: {}, caller: undefined };
  ctx.caller = exchange.caller = await route.caller?.(ctx);
  ctx.body = await bodyFor(options, route, req);
  const result = await route.handle(ctx);
  if (!route.raw) send(res, route.envelope ?? options.envelope, result, options.jsonHeaders);
  else finishRawRoute(route, res);
}

/** Ends a reply that a raw route left open. A stream ends its own: cut off here, it would lose its later events. */
export function finishRawRoute(route: RouteSpec | null | undefined, res: ServerResponse | null | undefined): boolean {
  if (!route || route.stream || !res || res.writableEnded) return false;
  res.end();
  return true;
}

const WITH_JSON = new Set(['POST', 'PUT', 'PATCH']);

async function bodyFor(options: ServiceOptions, route: RouteSpec, req: IncomingMessage): Promise<unknown> {
  const kind = route.body ?? (WITH_JSON.has(req.method ?? '') ? 'json' : 'none');
  const limit = route.limit ?? USUAL_LIMIT;
  if (kind === 'none' || kind === 'stream') return {};
  if (kind === 'bytes') return readBody(req, limit);
  const body = await readJsonBody(req, limit);
  return body.ok ? body.value : badBody(options, body.error);
}

function badBody(options: ServiceOptions, fault: 'invalid_json' | 'too_large'): unknown {
  if (options.badBody) return options.badBody(fault);
  throw fault === 'too_large'
    ? new Refusal('payload_too_large', '请求体过大')
    : new Refusal('invalid_json', '请求体不是合法 JSON');
}

function noRoute(options: ServiceOptions, exchange: Exchange, allowed: string[]): Refusal {
  if (options.noRoute) return options.noRoute(exchange, allowed);
  const { req, res, url } = exchange;
  if (allowed.length === 0) return new Refusal('not_found', `未映射路径：${req.method} ${url.pathname}`);
  res.setHeader('allow', allowed.join(', '));
  return new Refusal('method_not_allowed', `该路径不支持 ${req.method}`);
}

/** The one place where a refusal, or a fault that nobody foresaw, becomes a reply. */
function refuse(
  options: ServiceOptions,
  exchange: Exchange | null,
  res: ServerResponse,
  route: RouteSpec | undefined,
  error: unknown,
): void {
  const refusal = refusalOf(options, exchange, error);
  if (exchange) exchange.refusal = refusal;
  if (res.headersSent) {
    if (!res.writableEnded) res.destroy(); // a reply cut off must not look whole
    return;
  }
  const { reason, message, detail } = refusal;
  const form = options.isOwn?.(refusal) ? undefined : route;
  const own = form?.statuses?.[reason] ?? options.statuses?.[reason] ?? STATUSES[reason] ?? 400;
  const status = refusal instanceof RelayedRefusal ? refusal.status : own;
  const envelope = form?.envelope ?? options.envelope;
  const body = envelope.refusal({ status, reason, message, detail });
  replyJson(res, status, body, { ...options.jsonHeaders, ...headersOf(envelope, res) }, envelope.indent);
}

function refusalOf(options: ServiceOptions, exchange: Exchange | null, error: unknown): Refusal {
  if (error instanceof Refusal) return error;
  if (error instanceof BodyTooLarge) {
    try {
      badBody(options, 'too_large');
    } catch (refusal) {
      if (refusal instanceof Refusal) return refusal;
    }
  }
  if (exchange?.req.errored) return new Refusal('aborted', 'aborted'); // the caller left, which is nobody's fault
  if (options.onFault) options.onFault(error, exchange);
  else console.error(error);
  return options.fault?.(error) ?? new Refusal('internal_error', '服务器内部错误（详情见服务端日志）');
}

/**
 * A proxy in front may send into a connection just as it is closed here, so they stay open for longer than proxies keep
 * them: 75 seconds in all. Clients that go by what they are told leave after the first five.
 */
const IDLE = { keepAliveTimeout: 5000, keepAliveTimeoutBuffer: 70_000 };

async function listen(
  options: ServiceOptions,
  handle: Service['handle'],
  { host = '127.0.0.1', port, patienceMs = 3000 }: Place,
): Promise<Listening> {
  const server = createServer({ ...IDLE, ...options.server }, handle);
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, host, resolve));
  server.on('error', (error) => console.error(error));
  // Who has the last answer may keep the connection for a minute, and nobody waits for that.
  server.on('request', (req, res) => res.on('finish', () => server.listening || letGoBy(req, true)));
  const taken = (server.address() as AddressInfo).port;
  const stop = () =>
    new Promise<void>((resolve) => {
      const last = setTimeout(() => server.closeAllConnections(), patienceMs);
      server.close(() => {
        clearTimeout(last);
        resolve();
      });
      server.closeIdleConnections();
    });
  return { port: taken, url: `http://${host.includes(':') ? `[${host}]` : host}:${taken}`, stop };
}
