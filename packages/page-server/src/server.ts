/*
 * Serves pages over HTTP and passes some requests on to other services. At start it begins to
 * claim a data key and builds one table of path prefixes with their forwarders; each request then
 * goes to the forwarder whose prefix matches, or else to the page handler. Both data prefixes
 * share one object, whose credentials wait for that single claim.
 */
import { createServer, type Server } from 'node:http';
import path from 'node:path';
import { codeRoot, withoutSlash } from '#common';
import { requestedUrl } from '#server';
import { forwardTo, type Upstream } from './forward.ts';
import { servePage } from './pages.ts';
import { claimDataKey, dataBase, dataKey, envBase, envToken, marketBase } from './upstreams.ts';

export interface PageServerOptions {
  port: number;
  host?: string;
  /** The folder with the pages. */
  root?: string;
  /** The gateway's address that is written into the pages. */
  gateway?: string;
}

/** Listens at once; the read-only data key that a fresh installation may claim arrives meanwhile. */
export async function startPageServer(options: PageServerOptions): Promise<Server> {
  const host = options.host ?? (process.env.WEB_HOST || '127.0.0.1');
  const root = options.root ?? path.join(codeRoot, 'apps/web/public');
  const gateway = options.gateway ?? gatewayBase();
  // Not awaited, so a slow data service doesn't hold up listening.
  const claimed = claimDataKey();
  const forwards = upstreams(claimed).map((upstream) => ({ upstream, forward: forwardTo(upstream) }));

  const server = createServer((req, res) => {
    const asked = requestedUrl(req);
    // The slash added on both sides matches whole path segments: `/market` and `/market/x` are
    // found, but `/marketing/` doesn't start with `/market/`.
    const found = asked && forwards.find(({ upstream }) => `${asked.pathname}/`.startsWith(`${upstream.prefix}/`));
    const answer = found ? found.forward(req, res, asked) : servePage(req, res, { root, gateway, asked });
    // Part of the answer may be out already, so the connection is cut instead of sending an error
    // status.
    answer.catch((error) => {
      console.error('[davudov-web]', error);
      res.destroy();
    });
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(options.port, host, resolve));
  // With port 0 the system picks a free one, so the log asks the socket for it.
  const address = server.address();
  const port = address && typeof address === 'object' ? address.port : options.port;
  console.log(`[davudov-web] http://${host}:${port}  (root=${root})`);
  console.log(`[davudov-web] 反代 /market/ → ${marketBase()} · /env/ → ${envBase()}`);
  return server;
}

function gatewayBase(): string {
  const named = withoutSlash(process.env.MOCK_BASE ?? '');
  return named || `http://127.0.0.1:${process.env.MOCK_PORT || 18080}`;
}

function upstreams(claimed: Promise<void>): Upstream[] {
  const data = {
    base: dataBase,
    async credentials() {
      // The key is read only after the claim has settled; read earlier, a claimed one would be
      // missed.
      await claimed;
      return { 'x-data-api-key': dataKey() };
    },
    hint: () => `检查网络能否访问 ${dataBase()}（DATA_BASE 可改）`,
  };
  return [
    {
      prefix: '/market',
      base: marketBase,
      cached: true,
      elsewhere: /^\/market\/run(\/|$)/, // apps that anybody published; here they would be the client's own pages
      hint: () => '检查网络能否访问公有云市场（MARKET_BASE 可改）；本地调试可设 MARKET_BASE=http://127.0.0.1:8091',
    },
    {
      prefix: '/env',
      base: envBase,
      credentials: async () => ({ 'x-env-token': envToken() }),
      hint: () => '先起环境托管：node scripts/run.mjs services/envsvc/src/server.ts（默认 8095）',
    },
    { prefix: '/data', ...data },
    { prefix: '/catalog', ...data },
  ];
}
