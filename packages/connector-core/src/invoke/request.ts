import { mapRequest, toQueryString } from '../mapping.ts';
import { joinUrl } from '../registry.ts';
import type { CapabilityRoute, Endpoint } from '../types.ts';

/** What a call asks, the same at every endpoint. */
export interface Question {
  query: string;
  /** Undefined for GET. */
  body?: string;
}

export function questionOf(route: CapabilityRoute, args: Record<string, unknown>): Question {
  const fields = mapRequest(args, route.requestMap);
  return route.method === 'GET' ? { query: toQueryString(fields) } : { query: '', body: JSON.stringify(fields ?? {}) };
}

export function addressOf(endpoint: Pick<Endpoint, 'base'>, route: CapabilityRoute, query = ''): string {
  const url = joinUrl(endpoint.base, route.path);
  return query ? `${url}${url.includes('?') ? '&' : '?'}${query}` : url;
}

/** Header names mean the same in any case; a later one replaces an earlier one. */
export function headersOf(...sets: (Record<string, string> | undefined)[]): Record<string, string> {
  const entries = sets.flatMap((set) => Object.entries(set ?? {}));
  return Object.fromEntries(entries.map(([name, value]) => [name.toLowerCase(), value]));
}

export interface HttpReply {
  status: number;
  text(): Promise<string>;
}

export type HttpClient = (url: string, init: RequestInit) => Promise<HttpReply>;

/**
 * The platform's client sends a request a second time by itself when the reply is 421, except when its body
 * is a stream. A command must not arrive twice.
 */
export const sendOnce: HttpClient = (url, init) => {
  if (typeof init.body !== 'string') return fetch(url, init);
  const bytes = Buffer.from(init.body);
  const headers = { ...(init.headers as Record<string, string>), 'content-length': String(bytes.length) };
  return fetch(url, { ...init, headers, body: ReadableStream.from([bytes]), duplex: 'half' });
};
