import fs from 'node:fs';
import path from 'node:path';
import { isRecord, namesIn, readJson, replaceJson, serial } from '#common';
import type { ClientRelease } from '#contracts/releases';
import { releaseFile, releasesDir } from './places.ts';
import { compareVersion, isValidVersion } from './versions.ts';

/** Creates the folders of a ledger. */
export async function ensureRoot(root: string): Promise<void> {
  for (const name of ['releases', 'artifacts', 'audit']) fs.mkdirSync(path.join(root, name), { recursive: true });
}

/**
 * Runs a change to the ledger alone, from its first look to its last write: two submissions must not take the same
 * number, and a counted download must not bring back an old status.
 */
export function changeLedger<T>(root: string, change: () => Promise<T> | T): Promise<T> {
  return serial(`releases:${path.resolve(root)}`, change);
}

/** The record of a version; null when there is none, or none that can be read. */
export async function readRelease(root: string, version: string): Promise<ClientRelease | null> {
  return isValidVersion(version) ? recordIn(releaseFile(root, version)) : null;
}

/** All records, the newest version first. A damaged one is left out. */
export async function listReleases(root: string): Promise<ClientRelease[]> {
  return namesIn(releasesDir(root))
    .filter((name) => name.endsWith('.json'))
    .map((name) => recordIn(path.join(releasesDir(root), name)))
    .filter((record) => record !== null)
    .sort((a, b) => compareVersion(b.version, a.version));
}

function recordIn(file: string): ClientRelease | null {
  return readJson<ClientRelease | null>(file, null, isClientRelease);
}

function isClientRelease(found: unknown): found is ClientRelease {
  return isRecord(found) && typeof found.version === 'string' && isValidVersion(found.version);
}

let changes = 0;

/** How often this process has changed a ledger: what was worked out before another change may be wrong. */
export const ledgerChanges = () => changes;

export function noteChange(): void {
  changes++;
}

export async function writeRelease(root: string, record: ClientRelease): Promise<ClientRelease> {
  const written = { ...record, updatedAt: new Date().toISOString() };
  replaceJson(releaseFile(root, record.version), written, { check: isClientRelease });
  noteChange();
  return written;
}

export function removeRecord(root: string, version: string): void {
  fs.rmSync(releaseFile(root, version), { force: true });
  noteChange();
}
