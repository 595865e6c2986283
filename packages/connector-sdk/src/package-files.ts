import { createPrivateKey } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import type { ZipEntry } from '#artifact';
import { filesBelow } from '#common';

const LIBRARIES = 'node_modules';
const PACKAGE = /\.lconn(\.sig)?$/i;

const isLeftOut = (name: string) => name.startsWith('.') || name === LIBRARIES || PACKAGE.test(name);

/**
 * The files of a connector as they are packed: the manifest first, then the others in the order of their names. Earlier
 * packages stay out, the key that signs them too, and whatever `leaveOut` names.
 */
export function packageFiles(folder: string, leaveOut: string[]): ZipEntry[] {
  const skipped = new Set(leaveOut.map(realPath));
  const found = filesBelow(folder, isLeftOut)
    .filter((file) => file !== 'manifest.json' && !skipped.has(realPath(path.join(folder, file))))
    .map((file) => ({ name: file, data: fs.readFileSync(path.join(folder, file)) }))
    .filter(({ data }) => !isSigningKey(data));
  return [{ name: 'manifest.json', data: fs.readFileSync(path.join(folder, 'manifest.json')) }, ...found];
}

function realPath(file: string): string {
  try {
    return fs.realpathSync(file);
  } catch {
    return path.resolve(file);
  }
}

/** Connectors may bring keys for their own connections; those that sign packages are Ed25519. */
function isSigningKey(data: Buffer): boolean {
  if (!data.includes('PRIVATE KEY-----')) return false;
  try {
    return createPrivateKey(data).asymmetricKeyType === 'ed25519';
  } catch {
    return false;
  }
}
