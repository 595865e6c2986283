/*
 * Serves the market's HTML pages and their assets from the public folder, along with a few
 * redirects and an optional password gate before the console. The order in pageRoutes matters: the
 * gate stands before the console's page and assets, and the narrow asset routes before the broad
 * /center notice.
 */
import fs from 'node:fs';
import path from 'node:path';
import { codeRoot, Refusal, sameSecret } from '#common';
import { answer, type RouteSpec, route, staticFolder } from '#server';
import { replyHeaders } from '../entrance.ts';
import type { Parts } from '../parts.ts';

const PUBLIC = path.join(codeRoot, 'services/market/public');
/**
 * The patterns are anchored at both ends, so /market/console and /market/console/ fit while
 * /market/console/x doesn't. The index needs its slash, as the redirect in pageRoutes sends
 * /market there.
 */
const PAGES: [address: RegExp, file: string][] = [
  [/^\/market\/$/, 'index.html'],
  [/^\/market\/console\/?$/, 'console/index.html'],
  [/^\/market\/dev\/?$/, 'dev/index.html'],
  [/^\/market\/user\/?$/, 'user/index.html'],
  [/^\/market\/enter\/?$/, 'enter/index.html'],
  [/^\/market\/data\/?$/, 'data/index.html'],
];
/**
 * A browser may keep a copy under no-cache but has to ask the server before using it again, so a
 * changed page shows up at the next visit.
 */
const FRESH = { 'cache-control': 'no-cache' };

/** The market's own pages. Each signs in by itself; only the console's may have a gate before it. */
export function pageRoutes({ settings }: Parts): RouteSpec[] {
  const deliver = staticFolder(PUBLIC, { ...replyHeaders(settings.corsOrigin), ...FRESH });
  // The address loses its assets part on the way to disk: /market/console/assets/app.js is read
  // from console/app.js, and /market/assets/app.js from app.js in the public folder itself.
  const files = (address: string, folder: string) =>
    route('GET', `${address}*file`, { raw: true }, ({ req, res, params }) => deliver(req, res, folder + params.file));
  return [
    redirect('*', /^\/(market)?$/, '/market/'),
    consoleGate(settings.consoleBasic),
    ...PAGES.map(([address, file]) => page(address, file)),
    files('/market/console/assets/', 'console/'),
    files('/market/assets/', ''),
    route('GET', '/center/assets/*file', { raw: true }, ({ req, res, params }) =>
      deliver(req, res, `center/${centerFile(params.file!)}`),
    ),
    page(/^\/center(\/|$)/, 'center/retired.html'),
    redirect('GET', /^\/market\/keys\/?$/, '/market/console/#/keys', { 'cache-control': 'no-store' }),
  ];
}

/**
 * Reads the file anew for each request, so an edited page needs no restart. A file that can't be
 * read makes the handler's promise reject.
 */
function page(address: RegExp, file: string): RouteSpec {
  const headers = { 'content-type': 'text/html; charset=utf-8', ...FRESH };
  return route('GET', address, {}, async () =>
    answer({ headers, body: await fs.promises.readFile(path.join(PUBLIC, file)) }),
  );
}

/**
 * The handler writes the 302 and ends the response itself, which is why the route is raw. Headers
 * given by the caller come after location and would replace it if they named it.
 */
function redirect(method: string, address: RegExp, location: string, headers = {}): RouteSpec {
  return route(method, address, { raw: true, body: 'none' }, ({ res }) =>
    res.writeHead(302, { location, ...headers }).end(),
  );
}

/** Turns away whoever doesn't show the name and password that the operator has put before the console's pages. */
function consoleGate(expected: string): RouteSpec {
  const credentials = Buffer.from(expected).toString('base64');
  const headers = {
    'content-type': 'text/plain; charset=utf-8',
    'www-authenticate': 'Basic realm="davudov-market-console", charset="UTF-8"',
  };
  // The pattern has no end anchor, so it covers the console's assets as well as its page, for
  // whatever method.
  return {
    method: '*',
    path: /^\/market\/console/,
    body: 'none',
    // The route fits just when it has to refuse; otherwise the request goes on to the routes
    // behind it. An empty setting switches the gate off. With a:b as the setting, the header must
    // read Basic YTpi, and the scheme's name may be in either case.
    when: ({ req }) =>
      expected !== '' && !sameSecret(req.headers.authorization?.replace(/^Basic\s+/i, ''), credentials),
    handle: () => answer({ status: 401, headers, body: 'Unauthorized' }),
  };
}

const CENTER_TYPES = ['.css', '.js', '.svg', '.png', '.woff2', '.json'];

/** The notice that took the app centre's place still wears its styles. */
function centerFile(name: string): string {
  // An empty name would stand for the folder itself. Otherwise the extension decides, regardless
  // of case: LOGO.PNG passes, while notes.txt is answered as not found.
  if (!name) throw new Refusal('forbidden', '路径越界');
  if (CENTER_TYPES.includes(path.extname(name).toLowerCase())) return name;
  throw new Refusal('not_found', '不允许的资源类型');
}
