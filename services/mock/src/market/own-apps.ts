import { type FetchResult, recordsIn, withoutSlash } from '#common';
import { askService } from '#contracts/ask-service';
import { ownDeveloper } from '#contracts/market-people';
import { marketBase } from './base.ts';
import type { DevSession } from './developer-session.ts';

/** What the market says of a developer's own apps. Nothing is signed in or out for it. */
export interface OwnApps extends Pick<FetchResult, 'ok' | 'status'> {
  apps: Record<string, unknown>[];
}

export async function ownApps(session: DevSession): Promise<OwnApps> {
  const base = withoutSlash(session.marketBase ?? '') || marketBase();
  const headers = { accept: 'application/json', cookie: session.cookie };
  const { ok, status, data } = await askService(base, ownDeveloper, {}, null, { headers, timeoutMs: 8000 });
  return { ok, status, apps: recordsIn(data?.apps) };
}
