import fs from 'node:fs';
import path from 'node:path';
import { isFile } from './files.ts';

/** The names in a folder; none when it can't be read. */
export function namesIn(folder: string): string[] {
  try {
    return fs.readdirSync(folder);
  } catch {
    return [];
  }
}

const collator = new Intl.Collator('und');

/**
 * All files below a folder, with `/` between the parts of their names. Links to files are followed, links to folders
 * aren't: they may lead in a circle. The order is the same on every machine, for it decides about a package's digest.
 */
export function filesBelow(folder: string, isLeftOut: (name: string) => boolean, prefix = ''): string[] {
  return fs
    .readdirSync(folder, { withFileTypes: true })
    .filter(({ name }) => !isLeftOut(name))
    .sort((a, b) => collator.compare(a.name, b.name) || (a.name < b.name ? -1 : 1))
    .flatMap((entry) => {
      const place = path.join(folder, entry.name);
      if (entry.isDirectory()) return filesBelow(place, isLeftOut, `${prefix}${entry.name}/`);
      return isFile(place) ? [prefix + entry.name] : [];
    });
}
