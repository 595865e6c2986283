import type { AppSummary, PublicApp, PublicAppDetail, Storefront } from '#contracts/market-apps';
import type { MarketCatalog } from '#contracts/market-catalog';
import { readCatalog, resolveAppCatalog } from '../catalog.ts';
import { readListings, visibleVersion } from '../listings.ts';
import type { Settings } from '../settings.ts';
import { listApps, readMeta } from '../store.ts';
import type { Delivery } from './delivery/delivery.ts';
import type { Following } from './listings/reconcile.ts';
import { existingApp } from './store/known-app.ts';

interface Needed {
  settings: Pick<Settings, 'dataRoot' | 'environmentId'>;
  delivery: Delivery;
  following: Following;
}

/**
 * The apps whose id, name or description holds a text, each with the version that is online: as JSON, in pieces. With
 * all their versions they are megabytes, so an app's text is made anew only when something of it has changed.
 */
export async function publicApps(parts: Needed, search = ''): Promise<Buffer[]> {
  const { dataRoot, environmentId } = parts.settings;
  await parts.following.maybeReconcile('public_read').catch(() => null); // the list shows what was online before
  const wanted = search.trim().toLowerCase();
  const found = (await listApps(dataRoot)).filter(({ appId, name, description }) =>
    `${appId} ${name} ${description}`.toLowerCase().includes(wanted),
  );
  const catalog = readCatalog(dataRoot);
  const listings = readListings(dataRoot);
  const rows: Buffer[] = [];
  for (const app of found) {
    const online = visibleVersion(app, listings.get(app.appId) ?? null);
    rows.push(knownText(app, catalog, online) ?? (await textOfApp(parts, app, catalog, online)));
  }
  const { featured: featuredAppIds, announcement, categories, tags } = catalog;
  const generatedAt = new Date().toISOString();
  const around: Storefront = { environmentId, generatedAt, apps: [], featuredAppIds, announcement, categories, tags };
  return filled(JSON.stringify(around, null, 2), rows);
}

interface AppText {
  catalog: MarketCatalog;
  online: string | null;
  text: Buffer;
}

const texts = new WeakMap<AppSummary, AppText>();

function knownText(app: AppSummary, catalog: MarketCatalog, online: string | null): Buffer | null {
  const known = texts.get(app);
  return known?.catalog === catalog && known.online === online ? known.text : null;
}

/** Begins with the comma that parts it from the one before. */
async function textOfApp(
  { delivery }: Pick<Needed, 'delivery'>,
  app: AppSummary,
  catalog: MarketCatalog,
  online: string | null,
): Promise<Buffer> {
  const row: PublicApp = { ...app, ...(await delivery.deliveryFor(app)), ...resolveAppCatalog(app, catalog) };
  const json = JSON.stringify({ ...row, publishedVersion: online }, null, 2);
  const text = Buffer.from(`,\n${json}`.replaceAll('\n', '\n    '));
  texts.set(app, { catalog, online, text });
  return text;
}

/** Puts the apps into the one empty list of that name; a text that looks like it has its quotes escaped. */
function filled(json: string, [first, ...others]: Buffer[]): Buffer[] {
  if (!first) return [Buffer.from(json)];
  const [before, after] = json.split('"apps": []') as [string, string];
  return [Buffer.from(`${before}"apps": [`), first.subarray(1), ...others, Buffer.from(`\n  ]${after}`)];
}

/** One app with the manifests of all its versions. */
export async function publicApp(
  { settings: { dataRoot }, delivery }: Pick<Needed, 'settings' | 'delivery'>,
  appId: string,
): Promise<PublicAppDetail> {
  const app = await existingApp(dataRoot, appId);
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
