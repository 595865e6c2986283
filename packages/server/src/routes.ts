import type { IncomingMessage, ServerResponse } from 'node:http';
import { unescaped } from '#common';
import type { Call, NamesOf, Unchecked } from '#contracts/call';
import type { Answer, Envelope } from './envelope.ts';

/** What a route handler receives. */
export interface RouteContext<Caller = unknown> {
  req: IncomingMessage;
  res: ServerResponse;
  /** As the route wants it: the parsed JSON, the bytes, or an empty record where it takes none. */
  // biome-ignore lint/suspicious/noExplicitAny: a body is anything until its route has checked it
  body: any;
  /** When a name is given twice, its last value. */
  query: Record<string, string>;
  params: Record<string, string>;
  /** What the route's `caller` found out. */
  caller: Caller;
}

/** What a handler of the platform's own interfaces returns in place of data when it refuses. */
export interface RouteError {
  __error: { code: number; message: string; reason?: string; detail?: unknown };
}

export interface RouteMatchContext {
  req: IncomingMessage;
  pathname: string;
  query: Record<string, string>;
  params: Record<string, string>;
}

/** `stream`: the handler reads the request itself, piece by piece. */
export type BodyKind = 'json' | 'bytes' | 'stream' | 'none';

/** One route of a route module. */
export interface RouteSpec {
  /** One method, several as `GET|HEAD`, or `*` for any. */
  method: string;
  /**
   * Segments, where `:name` takes one whole segment and a last `*name` all that is left, escapes untouched; or an
   * expression tested against the whole path, whose named groups become parameters.
   */
  path: string | RegExp;
  /** Gives the data of the reply, or an `answer` where it is more than that, or throws a `Refusal`. */
  handle(ctx: RouteContext): unknown;
  /** How the body is read: `json` for POST, PUT and PATCH unless it says otherwise, and nothing for the others. */
  body?: BodyKind;
  /** Most bytes of a body; 1 MiB when not given. */
  limit?: number;
  /** Who asks. Throws a `Refusal` for whoever may not; runs before the body is read. */
  caller?(ctx: RouteContext): unknown;
  /** Where its replies differ from the service's: their form, and the status of a reason. */
  envelope?: Envelope;
  statuses?: Record<string, number>;
  /** Larger values are tried first; equal ones in the order of discovery. */
  priority?: number;
  /** Skips request authorization. */
  public?: boolean;
  /** The handler writes the reply itself. */
  raw?: boolean;
  /** With `raw`: the handler also ends the reply itself, when its stream is over. */
  stream?: boolean;
  /** A route whose predicate answers false is passed over for this request. */
  when?(match: RouteMatchContext): boolean;
}

export type RouteOptions<Caller = unknown> = Partial<Omit<RouteSpec, 'method' | 'path' | 'handle' | 'caller'>> & {
  caller?(ctx: RouteContext): Caller | Promise<Caller>;
};

/** A route. What `caller` finds out reaches the handler with its type. */
export function route<Caller = unknown>(
  method: string,
  path: string | RegExp,
  options: RouteOptions<Caller>,
  handle: (ctx: RouteContext<Awaited<Caller>>) => unknown,
): RouteSpec {
  return { method, path, ...options, handle: handle as RouteSpec['handle'] };
}

/**
 * Answers a declared call. What is given has the type that whoever asks relies on; what was sent has the declared names,
 * and values that have to be checked.
 */
export function serve<Sent, Given, Caller = unknown>(
  { method, path }: Call<Sent, Given>,
  options: RouteOptions<Caller>,
  handle: (ctx: CallContext<Sent, Awaited<Caller>>) => Reply<NoInfer<Given>>,
): RouteSpec {
  return route(method, path, options, handle as (ctx: RouteContext<Awaited<Caller>>) => unknown);
}

/** At once or later, and with a status of its own where need be. */
type Reply<Data> = Outcome<Data> | Promise<Outcome<Data>>;
type Outcome<Data> = Data | Answer<Data> | RouteError;

/** What the handler of a declared call receives. */
export interface CallContext<Sent, Caller> extends Omit<RouteContext<Caller>, 'body' | 'query' | 'params'> {
  body: Unchecked<Sent> | null | undefined;
  query: { [Name in NamesOf<Sent>]?: string };
  /** The router has found every value that the path names. */
  // biome-ignore lint/suspicious/noExplicitAny: each is a text
  params: Record<string, any>;
}

/** Routes of one kind, with what they share unless they say otherwise: their form, say, or that they are public. */
export function routeGroup(shared: RouteOptions, routes: RouteSpec[]): RouteSpec[] {
  return routes.map((route) => ({ ...shared, ...route }));
}

interface RouteMatch {
  route: RouteSpec;
  params: Record<string, string>;
}

export interface RouteTable {
  routes: RouteSpec[];
  find(req: IncomingMessage, pathname: string, query: Record<string, string>): RouteMatch | null;
  /** The methods that a path answers. */
  methodsOf(pathname: string): string[];
}

export function isRoute(value: unknown): value is RouteSpec {
  const route = value as RouteSpec | null;
  return Boolean(
    route && typeof route === 'object' && route.method && route.path && typeof route.handle === 'function',
  );
}

export function buildRouteTable(routes: RouteSpec[]): RouteTable {
  const table = routes
    .map((route) => ({ route, methods: methodsIn(route), match: pathMatcher(route.path) }))
    .sort((a, b) => (b.route.priority ?? 0) - (a.route.priority ?? 0));
  return {
    routes: table.map((entry) => entry.route),
    find(req, pathname, query) {
      for (const { route, methods, match } of table) {
        if (methods && !methods.includes(req.method ?? '')) continue;
        const params = match(pathname);
        if (params && (typeof route.when !== 'function' || route.when({ req, pathname, query, params }))) {
          return { route, params };
        }
      }
      return null;
    },
    methodsOf: (pathname) => [
      ...new Set(table.filter(({ match }) => match(pathname)).flatMap(({ methods }) => methods ?? ['*'])),
    ],
  };
}

function methodsIn({ method }: RouteSpec): string[] | null {
  return method === '*' ? null : method.split('|');
}

/** Matching is exact: letter case and a trailing slash matter. A damaged percent escape matches nothing. */
export function pathMatcher(path: string | RegExp): (pathname: string) => Record<string, string> | null {
  if (path instanceof RegExp) return (pathname) => decodeAll(path.exec(pathname));
  const segments = path.split('/');
  if (!/\/[:*]/.test(path)) return (pathname) => (pathname === path ? {} : null);
  const tail = segments.at(-1)!.startsWith('*') ? segments.pop()!.slice(1) : null;
  return (pathname) => {
    const given = pathname.split('/');
    if (tail === null ? given.length !== segments.length : given.length <= segments.length) return null;
    const params: Record<string, string> = {};
    for (let i = 0; i < segments.length; i++) {
      const segment = segments[i]!;
      if (!segment.startsWith(':')) {
        if (segment !== given[i]) return null;
      } else {
        const value = given[i] ? unescaped(given[i]!) : null;
        if (value === null) return null;
        params[segment.slice(1)] = value;
      }
    }
    if (tail) params[tail] = given.slice(segments.length).join('/');
    return params;
  };
}

function decodeAll(match: RegExpExecArray | null): Record<string, string> | null {
  if (!match) return null;
  const params: Record<string, string> = {};
  for (const [name, text] of Object.entries(match.groups ?? {})) {
    const value = unescaped(text ?? '');
    if (value === null) return null;
    params[name] = value;
  }
  return params;
}
