import http, { type IncomingMessage, type OutgoingHttpHeaders, type ServerResponse } from 'node:http';
import https from 'node:https';
import type { Socket } from 'node:net';
import { transportCode } from '#common';
import { FROM_AN_APP } from '#contracts/app-pages';
import { ENVIRONMENT_WORK_MS, isEnvironmentWork } from '#contracts/environment-work';
import { endToEnd, forwardRequest, type ProxyOptions, proxyRequest, replyJson } from '#server';
import { isUser } from './asker.ts';
import { MARKET_COOKIES, othersCookies, targetAt, withOwner, withoutCookies } from './hop.ts';
import { type CachedReply, createReplyCache, freshFor, MAX_STALE_MS } from './reply-cache.ts';

/** A service whose paths are reached through the page server. */
export interface Upstream {
  /** First part of its paths, such as `/data`. */
  prefix: string;
  /** Where it is now; only scheme, host and port count. */
  base(): string;
  /** Headers that the pages themselves never hold. Empty ones are left out. */
  credentials?(): Promise<Record<string, string>>;
  /** What to do when it can't be reached. */
  hint(): string;
  cached?: boolean;
  /** Paths that are not answered under this address: the browser is sent to the service itself. */
  elsewhere?: RegExp;
}

const SILENCE_MS = 15_000;
/** An idle line may be dead after a sleep or in another network, and the next page would wait for it in vain. */
const IDLE_MS = 5000;

/** Connections that are kept for reuse. */
function connections() {
  // agents of one's own know no proxy unless told; the platform's go by this variable
  const proxyEnv = process.env.NODE_USE_ENV_PROXY === '1' ? process.env : undefined;
  const kept = { keepAlive: true, maxSockets: 32, maxFreeSockets: 8, proxyEnv };
  const agents = { 'http:': new http.Agent(kept), 'https:': new https.Agent(kept) };
  for (const agent of Object.values(agents)) {
    const keep = agent.keepSocketAlive;
    agent.keepSocketAlive = (socket: Socket) => {
      const isKept = keep.call(agent, socket);
      socket.setTimeout(IDLE_MS); // the agent's own `timeout` would also cut short how long connecting may take
      return isKept;
    };
  }
  return agents;
}

export function forwardTo(upstream: Upstream) {
  const cache = createReplyCache();
  const agents = connections();
  return async (req: IncomingMessage, res: ServerResponse, asked: URL): Promise<void> => {
    const base = upstream.base();
    const target = targetAt(base, asked);
    if (!target) return replyJson(res, 400, { code: 400, message: 'bad upstream url' });
    if (upstream.elsewhere?.test(target.pathname)) return void res.writeHead(302, { location: target.href }).end();
    const byUser = isUser(req);
    const isMarket = upstream.prefix === '/market';
    const options: ProxyOptions = {
      headers: {
        'x-forwarded-host': req.headers.host ?? '',
        'x-forwarded-proto': 'http',
        cookie: byUser ? withoutCookies(req, isMarket ? othersCookies(req, target) : MARKET_COOKIES) : null,
        'x-user-email': null, // the gateway says who is signed in, never a page
        ...(byUser && (await credentialsOf(upstream))),
      },
      addBack: (own) => ({
        ...withOwner(req, own, target, byUser && isMarket),
        ...(target.pathname.startsWith('/env/apps/') && FROM_AN_APP),
      }),
      holdBack: byUser ? [] : ['set-cookie'], // no website signs the user in as somebody else
      agent: agents[target.protocol as keyof typeof agents],
      timeoutMs: isEnvironmentWork(req.method, target.pathname) ? ENVIRONMENT_WORK_MS.client : SILENCE_MS,
    };
    const fresh = upstream.cached && req.method === 'GET' ? freshFor(target.pathname) : 0;
    if (fresh === 0) {
      const fault = await proxyRequest(req, res, target, options);
      if (fault) unreachable(res, upstream, base, fault);
      return;
    }
    const key = `${target.href} ${req.headers['accept-encoding'] ?? ''}`; // a packed reply is for those alone who take it
    const known = cache.get(key);
    if (known && Date.now() - known.at < fresh) return replay(res, known, 'hit');
    try {
      const reply = await forwardRequest(req, res, target, options);
      const body = Buffer.concat(await Array.fromAsync(reply as AsyncIterable<Buffer>));
      const status = reply.statusCode ?? 502;
      const headers = endToEnd(reply.headers);
      if (status === 200) cache.put(key, { at: Date.now(), headers, body });
      res.writeHead(status, { ...headers, 'x-davudov-cache': 'miss' }).end(body);
    } catch (error) {
      if (known && Date.now() - known.at < MAX_STALE_MS) replay(res, known, 'stale');
      else unreachable(res, upstream, base, transportCode(error));
    }
  };
}

async function credentialsOf(upstream: Upstream): Promise<Record<string, string>> {
  const credentials = Object.entries((await upstream.credentials?.()) ?? {});
  return Object.fromEntries(credentials.filter(([, value]) => value));
}

function replay(res: ServerResponse, known: CachedReply, mark: 'hit' | 'stale'): void {
  const headers: OutgoingHttpHeaders = { ...known.headers, 'x-davudov-cache': mark };
  delete headers['set-cookie']; // a login belongs to the one visit that it answered
  res.writeHead(200, headers).end(known.body);
}

function unreachable(res: ServerResponse, upstream: Upstream, base: string, fault: string): void {
  const reason = fault === 'timeout' ? 'upstream timeout' : fault;
  const message = `${upstream.prefix} 上游不可达：${base}（${reason}）。${upstream.hint()}`;
  replyJson(res, 502, { code: 502, message });
}
