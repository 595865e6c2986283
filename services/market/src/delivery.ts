import fs from 'node:fs';
import path from 'node:path';
import { cachedFile, textOf } from '#common';
import type { AppSummary, DeliveryFields, VersionMeta } from '#contracts/market-apps';
import { downloadContentType, downloadLabel, nativeExtensions, typeInfo } from './app-types.ts';
import type { Settings } from './settings.ts';
import { readMeta, storedArtifactPath } from './store.ts';
import { openZip } from './zip.ts';

/** How browsers and clients get at published apps. */
export interface Delivery {
  /** The address of a path of this market as browsers should follow it. */
  deliveryPath(path: string): string;
  deliveryFor(app: AppSummary): Promise<DeliveryFields>;
  /** The same apps in the same order, each with its delivery fields. */
  withDelivery<App extends AppSummary>(apps: App[]): Promise<(App & DeliveryFields)[]>;
}

export function createDelivery({ dataRoot, deliveryBase }: Pick<Settings, 'dataRoot' | 'deliveryBase'>): Delivery {
  const deliveryPath = (place: string) => deliveryBase + place;

  async function deliveryFor(app: AppSummary): Promise<DeliveryFields> {
    const { appId, publishedVersion, publishedAt, publishedSize, publishedTrusted } = app;
    const type = app.type || 'web';
    const { label, platform } = typeInfo(type);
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
    const extension = meta ? deliveryNativeExt(dataRoot, meta) : usualExtension(type);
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
      for (const app of apps) rows.push({ ...app, ...(await deliveryFor(app)) });
      return rows;
    },
  };
}

/** The extension of the program inside a version for devices; empty for a web app. */
export function nativeExt(meta: Partial<VersionMeta>): string {
  const type = typeOf(meta);
  const named = [meta.artifactExt, meta.artifactFile, meta.entry].map((name) => extensionIn(textOf(name)));
  return named.find((extension) => nativeExtensions(type).includes(extension)) ?? usualExtension(type);
}

/** The extension that a version is offered with: a Windows program of several files goes out as a bundle. */
export function deliveryNativeExt(root: string, meta: VersionMeta): string {
  if (meta.artifactFormat === 'raw' || typeOf(meta) !== 'cs') return nativeExt(meta);
  try {
    const payload = payloadOf(storedArtifactPath(root, meta));
    const extension = payload.length === 1 ? extensionIn(payload[0]!) : '';
    return ['.exe', '.msi'].includes(extension) ? extension : '.zip';
  } catch {
    return nativeExt(meta);
  }
}

/** The files that a package brings beside its manifest and signatures. Lists ask for them again and again. */
const payloadOf = cachedFile((file) =>
  openZip(fs.readFileSync(file))
    .names.map((name) => name.replaceAll('\\', '/'))
    .filter((name) => !name.endsWith('/') && path.posix.basename(name) !== 'manifest.json' && !name.endsWith('.sig')),
);

const typeOf = ({ type, manifest }: Partial<VersionMeta>) => type || textOf(manifest?.type) || 'web';

/** What a program of this type is when nothing says so. */
const usualExtension = (type: string) => (type === 'cs' ? '.zip' : (nativeExtensions(type)[0] ?? ''));

const extensionIn = (name: string) => (name.startsWith('.') ? name : path.posix.extname(name)).toLowerCase();
