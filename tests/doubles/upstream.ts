import type { IncomingHttpHeaders } from 'node:http';
import type { TestContext } from 'node:test';
import { readBody } from '#server';
import { serve } from '../support.ts';

/**
 * Stands for a service behind an address in the settings: the market, the data service, an update feed, a model
 * vendor, a download server. It knows the routes that a test gives it and answers 404 to everything else.
 *
 *   const market = await startUpstream(t, { 'GET /market/api/v1/data/base-key': { body: { ok: true, key } } });
 *   market.replies['POST /market/api/v1/sso/exchange'] = { status: 400, body: { error: 'expired_code' } };
 */
export interface Upstream {
  url: string;
  /** What each route answers, by method and path without the query; may be changed at any time. */
  replies: Record<string, UpstreamReply | ((request: UpstreamRequest) => UpstreamReply | Promise<UpstreamReply>)>;
  /** Every request so far, oldest first, the unknown ones too. */
  requests: UpstreamRequest[];
}

export interface UpstreamReply {
  /** 200 when absent. */
  status?: number;
  /** A record or list is sent as JSON; text and bytes go as they are. */
  body?: unknown;
  headers?: Record<string, string>;
  /** Never answers. */
  hang?: true;
}

export interface UpstreamRequest {
  method: string;
  path: string;
  query: Record<string, string>;
  headers: IncomingHttpHeaders;
  /** The text as it came. */
  text: string;
  /** The parsed JSON; undefined when the body is none. */
  // biome-ignore lint/suspicious/noExplicitAny: a test states what it expects of the body
  body: any;
}

export async function startUpstream(t: TestContext, replies: Upstream['replies'] = {}): Promise<Upstream> {
  const upstream: Upstream = { url: '', replies, requests: [] };
  upstream.url = await serve(t, async (req, res) => {
    const url = new URL(req.url ?? '/', 'http://upstream');
    const text = (await readBody(req).catch(() => '')).toString();
    const request: UpstreamRequest = {
      method: req.method ?? 'GET',
      path: url.pathname,
      query: Object.fromEntries(url.searchParams),
      headers: req.headers,
      text,
      body: parse(text),
    };
    upstream.requests.push(request);
    const route = `${request.method} ${request.path}`;
    const known = upstream.replies[route] ?? { status: 404, body: { error: 'no_route', message: route } };
    const { status = 200, body = '', headers, hang } = typeof known === 'function' ? await known(request) : known;
    if (hang) return;
    const raw = typeof body === 'string' || body instanceof Uint8Array;
    res.writeHead(status, { ...(raw ? {} : { 'content-type': 'application/json' }), ...headers });
    res.end(raw ? body : JSON.stringify(body));
  });
  return upstream;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
