import { isLoopbackUrl } from '#common';

export type AllowedUrl = { ok: true; url: string } | { ok: false; error: string };

/** Packages come from listed hosts only, and in the clear from this machine alone. */
export function urlAllowed(rawUrl: unknown, { hosts }: { hosts: string[] }): AllowedUrl {
  const url = URL.parse(String(rawUrl));
  if (!url) return { ok: false, error: 'bad_url' };
  const host = url.hostname.toLowerCase();
  if (!hosts.includes(host)) return { ok: false, error: `host_not_allowed:${host}` };
  const local = url.protocol === 'http:' && isLoopbackUrl(url.href);
  return url.protocol === 'https:' || local ? { ok: true, url: url.href } : { ok: false, error: 'https_required' };
}

const MAX_REDIRECTS = 5;

/** Fetches a file whole, or throws. With `hosts`, a redirect may only lead to an address that is allowed too. */
export async function downloadBytes(
  address: string,
  { timeoutMs, hosts }: { timeoutMs: number; hosts?: string[] },
): Promise<Buffer> {
  const signal = AbortSignal.timeout(timeoutMs);
  let url = address;
  for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
    const reply = await fetch(url, { cache: 'no-store', redirect: 'manual', signal });
    const next = reply.status >= 300 && reply.status < 400 ? reply.headers.get('location') : null;
    if (next === null) {
      if (!reply.ok) throw new Error(`http_${reply.status}`);
      return Buffer.from(await reply.arrayBuffer());
    }
    url = new URL(next, url).href;
    const allowed = hosts ? urlAllowed(url, { hosts }) : null;
    if (allowed?.ok === false) throw new Error(allowed.error);
  }
  throw new Error('too_many_redirects');
}
