import type { AppSummary } from '#contracts/market-apps';
import type { PublicDev } from '#contracts/market-people';
import { listDevs } from '../devs.ts';
import { getApp, listApps, readMeta } from '../store.ts';

/** The developer who uploaded an app's latest version is its owner; what an administrator uploaded has none. */
export async function ownerIdOf(dataRoot: string, { appId, latestVersion }: AppSummary): Promise<string | null> {
  return (await readMeta(dataRoot, appId, latestVersion))?.ownerId || null;
}

/** By developer id. */
export async function devIndex(dataRoot: string): Promise<Map<string, PublicDev>> {
  return new Map((await listDevs(dataRoot)).map((dev) => [dev.id, dev]));
}

/** The ids of every developer's apps; a list that is at hand need not be read again. */
export async function appsByOwner(dataRoot: string, apps = listApps(dataRoot)): Promise<Map<string, string[]>> {
  const owned = new Map<string, string[]>();
  for (const app of await apps) {
    const ownerId = await ownerIdOf(dataRoot, app);
    if (ownerId) owned.set(ownerId, [...(owned.get(ownerId) ?? []), app.appId]);
  }
  return owned;
}

export async function ownedApps(dataRoot: string, devId: string, apps?: Promise<AppSummary[]>): Promise<Set<string>> {
  return new Set((await appsByOwner(dataRoot, apps)).get(devId));
}

/** An app and the developer behind it, as its environments remember them. */
export interface AppOwnership {
  appId: string;
  appName: string;
  /** Null for what an administrator uploaded. */
  ownerId: string | null;
  ownerName: string | null;
  ownerEmail: string | null;
}

/**
 * Whose the environments of each app are, by app id. Whoever uploads to an administrator's app becomes its owner, also
 * with a version that nobody has reviewed; where a published app runs is theirs only once they have published one.
 */
export async function keeperIndex(dataRoot: string): Promise<Map<string, AppOwnership>> {
  const developers = await devIndex(dataRoot);
  const apps = await listApps(dataRoot);
  const keepers = await Promise.all(
    apps.map((app) => ownershipOf(dataRoot, app, developers, app.publishedVersion ?? undefined)),
  );
  return new Map(keepers.map((keeper) => [keeper.appId, keeper]));
}

/** Null when there is no such app. */
export async function appOwnerInfo(dataRoot: string, appId: string): Promise<AppOwnership | null> {
  const app = await getApp(dataRoot, appId);
  return app && ownershipOf(dataRoot, app, await devIndex(dataRoot));
}

async function ownershipOf(
  dataRoot: string,
  { appId, name: appName, latestVersion }: AppSummary,
  developers: Map<string, PublicDev>,
  version = latestVersion,
): Promise<AppOwnership> {
  const ownerId = (await readMeta(dataRoot, appId, version))?.ownerId || null;
  const dev = developers.get(ownerId ?? '');
  return { appId, appName, ownerId, ownerName: dev?.name || dev?.email || null, ownerEmail: dev?.email || null };
}
