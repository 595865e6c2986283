import fs from 'node:fs';
import path from 'node:path';
import { readManifest } from '#artifact';
import { cachedFile, resolveInside } from '#common';
import type { PluginManifest, PluginReason, PluginRecord } from '#contracts/plugins';

const PLUGIN_ID = /^[a-z0-9-]{2,32}$/;
const REQUIRED = ['id', 'version', 'kind', 'title'] as const;

export function isPluginId(id: unknown): id is string {
  return PLUGIN_ID.test(String(id ?? ''));
}

export interface LoadedPlugins {
  /** In the order of their ids, which is the order in which they take part in a turn. */
  plugins: PluginRecord[];
  errors: PluginReason[];
}

/** Reads every plugin that is installed; one with a faulty manifest is reported and the others load. */
export function loadPlugins({ root }: { root: string }): LoadedPlugins {
  const folder = path.join(root, 'plugins');
  const loaded: LoadedPlugins = { plugins: [], errors: [] };
  if (!fs.existsSync(folder)) return loaded;
  for (const id of fs.readdirSync(folder)) {
    const { found, entry } = pluginOf(path.join(folder, id, 'manifest.json'));
    if (found === null) continue;
    if (typeof found === 'string') loaded.errors.push({ id, reason: found });
    else if (entry !== null && !fs.existsSync(entry)) {
      loaded.errors.push({ id, reason: `mcp_entry_missing:${found.runtime?.mcp}` });
    } else loaded.plugins.push(found);
  }
  loaded.plugins.sort((a, b) => (a.id < b.id ? -1 : 1));
  return loaded;
}

interface KnownPlugin {
  /** The plugin, the reason why it can't be used, or null for a folder that holds none. */
  found: PluginRecord | string | null;
  /** The program of its tools, which may come and go; null when it has none. */
  entry: string | null;
}

/** Pages and turns ask for the whole library all the time; a manifest is read again only when it has changed. */
const pluginOf = cachedFile((file): KnownPlugin => {
  if (!fs.existsSync(file)) return { found: null, entry: null };
  const dir = path.dirname(file);
  const found = readPlugin(path.basename(dir), dir);
  const entry = typeof found === 'string' ? undefined : found.runtime?.mcp;
  return { found, entry: entry ? (resolveInside(dir, String(entry)) ?? '') : null };
});

function readPlugin(id: string, dir: string): PluginRecord | string {
  const manifest = readManifest(path.join(dir, 'manifest.json')) as PluginManifest | null;
  if (!manifest) return 'manifest_not_json';
  const missing = REQUIRED.filter((name) => !manifest[name]);
  if (missing.length) return `manifest_missing:${missing.join(',')}`;
  if (manifest.id !== id) return `manifest_id_mismatch:${manifest.id}`;
  return {
    ...manifest,
    dir,
    tools: listOf(manifest.provides?.tools),
    modes: listOf(manifest.provides?.modes),
    defaultEnabled: manifest.default !== false,
  };
}

function listOf(value: unknown): string[] {
  return Array.isArray(value) ? value.map(String) : [];
}
