import fs from 'node:fs';
import { isRecord, parseJson, replaceJson } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { appFolder, isPlace, metaPath } from './places.ts';

/** The record of a version; null when there is none, or none that can be read. */
export async function readMeta(root: string, appId: string, version: string): Promise<VersionMeta | null> {
  if (!isPlace(appId, version)) return null;
  const text = await fs.promises.readFile(metaPath(root, appId, version), 'utf8').catch(() => '');
  return recordIn(text, appId, version);
}

/** The records of an app that can be read, in no order. */
export async function readRecords(root: string, appId: string): Promise<VersionMeta[]> {
  const names = await fs.promises.readdir(appFolder(root, appId)).catch(() => []);
  const versions = names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -'.json'.length));
  const found = await Promise.all(versions.map((version) => readMeta(root, appId, version)));
  return found.filter((meta) => meta !== null);
}

/** Reading and writing are one step here: nobody else's change falls between them. */
export function changeRecord(
  root: string,
  appId: string,
  version: string,
  change: (meta: VersionMeta) => VersionMeta,
): VersionMeta | null {
  if (!isPlace(appId, version)) return null;
  const file = metaPath(root, appId, version);
  if (!fs.existsSync(file)) return null;
  const meta = recordIn(fs.readFileSync(file, 'utf8'), appId, version);
  if (!meta) return null;
  const changed = change(meta);
  writeRecord(root, changed);
  return changed;
}

/** Replaced as a whole: clients ask for the signature while the download that they just ended is being counted. */
export function writeRecord(root: string, meta: VersionMeta): void {
  replaceJson(metaPath(root, meta.appId, meta.version), meta, { check: isRecord });
}

/** The place says which version it is, whatever somebody has edited. */
function recordIn(text: string, appId: string, version: string): VersionMeta | null {
  const found = parseJson(text);
  return isRecord(found) ? { ...(found as unknown as VersionMeta), appId, version } : null;
}
