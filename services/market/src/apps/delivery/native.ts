import path from 'node:path';
import { openZipFile } from '#artifact';
import { cachedFile, textOf } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { storedArtifactPath } from '../../store.ts';
import { downloadContentType, nativeExtensions } from '../types.ts';

/** What people get of a version for devices: the stored file, or the one in it that they can install. */
export interface NativeDeliverable {
  file: string;
  /** Its name in the package; absent: the whole file. */
  entry?: string;
  filename: string;
  contentType: string;
}

/** Null when the package holds nothing to install. */
export async function nativeDelivery(dataRoot: string, meta: VersionMeta): Promise<NativeDeliverable | null> {
  const file = storedArtifactPath(dataRoot, meta);
  const named = (extension: string, mark = '') => ({
    file,
    filename: `${meta.appId}-${meta.version}${mark}${extension}`,
    contentType: downloadContentType(extension),
  });
  if (meta.artifactFormat === 'raw') return named(nativeExt(meta));
  const names = await filesIn(file);
  if (!names) return null;
  const isProgram = typeOf(meta) === 'cs';
  const extension = typeOf(meta) === 'android' ? '.apk' : '.hap';
  const entry = isProgram ? onlyProgram(names) : names.find((name) => extensionOf(name) === extension);
  if (entry) return { ...named(extensionOf(entry)), entry };
  return isProgram ? named('.zip', '-windows') : null; // a program with its libraries goes out as it was packed
}

/** The extension of the program inside a version for devices; empty for a web app. */
export function nativeExt(meta: Partial<VersionMeta>): string {
  const type = typeOf(meta);
  const named = [meta.artifactExt, meta.artifactFile, meta.entry].map((name) => extensionIn(textOf(name)));
  return named.find((extension) => nativeExtensions(type).includes(extension)) ?? usualExtension(type);
}

/** The extension that a version is offered with: a Windows program of several files goes out as a bundle. */
export async function deliveryNativeExt(dataRoot: string, meta: VersionMeta): Promise<string> {
  if (meta.artifactFormat === 'raw' || typeOf(meta) !== 'cs') return nativeExt(meta);
  const names = await filesIn(storedArtifactPath(dataRoot, meta));
  return names ? extensionOf(onlyProgram(names) ?? 'bundle.zip') : nativeExt(meta);
}

export const typeOf = ({ type, manifest }: Partial<VersionMeta>) => type || textOf(manifest?.type) || 'web';

/** What a program of this type is when nothing says so. */
export const usualExtension = (type: string) => (type === 'cs' ? '.zip' : (nativeExtensions(type)[0] ?? ''));

const extensionOf = (name: string) => path.posix.extname(name).toLowerCase();

/** Records also name an extension alone. */
const extensionIn = (name: string) => (name.startsWith('.') ? name.toLowerCase() : extensionOf(name));

/** The one file of a package that has no other beside its manifest and signatures, if it can be run. */
function onlyProgram(names: string[]): string | undefined {
  const payload = names.filter((name) => baseName(name) !== 'manifest.json' && !name.endsWith('.sig'));
  return payload.length === 1 ? payload.find((name) => ['.exe', '.msi'].includes(extensionOf(name))) : undefined;
}

const baseName = (name: string) => name.slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1);

/** The names of a package's files; null when it is no readable archive. Lists ask for them again and again. */
const filesIn = cachedFile(async (file): Promise<string[] | null> => {
  try {
    const zip = await openZipFile(file);
    await zip.close();
    return zip.names.filter((name) => !/[/\\]$/.test(name));
  } catch {
    return null;
  }
});
