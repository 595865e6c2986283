import path from 'node:path';
import { isValidAppId, isValidVersion } from '#contracts/manifest';
import type { VersionMeta } from '#contracts/market-apps';

/** `artifacts/<appId>/` holds all versions of an app. The functions below trust that id and version are valid. */
export function appFolder(dataRoot: string, appId: string): string {
  return path.join(dataRoot, 'artifacts', appId);
}

/** Where uploads lie until they are checked. */
export function incomingFolder(dataRoot: string): string {
  return path.join(dataRoot, 'incoming');
}

export function artifactPath(dataRoot: string, appId: string, version: string): string {
  return path.join(appFolder(dataRoot, appId), `${version}.vapp`);
}

/** Whatever the package's own name ends in. */
export function sigPath(dataRoot: string, appId: string, version: string): string {
  return `${artifactPath(dataRoot, appId, version)}.sig`;
}

export function metaPath(dataRoot: string, appId: string, version: string): string {
  return path.join(appFolder(dataRoot, appId), `${version}.json`);
}

/** The name of a version's package. A record that names a place elsewhere is not believed. */
export function artifactFileName({ artifactFile, version }: Partial<VersionMeta>): string {
  const isName = artifactFile && !/^\.|[/\\]|\.\./.test(artifactFile);
  return isName ? artifactFile : `${version || '0.0.0'}.vapp`;
}

/** Where the package of a version lies: whoever reads it asks here. */
export function storedArtifactPath(dataRoot: string, meta: Partial<VersionMeta> & { appId: string }): string {
  return path.join(appFolder(dataRoot, meta.appId), artifactFileName(meta));
}

/** Neither rule lets a separator through, so that every path made of them stays in the store. */
export function isPlace(appId: string, version: string): boolean {
  return isValidAppId(appId) && isValidVersion(version);
}
