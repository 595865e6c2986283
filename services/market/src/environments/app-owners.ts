import type { AppSummary } from '#contracts/market-apps';
import type { PublicDev } from '#contracts/market-people';
import { devIndex } from '../admin/app-views.ts';
import { getApp, listApps, readMeta } from '../store.ts';

/** An app and the developer behind it, as its environments remember them. */
export interface AppOwnership {
  appId: string;
  appName: string;
  /** Null for what an administrator uploaded. */
  ownerId: string | null;
  ownerName: string | null;
  ownerEmail: string | null;
}

/** By app id. */
export async function ownerIndex(dataRoot: string): Promise<Map<string, AppOwnership>> {
  const developers = await devIndex(dataRoot);
  const apps = await listApps(dataRoot);
  const owners = await Promise.all(apps.map((app) => ownershipOf(dataRoot, app, developers)));
  return new Map(owners.map((owner) => [owner.appId, owner]));
}

/** Null when there is no such app. */
export async function appOwnerInfo(dataRoot: string, appId: string): Promise<AppOwnership | null> {
  const app = await getApp(dataRoot, appId);
  return app && ownershipOf(dataRoot, app, await devIndex(dataRoot));
}

async function ownershipOf(
  dataRoot: string,
  { appId, name, latestVersion }: AppSummary,
  developers: Map<string, PublicDev>,
): Promise<AppOwnership> {
  const ownerId = (await readMeta(dataRoot, appId, latestVersion))?.ownerId || null;
  const dev = developers.get(ownerId ?? '');
  return { appId, appName: name, ownerId, ownerName: dev?.name || dev?.email || null, ownerEmail: dev?.email || null };
}
