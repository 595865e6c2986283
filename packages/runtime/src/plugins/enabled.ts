import path from 'node:path';
import { anyRecord, type DocumentStore, describeError, documentStore, sha256 } from '#common';
import type { EnabledSource, PluginRecord } from '#contracts/plugins';
import { recordPluginChange } from './audit.ts';
import { isPluginId, loadPlugins } from './library.ts';

export interface EnabledRequest {
  root: string;
  plugins: PluginRecord[];
  accountId?: string;
}

/** The plugins that take part for an account: its own list, else the global one, else what the manifests say. */
export function resolveEnabled(request: EnabledRequest): Set<string> {
  return enabledSourceOf(request).enabled;
}

export interface EnabledOrigin {
  /** Who decided, for every loaded plugin. */
  map: Map<string, EnabledSource>;
  fromConfig: boolean;
  fromUser: boolean;
  from: EnabledSource;
  enabled: Set<string>;
}

export function enabledSourceOf({ root, plugins, accountId = '' }: EnabledRequest): EnabledOrigin {
  const own = readUserEnabled(root, accountId);
  const global = enabledIn(documentIn(globalFile(root)).read());
  const from = own ? 'user' : global ? 'config' : 'default';
  return {
    map: new Map(plugins.map((plugin) => [plugin.id, from])),
    fromConfig: global !== null,
    fromUser: own !== null,
    from,
    enabled: new Set(own ?? global ?? enabledByDefault(plugins)),
  };
}

function enabledByDefault(plugins: PluginRecord[]): string[] {
  return plugins.filter((plugin) => plugin.defaultEnabled).map((plugin) => plugin.id);
}

/** The account's own list; null when it has none. The name of its file is a hash, so two accounts may share one. */
export function readUserEnabled(root: string, accountId: string): string[] | null {
  const file = userEnabledFile(root, accountId);
  const document = file ? documentIn(file).read() : {};
  return document.account === accountId ? enabledIn(document) : null;
}

function enabledIn({ enabled }: Record<string, unknown>): string[] | null {
  return Array.isArray(enabled) ? enabled.map(String) : null;
}

function documentIn(file: string): DocumentStore<Record<string, unknown>> {
  return documentStore<Record<string, unknown>>(file, anyRecord, { damaged: 'set-aside' });
}

function globalFile(root: string): string {
  return path.join(root, 'config', 'plugins.json');
}

/** Where an account's own list is kept; empty for an id that can't have one. Ids may be any text, so they are hashed. */
export function userEnabledFile(root: string, accountId: string): string {
  const id = accountId.trim();
  if (!id || id.length > 128) return '';
  return path.join(root, 'var', 'plugins', 'users', `${sha256(id).slice(0, 16)}.json`);
}

export interface EnabledChange {
  root: string;
  id: string;
  enabled: unknown;
  /** Who asked for it. */
  actor?: string;
  accountId?: string;
  /** `global` changes the list of everybody who has none of their own. */
  scope?: string;
}

export type EnabledChanged =
  { ok: true; enabled: boolean; audit: boolean; scope: 'user' | 'global' } | { ok: false; error: string };

/** Switches a plugin on or off, from the next turn on. */
export function writeEnabled(change: EnabledChange): EnabledChanged {
  const { root, id, enabled, actor = 'unknown', accountId = '', scope } = change;
  if (!isPluginId(id)) return { ok: false, error: 'bad_plugin_id' };
  const { plugins } = loadPlugins({ root });
  if (!plugins.some((plugin) => plugin.id === id)) return { ok: false, error: 'plugin_not_found' };
  if (typeof enabled !== 'boolean') return { ok: false, error: 'bad_body' };
  const own = accountId !== '' && scope !== 'global';
  const file = own ? userEnabledFile(root, accountId) : globalFile(root);
  if (!file) return { ok: false, error: 'bad_account' };
  // an account's first change starts from what was enabled for it until now
  const ids = resolveEnabled({ root, plugins, accountId: own ? accountId : '' });
  if (enabled) ids.add(id);
  else ids.delete(id);
  try {
    documentIn(file).changeNow((document) => {
      document.enabled = [...ids];
      document.account = own ? accountId : undefined;
    });
  } catch (error) {
    return { ok: false, error: `write_failed:${describeError(error)}` };
  }
  const audit = recordPluginChange(root, {
    action: enabled ? 'enable' : 'disable',
    id,
    actor,
    source: own ? 'api:user' : 'api:global',
    ...(own && { account: accountId }),
  });
  return { ok: true, enabled, audit, scope: own ? 'user' : 'global' };
}
