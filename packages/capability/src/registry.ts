/*
 * Turns a JSON file into the list of capabilities a service can look up. `createRegistry` ties one
 * path to a cached reader, and `load` gives the raw object together with its prepared entries.
 */
import { cachedFile, isRecord, parseJsonFile } from '#common';
import type { CapabilityEntry } from '#contracts/capability';
import { handlerOf } from './handlers.ts';

export interface CapabilityRegistry {
  readonly file: string;
  /** The catalogue as the file is now: an edited one takes effect at once. */
  load(): Catalog;
}

interface Catalog {
  source: Record<string, unknown>;
  capabilities: CapabilityEntry[];
}

export function createRegistry(file: string): CapabilityRegistry {
  const read = cachedFile(readCatalog);
  return { file, load: () => read(file) };
}

function readCatalog(file: string): Catalog {
  const source: unknown = parseJsonFile(file);
  if (!isRecord(source)) throw new Error(`no capability catalogue: ${file}`);
  // A missing or non-array `capabilities` gives an empty catalogue, not an error.
  const entries = Array.isArray(source.capabilities) ? source.capabilities : [];
  return { source, capabilities: entries.map(loadEntry) };
}

function loadEntry(entry: Partial<CapabilityEntry>): CapabilityEntry {
  // Without a `tool`, the id supplies it: `device.list` becomes `device_list`.
  const tool = entry.tool ?? entry.id?.replaceAll('.', '_');
  if (!tool) throw new Error('the capability catalogue has an entry without id');
  // Set after the spread, so the file cannot claim `implemented` for itself.
  return { ...entry, tool, implemented: handlerOf(entry.id ?? '') !== null } as CapabilityEntry;
}
