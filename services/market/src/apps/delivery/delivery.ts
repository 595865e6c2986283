/*
 * Works out for an app how people get at it: web apps are run at an address, all others are
 * downloaded. deliveryFor answers from the app's summary and turns to downloadOf for a published
 * version of another type; that reads the version's record and may look into its package to find
 * the right extension. Addresses go through deliveryPath, so they share one base.
 */
import type { AppSummary, DeliveryFields } from '#contracts/market-apps';
import type { Settings } from '../../settings.ts';
import { readMeta } from '../../store.ts';
import { downloadContentType, downloadLabel, typeInfo } from '../types.ts';
import { deliveryNativeExt, usualExtension } from './native.ts';

export { deliveryNativeExt, nativeExt } from './native.ts';

/** How browsers and clients get at published apps. */
export interface Delivery {
  /** The address of a path of this market as browsers should follow it. */
  deliveryPath(path: string): string;
  deliveryFor(app: AppSummary): Promise<DeliveryFields>;
  /** The same apps in the same order, each with its delivery fields. */
  withDelivery<App extends AppSummary>(apps: App[]): Promise<(App & DeliveryFields)[]>;
}

export function createDelivery({ dataRoot, deliveryBase }: Pick<Settings, 'dataRoot' | 'deliveryBase'>): Delivery {
  // Plain joining: an empty base leaves '/market/get/pump-a' on the current origin, and a base
  // that ends in a slash would give two in a row.
  const deliveryPath = (place: string) => deliveryBase + place;

  async function deliveryFor(app: AppSummary): Promise<DeliveryFields> {
    const { appId, publishedVersion, publishedAt, publishedSize, publishedTrusted } = app;
    const type = app.type || 'web';
    const { label, platform } = typeInfo(type);
    // A web app gets its runPath even with nothing published. For other types download stays null
    // until there is a published version, and no record is read.
    const isWeb = type === 'web';
    return {
      type,
      typeLabel: label,
      platform,
      publishedVersion: publishedVersion ?? null,
      publishedAt: publishedAt ?? null,
      publishedSize: publishedSize ?? null,
      publishedTrusted: publishedTrusted ?? null,
      action: isWeb ? 'run' : 'download',
      runPath: isWeb ? deliveryPath(`/market/run/${appId}/`) : null,
      download: isWeb || !publishedVersion ? null : await downloadOf(appId, publishedVersion, type),
    };
  }

  async function downloadOf(appId: string, version: string, type: string): Promise<DeliveryFields['download']> {
    const meta = await readMeta(dataRoot, appId, version);
    // Without a record the type alone decides the extension.
    const extension = meta ? await deliveryNativeExt(dataRoot, meta) : usualExtension(type);
    // nativeDelivery in native.ts puts the same -windows mark on the file it sends, so the two
    // must change together. A raw .zip is the program's own file and goes without it.
    const isBundle = extension === '.zip' && type === 'cs' && meta?.artifactFormat !== 'raw';
    return {
      path: deliveryPath(`/market/get/${appId}`),
      filename: `${appId}-${version}${isBundle ? '-windows' : ''}${extension}`,
      contentType: downloadContentType(extension),
      label: downloadLabel(type),
    };
  }

  return {
    deliveryPath,
    deliveryFor,
    async withDelivery(apps) {
      const rows = [];
      // One app after the other, which keeps the order and opens one package at a time. The
      // delivery fields come last and win over those of the app.
      for (const app of apps) rows.push({ ...app, ...(await deliveryFor(app)) });
      return rows;
    },
  };
}
