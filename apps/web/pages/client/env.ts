import { withoutSlash } from '#common/text';
import type { Call } from '#contracts/call';
import { type ServicesPublicView, serviceSettings, type WebClientView, webClientSettings } from '#contracts/services';
import { type Reply, request } from '#kit';

export interface RunEnv {
  mode: 'desktop' | 'web';
  /** The gateway's address without a slash at its end; empty in web mode, where the page's own origin answers. */
  base: string;
  /** Whether a data asset service is configured. */
  configured: boolean;
  /** Null while the gateway is out of reach. */
  services: ServicesPublicView | WebClientView | null;
}

export interface DavudovEnv {
  /** The desktop's gateway address as it was given. */
  desktopBase(): string;
  /** Whether the page runs in the desktop client or in the web client, found out once a page. Never fails. */
  detect(): Promise<RunEnv>;
}

const DETECT_LIMIT_MS = 2000;

export function openEnv(): DavudovEnv {
  const host = location.hostname || '127.0.0.1';
  const told = new URLSearchParams(location.search).get('api') ?? '';
  const base = window.DAVUDOV_API || (isNearby(told, host) ? told : `http://${host}:18080`);
  let detection: Promise<RunEnv> | undefined;
  return {
    desktopBase: () => base,
    detect() {
      detection ??= detectEnv(withoutSlash(base));
      return detection;
    },
  };
}

/**
 * Whether an address that somebody else may have put into the page's own can be the gateway's: passwords and keys go
 * there. It has to name this machine or the page's host.
 */
export function isNearby(address: string, host: string): boolean {
  const url = URL.parse(address);
  if (!url || !['http:', 'https:'].includes(url.protocol)) return false;
  return ['127.0.0.1', 'localhost', '[::1]', host.toLowerCase()].includes(url.hostname);
}

async function detectEnv(desktopBase: string): Promise<RunEnv> {
  const own = await askAt('', webClientSettings, DETECT_LIMIT_MS);
  if (own.ok && own.data?.mode === 'web') {
    return { mode: 'web', base: '', configured: Boolean(own.data.configured), services: own.data };
  }
  const gateway = await askAt(desktopBase, serviceSettings, DETECT_LIMIT_MS);
  const services = (gateway.ok && gateway.data) || null;
  return { mode: 'desktop', base: desktopBase, configured: Boolean(services?.configured), services };
}

/** For what a page asks before it knows whom to ask. */
export function askAt<Given>(base: string, { path }: Call<null, Given>, timeoutMs: number): Promise<Reply<Given>> {
  return request(base + path, { timeoutMs });
}
