/*
 * Works out one state for an app by joining the local ledger with the market's list of the
 * developer's apps. The ledger settles which id to look up, the market's versions are brought into
 * a uniform shape, and the state is derived from both. Without market versions an adopted app
 * simply counts as adopted.
 */
import { recordsIn, textOf } from '#common';
import type { Adoption, AppState, AppStatusView, MarketVersion } from '#contracts/apps';
import { readDevSession } from '../market/developer-session.ts';
import { ownApps } from '../market/own-apps.ts';
import type { WorkspaceApp } from './folders.ts';
import { identityOf, readAdoption, readManifest } from './identity.ts';
import { readRevisions } from './revisions.ts';

/** How far an app has come, from the client's own ledger and from what the market says. A silent market fails nothing. */
export async function appStatus(app: WorkspaceApp): Promise<AppStatusView> {
  const adoption = readAdoption(app);
  const appId = adoption ? identityOf(app).appId : app.name;
  const { version = null, rev = null, at = null } = adoption ?? {};
  const market = await marketView(appId);
  return {
    appId,
    name: textOf(adoption?.name) || textOf(readManifest(app)?.name) || app.name,
    local: { adopted: adoption && { version, rev, at }, latestRev: readRevisions(app).latest },
    market,
    state: stateOf(adoption, market),
  };
}

async function marketView(appId: string): Promise<AppStatusView['market']> {
  const session = readDevSession();
  // No session means no request at all; the empty list lets the state rest on the ledger.
  if (!session) return { loggedIn: false, online: false, found: false, versions: [] };
  const { ok, status, apps } = await ownApps(session);
  const found = apps.find((app) => textOf(app.appId) === appId);
  // Only 401 and 403 count as logged out. Any other failure leaves the login standing and shows in
  // online.
  return {
    loggedIn: status !== 401 && status !== 403,
    online: ok,
    found: found !== undefined,
    versions: mapMarketVersions(found?.versions),
  };
}

/**
 * Entries that are not records drop out. Of five reviews the last three stay, and the state is
 * judged by these alone.
 */
export function mapMarketVersions(versions: unknown): MarketVersion[] {
  return recordsIn(versions).map(({ version, status, statusLabel, uploadedAt, reviews }) => ({
    version: textOf(version),
    status: textOf(status),
    statusLabel: textOf(statusLabel),
    uploadedAt: textOf(uploadedAt) || null,
    reviews: recordsIn(reviews).slice(-3),
  }));
}

function stateOf(adoption: Partial<Adoption> | null, { versions }: AppStatusView['market']): AppState {
  if (!adoption) return 'draft';
  // The adopted version decides if the market has it, otherwise the first one listed, so the
  // market's order matters here.
  const version = versions.find((one) => one.version === adoption.version) ?? versions[0];
  return version ? marketStateOf(version) : 'adopted';
}

export function marketStateOf({ status, reviews }: Pick<MarketVersion, 'status' | 'reviews'>): AppState {
  switch (status.toLowerCase()) {
    case 'review':
      return 'submitted';
    case 'published':
      return 'published';
    case 'offline':
      return 'offline';
    case 'dev':
      // One rejection among the kept reviews is enough, wherever it stands; without one, a dev
      // version is merely adopted.
      return reviews.some(({ action }) => /^reject$/i.test(textOf(action))) ? 'returned' : 'adopted';
    default:
      return 'unknown';
  }
}
