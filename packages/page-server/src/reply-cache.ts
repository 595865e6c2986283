import type { OutgoingHttpHeaders } from 'node:http';

/** A successful answer as it came. */
export interface CachedReply {
  /** When it was stored, in milliseconds. */
  at: number;
  headers: OutgoingHttpHeaders;
  body: Buffer;
}

const PROXY_CACHE_MAX = 200;
const MAX_BODY = 4 << 20;
const ASSETS = /\.(js|css|map|png|jpe?g|svg|ico|woff2?|ttf)$/i;

/** How old a copy may be that is sent although the service no longer answers. */
export const MAX_STALE_MS = 3_600_000;

/** How long an answer stays fresh. Whatever may carry a login or data is never kept. */
export function freshFor(pathname: string): number {
  if (ASSETS.test(pathname)) return 300_000;
  return pathname === '/market/' || pathname === '/market' ? 15_000 : 0;
}

/** Answers by the whole address asked, so that a change of service finds none of the former one's. */
export function createReplyCache() {
  const replies = new Map<string, CachedReply>();
  return {
    get: (address: string) => replies.get(address),
    put(address: string, reply: CachedReply) {
      if (reply.body.length > MAX_BODY) return;
      replies.set(address, reply);
      if (replies.size > PROXY_CACHE_MAX) replies.delete(replies.keys().next().value!);
    },
  };
}
