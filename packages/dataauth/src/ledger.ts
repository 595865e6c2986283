import fs from 'node:fs';
import path from 'node:path';
import { appendLines, cachedFile, installPath, readLines, withFileLock } from '#common';
import type { DataGrant, DataKeyRecord } from '#contracts/dataauth';

/**
 * The state of `keys.jsonl`. It and `grants.jsonl` are append-only files that several processes share: a change is a new
 * line, and the last line of a thing is its state. A file is read again only when it has changed.
 */
interface Keys {
  byHash: Map<string, DataKeyRecord>;
  byId: Map<string, DataKeyRecord>;
}

interface Grants {
  byApp: Map<string, DataGrant>;
  byId: Map<string | null, DataGrant>;
}

export function dataDir(): string {
  return process.env.DATA_DIR ? path.resolve(process.env.DATA_DIR) : installPath('var', 'dataauth');
}

let readKeys = keyReader();
let readGrants = grantReader();

export function keys(): Keys {
  return readKeys(keysFile());
}

/** The app's grant in an environment, whatever its status. */
export function grantOf(appId: string, envId: string): DataGrant | null {
  return readGrants(grantsFile()).byApp.get(grantOwner(appId, envId)) ?? null;
}

/** The latest state of each grant; the one written last stands last. */
export function listedGrants(): DataGrant[] {
  return [...readGrants(grantsFile()).byId.values()];
}

/** Every line of the grant ledger, oldest first. */
export function grantLines(): DataGrant[] {
  return readLines<DataGrant>(grantsFile());
}

export function appendKeys(...records: DataKeyRecord[]): void {
  appendLines(keysFile(), records);
}

/**
 * Writes the line that `next` makes of an app's grant as it stands. Other changes wait meanwhile, in whatever process:
 * of two that begin with the same grant, the later would undo the earlier.
 */
export function changeGrant(appId: string, envId: string, next: (standing: DataGrant | null) => DataGrant): DataGrant {
  return withFileLock(grantsFile(), () => {
    const grant = next(grantOf(appId, envId));
    appendLines(grantsFile(), [grant]);
    return grant;
  });
}

function grantOwner(appId: string, envId: string): string {
  return `${envId}|${appId}`;
}

/** Forgets what was read; the next look-up reads the files. */
export function invalidate(): void {
  readKeys = keyReader();
  readGrants = grantReader();
}

/** Empties both ledgers. */
export async function resetStore(): Promise<void> {
  fs.mkdirSync(dataDir(), { recursive: true });
  for (const file of [keysFile(), grantsFile()]) fs.writeFileSync(file, '');
  invalidate();
}

const keysFile = () => path.join(dataDir(), 'keys.jsonl');
const grantsFile = () => path.join(dataDir(), 'grants.jsonl');

function keyReader(): (file: string) => Keys {
  return cachedFile((file) => {
    const lines = upToRevocation(readLines<DataKeyRecord>(file));
    return { byHash: latest(lines, (line) => line.keyHash), byId: latest(lines, (line) => line.keyId) };
  });
}

/** Leaves out what was written of a key after its revocation: another process may have been rotating it at that moment. */
function upToRevocation(lines: DataKeyRecord[]): DataKeyRecord[] {
  const revoked = new Set<string>();
  return lines.filter(({ keyId, status }) => {
    const isOver = revoked.has(keyId);
    if (status === 'revoked') revoked.add(keyId);
    return !isOver;
  });
}

function grantReader(): (file: string) => Grants {
  return cachedFile((file) => {
    const lines = readLines<DataGrant>(file);
    return {
      byApp: latest(lines, (line) => grantOwner(line.appId, line.envId)),
      byId: latest(lines, (line) => line.grantId),
    };
  });
}

/** The last line of each thing, in the order in which these lines stand in the file. */
function latest<K, T>(lines: T[], keyOf: (line: T) => K): Map<K, T> {
  const found = new Map<K, T>();
  for (const line of lines) {
    const key = keyOf(line);
    found.delete(key);
    found.set(key, line);
  }
  return found;
}
