import fs from 'node:fs';
import path from 'node:path';
import { deepFreeze, fileVersion, isRecord, namesIn, parseJson, replaceJson } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { appFolder, isPlace, metaPath } from './places.ts';

/** What each record said when it was last read. */
const known = new Map<string, { version: string; meta: VersionMeta | null }>();

/** The record of a version; null when there is none, or none that can be read. It is frozen: everybody gets the same. */
export async function readMeta(dataRoot: string, appId: string, version: string): Promise<VersionMeta | null> {
  return isPlace(appId, version) ? recordAt(metaPath(dataRoot, appId, version)) : null;
}

/** The records of an app that can be read, in no order. */
export function readRecords(dataRoot: string, appId: string): VersionMeta[] {
  return versionsIn(dataRoot, appId)
    .map((version) => recordAt(metaPath(dataRoot, appId, version)))
    .filter((meta) => meta !== null);
}

/** The versions whose records are there and can't be read. */
export function damagedVersions(dataRoot: string, appId: string): string[] {
  return versionsIn(dataRoot, appId).filter((version) => !recordAt(metaPath(dataRoot, appId, version)));
}

/** Reading and writing are one step here: nobody else's change falls between them. */
export function changeRecord(
  dataRoot: string,
  appId: string,
  version: string,
  change: (meta: VersionMeta) => VersionMeta,
): VersionMeta | null {
  if (!isPlace(appId, version)) return null;
  const file = metaPath(dataRoot, appId, version);
  if (!fs.existsSync(file)) return null;
  const meta = recordIn(fs.readFileSync(file, 'utf8'), file);
  if (!meta) return null;
  const changed = change(meta);
  writeRecord(dataRoot, changed);
  return changed;
}

/** Replaced as a whole: clients ask for the signature while the download that they just ended is being counted. */
export function writeRecord(dataRoot: string, meta: VersionMeta): void {
  replaceJson(metaPath(dataRoot, meta.appId, meta.version), meta, { check: isRecord });
}

function recordAt(file: string): VersionMeta | null {
  const version = fileVersion(file);
  const last = known.get(file);
  if (last?.version === version) return last.meta;
  known.delete(file);
  if (version === 'none') return null;
  const meta = deepFreeze(recordIn(textAt(file), file));
  known.set(file, { version, meta });
  return meta;
}

/** The place says which version it is, whatever somebody has edited. */
function recordIn(text: string, file: string): VersionMeta | null {
  const found = parseJson(text);
  const place = { appId: path.basename(path.dirname(file)), version: path.basename(file, '.json') };
  return isRecord(found) ? { ...(found as unknown as VersionMeta), ...place } : null;
}

function textAt(file: string): string {
  try {
    return fs.readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

function versionsIn(dataRoot: string, appId: string): string[] {
  return namesIn(appFolder(dataRoot, appId))
    .filter((name) => name.endsWith('.json'))
    .map((name) => path.basename(name, '.json'))
    .filter((version) => isPlace(appId, version));
}
