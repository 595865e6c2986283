import type { AdminCatalogView, AdminOverview } from '#contracts/market-admin';
import type { MarketHealth } from '#contracts/market-apps';
import { loadOverview } from '../calls/admin.ts';
import { loadHealth } from '../calls/apps.ts';

/** What all views know of the market. */
export const known = {
  environmentId: '',
  version: '0.4.0',
  health: null as MarketHealth | null,
  /** The display catalogue as it came last. */
  catalog: null as AdminCatalogView | null,
  /** How much waits behind the names in the navigation. */
  waiting: { reviews: 0, keys: 0, data: 0, devs: 0, users: 0 },
};

/** Draws the frame and the open view again; the page sets it once it has a frame. */
export const page = { redraw() {} };

/** Takes over what a view has learnt of how much waits. */
export function noteWaiting(counts: Partial<(typeof known)['waiting']>): void {
  Object.assign(known.waiting, counts);
  page.redraw();
}

export function takeOverview({ counts, version, environmentId }: AdminOverview): void {
  known.version = version || known.version;
  known.environmentId = environmentId || known.environmentId;
  noteWaiting({ reviews: counts.reviewVersions, devs: counts.pendingDevs, users: counts.pendingUsers });
}

export function takeHealth(health: MarketHealth): void {
  known.health = health;
  known.version = health.version || known.version;
  known.environmentId = health.environmentId || 'dev';
  page.redraw();
}

/** What the frame itself shows. A failure changes nothing: the views say what they could not read. */
export async function lookAround(): Promise<void> {
  await Promise.all([readHealth(), readOverview()]);
}

/** Which project and which market this is. Reviewers may know no more. */
export async function readHealth(): Promise<void> {
  const health = await loadHealth();
  if (health.ok) takeHealth(health.data);
}

async function readOverview(): Promise<void> {
  const overview = await loadOverview();
  if (overview.ok) takeOverview(overview.data);
}
