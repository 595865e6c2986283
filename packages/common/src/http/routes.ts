import type { IncomingMessage, ServerResponse } from 'node:http';

/** What a route handler receives. */
export interface RouteContext {
  req: IncomingMessage;
  res: ServerResponse;
  /** The parsed JSON body of POST, PUT and PATCH; an empty object for every other method and for an empty body. */
  // biome-ignore lint/suspicious/noExplicitAny: a body is anything until its route has checked it
  body: any;
  query: Record<string, string>;
  params: Record<string, string>;
}

/** What a handler returns in place of data when it refuses. */
export interface RouteError {
  __error: { code: number; message: string; reason?: string; detail?: unknown };
}

export interface RouteMatchContext {
  req: IncomingMessage;
  pathname: string;
  query: Record<string, string>;
  params: Record<string, string>;
}

/** One route of a route module. */
export interface RouteSpec {
  method: string;
  /** Segments, where `:name` takes one whole segment; or an expression tested against the whole path. */
  path: string | RegExp;
  handle(ctx: RouteContext): unknown;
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

export interface RouteMatch {
  route: RouteSpec;
  params: Record<string, string>;
}

export interface RouteTable {
  routes: RouteSpec[];
  find(req: IncomingMessage, pathname: string, query: Record<string, string>): RouteMatch | null;
}

export function isRoute(value: unknown): value is RouteSpec {
  const route = value as RouteSpec | null;
  return Boolean(
    route && typeof route === 'object' && route.method && route.path && typeof route.handle === 'function',
  );
}

export function buildRouteTable(routes: RouteSpec[]): RouteTable {
  const table = routes
    .map((route) => ({ route, match: pathMatcher(route.path) }))
    .sort((a, b) => (b.route.priority ?? 0) - (a.route.priority ?? 0));
  return {
    routes: table.map((entry) => entry.route),
    find(req, pathname, query) {
      for (const { route, match } of table) {
        if (route.method !== req.method) continue;
        const params = match(pathname);
        if (params && (typeof route.when !== 'function' || route.when({ req, pathname, query, params }))) {
          return { route, params };
        }
      }
      return null;
    },
  };
}

/** Matching is exact: letter case and a trailing slash matter. A damaged percent escape matches nothing. */
export function pathMatcher(path: string | RegExp): (pathname: string) => Record<string, string> | null {
  if (path instanceof RegExp) return (pathname) => (pathname.search(path) >= 0 ? {} : null);
  const segments = path.split('/');
  if (!path.includes('/:')) return (pathname) => (pathname === path ? {} : null);
  return (pathname) => {
    const given = pathname.split('/');
    if (given.length !== segments.length) return null;
    const params: Record<string, string> = {};
    for (let i = 0; i < segments.length; i++) {
      const segment = segments[i]!;
      if (!segment.startsWith(':')) {
        if (segment !== given[i]) return null;
      } else {
        if (!given[i]) return null;
        try {
          params[segment.slice(1)] = decodeURIComponent(given[i]!);
        } catch {
          return null;
        }
      }
    }
    return params;
  };
}
