import { withoutSlash } from '#common/text';
import { isNearby } from '../client/env.ts';

/**
 * The gateway's address without a trailing slash, worked out anew at every call. An address that the page was merely
 * told (by its own address line, say) counts only when it names this machine or the page's own host.
 */
export function MOCK_BASE(
  page: Pick<Location, 'hostname' | 'search'> = location,
  hints: Partial<Pick<Window, 'DAVUDOV_API' | 'davudovEnv'>> = window,
): string {
  const host = page.hostname || '127.0.0.1';
  const fallback = withoutSlash(hints.DAVUDOV_API || `http://${host}:18080`);
  const told = new URLSearchParams(page.search).get('api') || hints.davudovEnv?.desktopBase() || fallback;
  return isNearby(told, host) ? withoutSlash(told) : fallback;
}
