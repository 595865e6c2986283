import { randomUUID } from 'node:crypto';
import { Refusal } from '#common';
import type { AppSummary, DeliveryFields, VersionRow } from '#contracts/market-apps';
import type { AppCatalogFields, MarketCatalog } from '#contracts/market-catalog';
import { readCatalog, resolveAppCatalog, withCatalog } from './catalog.ts';
import { readListings, visibleVersion } from './listings.ts';
import type { Parts } from './parts.ts';
import { getApp, listApps, readMeta } from './store.ts';

type PublicApp = AppSummary & DeliveryFields & AppCatalogFields;

/** What everybody may know of the market. */
export interface PublicList extends Pick<MarketCatalog, 'announcement' | 'categories' | 'tags'> {
  environmentId: string;
  generatedAt: string;
  apps: PublicApp[];
  featuredAppIds: string[];
}

/** The apps whose id, name or description holds a text, each with the version that is online. */
export async function publicApps({ settings, delivery, following }: Parts, search = ''): Promise<PublicList> {
  const { dataRoot, environmentId } = settings;
  const wanted = search.trim().toLowerCase();
  const found = (await listApps(dataRoot)).filter(({ appId, name, description }) =>
    `${appId} ${name} ${description}`.toLowerCase().includes(wanted),
  );
  const { apps, catalog } = withCatalog(dataRoot, await delivery.withDelivery(found));
  await following.maybeReconcile('public_read').catch(() => null); // the list shows what was online before
  const listings = readListings(dataRoot);
  const { featured, announcement, categories, tags } = catalog;
  return {
    environmentId,
    generatedAt: new Date().toISOString(),
    apps: apps.map((app) => ({ ...app, publishedVersion: visibleVersion(app, listings.get(app.appId) ?? null) })),
    featuredAppIds: featured,
    announcement,
    categories,
    tags,
  };
}

/** One app with the manifests of all its versions. */
export async function publicApp({ settings: { dataRoot }, delivery }: Parts, appId: string) {
  const app = await getApp(dataRoot, appId);
  if (!app) throw new Refusal('app_not_found', `应用不存在：${appId}`);
  const versions = app.versions.map(async (row) => {
    const meta = await readMeta(dataRoot, appId, row.version);
    return { ...row, manifest: meta?.manifest ?? null };
  });
  return {
    ...app,
    ...(await delivery.deliveryFor(app)),
    versions: await Promise.all(versions),
    ...resolveAppCatalog(app, readCatalog(dataRoot)),
  };
}

const SLOT = randomUUID();
const knownTexts = new WeakMap<VersionRow[], Buffer>();

/** The list as JSON. Versions make up nearly all of it and seldom change, so the text of an app's is made once. */
export function listText(list: PublicList): Buffer {
  const apps = list.apps.map((app) => ({ ...app, versions: SLOT }));
  const [first = '', ...others] = JSON.stringify({ ...list, apps }, null, 2).split(`"${SLOT}"`);
  const pieces = others.flatMap((text, i) => [versionsText(list.apps[i]!.versions), Buffer.from(text)]);
  return Buffer.concat([Buffer.from(first), ...pieces]);
}

function versionsText(versions: VersionRow[]): Buffer {
  const known = knownTexts.get(versions);
  if (known) return known;
  const text = Buffer.from(JSON.stringify(versions, null, 2).replaceAll('\n', '\n      '));
  knownTexts.set(versions, text);
  return text;
}
