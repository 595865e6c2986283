/*
 * Keeps the records of what the market installed and builds the lists of installed and available
 * plugins. The records alone tell market plugins from those that came with the client: a folder
 * without one counts as builtin. The installed list joins folder, manifest, record and catalogue
 * entry by plugin id; the available list is the catalogue minus those ids.
 */
import fs from 'node:fs';
import path from 'node:path';
import { readManifest } from '#artifact';
import { anyRecord, asRecord, type DocumentStore, documentStore, isRecord, textOf } from '#common';
import type { AvailablePlugin, CatalogueEntry, InstalledPlugin, InstallRecord, PluginIndex } from '#contracts/plugins';
import { marketPaths } from './paths.ts';
import { compareVersions } from './versions.ts';

export type InstallRecords = Record<string, InstallRecord>;

export function installedState(root: string): InstallRecords {
  return installedFile(root).read();
}

function installedFile(root: string): DocumentStore<InstallRecords> {
  // A damaged file is set aside and the records start empty, so plugins installed earlier then
  // count as builtin until they are installed again.
  return documentStore<InstallRecords>(marketPaths(root).installed, anyRecord, { damaged: 'set-aside' });
}

/** What the market installed under this id; null for a plugin that came with the client. */
export function installRecord(root: string, id: string): InstallRecord | null {
  const records = installedState(root);
  // Looks at own keys only; an id such as `constructor` would otherwise find what every object
  // inherits.
  return Object.hasOwn(records, id) ? records[id]! : null;
}

export function isBuiltin(root: string, id: string): boolean {
  return installRecord(root, id) === null;
}

/** Keeps the record of a plugin, or forgets it. */
export function writeRecord(root: string, id: string, record: InstallRecord | null): void {
  installedFile(root).changeNow((records) => {
    // Deleting first serves both cases: null leaves the id out, and a new record takes the place
    // of the old one whole, without merging fields.
    delete records[id];
    if (record) records[id] = record;
  });
}

/** The entries that name a plugin, in the order of the catalogue. */
export function catalogueEntries(index: PluginIndex | undefined): CatalogueEntry[] {
  // The catalogue is only known to be a JSON object, so `plugins` may be missing or no list, and
  // its entries may be anything.
  const entries: unknown[] = Array.isArray(index?.plugins) ? index.plugins : [];
  return entries.filter((entry): entry is CatalogueEntry => isRecord(entry) && Boolean(entry.id));
}

export function installedList({ root, index }: { root: string; index?: PluginIndex }): InstalledPlugin[] {
  const { plugins } = marketPaths(root);
  if (!fs.existsSync(plugins)) return [];
  const entries = catalogueEntries(index);
  // Skips names with a leading dot, such as `.staging`, and folders without a manifest. Sorting
  // makes the order independent of the file system.
  return fs
    .readdirSync(plugins)
    .filter((id) => !id.startsWith('.') && fs.existsSync(path.join(plugins, id, 'manifest.json')))
    .sort()
    .map((id) => describeInstalled(root, id, entries));
}

function describeInstalled(root: string, id: string, entries: CatalogueEntry[]): InstalledPlugin {
  const file = path.join(marketPaths(root).plugins, id, 'manifest.json');
  const manifest = asRecord(readManifest(file));
  const record = installRecord(root, id);
  const version = textOf(manifest.version);
  // The first entry with this id counts, even if a later one has a higher version.
  const latest = entries.find((entry) => entry.id === id);
  // Without a record the manifest's modification time stands in for the installation time.
  // `updatable` needs a strictly higher version: with 1.10.0 installed, a catalogue that lists
  // 1.9.9 offers no update.
  return {
    id,
    version,
    title: textOf(manifest.title) || id,
    kind: textOf(manifest.kind) || 'tool',
    source: record ? 'market' : 'builtin',
    sha256: record?.sha256 ?? '',
    installedAt: record?.installedAt ?? fs.statSync(file).mtime.toISOString(),
    latestVersion: latest ? textOf(latest.version) : '',
    updatable: latest !== undefined && compareVersions(latest.version, version) === 1,
  };
}

/** What the catalogue offers beyond the installed plugins. */
export function availableList({
  installed,
  index,
}: {
  installed: InstalledPlugin[];
  index: PluginIndex;
}): AvailablePlugin[] {
  // Compared by id alone: a newer version of an installed plugin is not listed here but shows as
  // `updatable` in the installed list.
  const known = new Set(installed.map(({ id }) => id));
  // Optional fields get a default so that the rows are complete; a size that is no number becomes
  // 0.
  return catalogueEntries(index)
    .filter((entry) => !known.has(entry.id))
    .map((entry) => ({
      id: entry.id,
      version: entry.version,
      title: entry.title || entry.id,
      summary: entry.summary ?? '',
      kind: entry.kind || 'tool',
      provides: entry.provides ?? {},
      permissions: entry.permissions ?? {},
      size: Number(entry.size) || 0,
      minClient: entry.minClient ?? '',
      changelog: entry.changelog ?? '',
    }));
}
