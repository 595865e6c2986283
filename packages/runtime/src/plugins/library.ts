import fs from 'node:fs';
import path from 'node:path';
import { readJson, resolveInside } from '#common';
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
    const dir = path.join(folder, id);
    if (!fs.existsSync(path.join(dir, 'manifest.json'))) continue;
    const found = loadPlugin(id, dir);
    if (typeof found === 'string') loaded.errors.push({ id, reason: found });
    else loaded.plugins.push(found);
  }
  loaded.plugins.sort((a, b) => (a.id < b.id ? -1 : 1));
  return loaded;
}

/** The plugin, or the reason why it can't be used. */
function loadPlugin(id: string, dir: string): PluginRecord | string {
  const manifest = readJson<PluginManifest | null>(path.join(dir, 'manifest.json'), null);
  if (!manifest) return 'manifest_not_json';
  const missing = REQUIRED.filter((name) => !manifest[name]);
  if (missing.length) return `manifest_missing:${missing.join(',')}`;
  if (manifest.id !== id) return `manifest_id_mismatch:${manifest.id}`;
  const entry = manifest.runtime?.mcp;
  if (entry && !fs.existsSync(resolveInside(dir, String(entry)) ?? '')) return `mcp_entry_missing:${entry}`;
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
