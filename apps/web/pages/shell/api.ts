import { withoutSlash } from '#common/text';
import { type Reply, type RequestOptions, request } from '#kit';

const LIMIT_MS = 10_000;

/** Asks the gateway, never out of the browser's cache. */
// biome-ignore lint/suspicious/noExplicitAny: a caller that names no type reads the data as it comes
export function api<T = any>(path: string, options: RequestOptions = {}): Promise<Reply<T>> {
  const base = withoutSlash(window.davudovEnv.desktopBase());
  return request<T>(base + path, { timeoutMs: LIMIT_MS, cache: 'no-store', ...options });
}
