import { createPrivateKey } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import type { ZipEntry } from '#artifact';

/** Case counts less than letters, and the order is the same on every machine: it decides about the package's digest. */
const collator = new Intl.Collator('en');
const LIBRARIES = 'node_modules';
const PACKAGE = /\.lconn(\.sig)?$/i;

/**
 * The files of a connector as they are packed: the manifest first, then the others in the order of their names. Earlier
 * packages stay out, the key that signs them too, and whatever `leaveOut` names.
 */
export function packageFiles(folder: string, leaveOut: string[]): ZipEntry[] {
  const skipped = new Set(leaveOut.map(realPath));
  const found = filesBelow(folder)
    .filter((file) => file !== 'manifest.json' && !skipped.has(realPath(path.join(folder, file))))
    .map((file) => ({ name: file, data: fs.readFileSync(path.join(folder, file)) }))
    .filter(({ data }) => !isSigningKey(data));
  return [{ name: 'manifest.json', data: fs.readFileSync(path.join(folder, 'manifest.json')) }, ...found];
}

/** Names with `/` between their parts. Links to folders aren't followed: they may lead in a circle. */
function filesBelow(folder: string, prefix = ''): string[] {
  return fs
    .readdirSync(folder, { withFileTypes: true })
    .filter(({ name }) => !name.startsWith('.') && name !== LIBRARIES && !PACKAGE.test(name))
    .sort((a, b) => collator.compare(a.name, b.name) || (a.name < b.name ? -1 : 1))
    .flatMap((entry) => {
      const file = path.join(folder, entry.name);
      if (entry.isDirectory()) return filesBelow(file, `${prefix}${entry.name}/`);
      return fs.statSync(file, { throwIfNoEntry: false })?.isFile() ? [prefix + entry.name] : [];
    });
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
