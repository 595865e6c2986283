import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import { asRecord, Refusal, unescaped } from '#common';
import { askedHost, type Envelope, type Exchange, type ServiceOptions } from '#server';
import type { Settings } from '../settings.ts';

/** How the market answers: `ok` with the data beside it, or the reason as `error` with the message and what helps on. */
export function marketForm(corsOrigin: string): Envelope {
  return {
    success: (data) => ({ ok: true, ...asRecord(data) }),
    refusal: ({ reason, message, detail }) => ({ error: reason, message, ...asRecord(detail) }),
    headers: replyHeaders(corsOrigin),
    indent: 2,
  };
}

/** On every reply but bare redirects. A route that writes its own reply adds them itself. */
export function replyHeaders(corsOrigin: string): OutgoingHttpHeaders {
  return {
    'x-content-type-options': 'nosniff',
    'referrer-policy': 'no-referrer',
    'strict-transport-security': 'max-age=15552000',
    ...(corsOrigin && {
      'access-control-allow-origin': corsOrigin,
      'access-control-allow-headers': 'Content-Type, X-Market-Token, X-Market-Signature, X-Market-Force',
      'access-control-allow-methods': 'GET, PUT, DELETE, OPTIONS',
    }),
  };
}

/** What is decided before a feature has a say. */
export function entrance({ corsOrigin }: Settings): Partial<ServiceOptions> {
  return {
    before({ req, res }) {
      if (req.method === 'OPTIONS') {
        if (!corsOrigin) throw new Refusal('cors_disabled', '未配置 MARKET_CORS_ORIGIN，不接受跨域预检');
        res.writeHead(204, replyHeaders(corsOrigin)).end();
        return true;
      }
      if (isForeign(req, corsOrigin)) throw new Refusal('foreign_origin', '不接受其他网站发来的请求');
      return false;
    },
    noRoute: ({ req, url }: Exchange) => {
      if (unescaped(url.pathname) === null) throw new Error(`the path can't be decoded: ${url.pathname}`);
      return new Refusal('not_found', `未映射路径：${req.method} ${url.pathname}`);
    },
    badBody(fault) {
      if (fault === 'too_large') throw new Error('payload_too_large');
      return {}; // what a route needs and doesn't get it names itself
    },
    onFault: (error) => console.error('[market] 未捕获异常', error),
  };
}

/**
 * Whether a page of another origin wants something changed. Its browser may send the market's cookies along, for they
 * know neither ports nor schemes. Reading is harmless: such a page never sees the answer.
 */
function isForeign({ method, headers }: IncomingMessage, corsOrigin: string): boolean {
  if (method === 'GET' || method === 'HEAD') return false;
  const site = headers['sec-fetch-site'];
  if (site === 'same-origin' || site === 'none') return false; // forms of pages without a referrer send `Origin: null`
  const { origin } = headers;
  if (!origin) return site !== undefined;
  if (origin === corsOrigin) return false;
  return URL.parse(origin)?.host !== askedHost({ headers });
}
