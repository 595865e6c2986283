import { type FetchResult, fetchJson, recordsIn, withoutSlash } from '#common';
import { marketBase } from './base.ts';
import type { DevSession } from './developer-session.ts';

/** What the market says of a developer's own apps. Nothing is signed in or out for it. */
export interface OwnApps extends Pick<FetchResult, 'ok' | 'status'> {
  apps: Record<string, unknown>[];
}

export async function ownApps(session: DevSession): Promise<OwnApps> {
  const base = withoutSlash(session.marketBase ?? '') || marketBase();
  const { ok, status, json } = await fetchJson(`${base}/market/api/v1/dev/me`, {
    headers: { accept: 'application/json', cookie: session.cookie },
    timeoutMs: 8000,
  });
  return { ok, status, apps: ok ? recordsIn(json?.apps) : [] };
}
