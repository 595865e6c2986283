import type { EnabledSource, PluginDetail, PluginReason, PluginRecord, PluginSummary } from '#contracts/plugins';
import { resolveEnabled } from './enabled.ts';
import { loadPlugins } from './library.ts';
import { type PluginChoice, selectPlugins } from './select.ts';

/** The plugins as the plugin pages list them. */
export function pluginSummary({
  plugins,
  active,
  disabled,
  source,
}: PluginChoice & { plugins: PluginRecord[]; source?: Map<string, EnabledSource> }): PluginSummary[] {
  return plugins.map((plugin) => {
    const enabled = active.some(({ id }) => id === plugin.id);
    const reason = disabled.find(({ id }) => id === plugin.id)?.reason ?? 'not_enabled';
    return {
      id: plugin.id,
      title: plugin.title,
      summary: plugin.summary ?? '',
      kind: plugin.kind,
      version: plugin.version,
      tools: plugin.tools,
      modes: plugin.modes,
      permissions: plugin.permissions ?? {},
      default: plugin.defaultEnabled,
      source: source?.get(plugin.id) ?? 'default',
      mcp: plugin.runtime?.mcp ?? '',
      personaDir: plugin.persona?.dir ?? '',
      enabled,
      reason: enabled ? '' : reason,
    };
  });
}

/** One plugin with what its manifest asks for; null when no such plugin is installed. */
export function pluginDetail({
  root,
  id,
  accountId,
  enabled,
}: {
  root: string;
  id: string;
  accountId?: string;
  enabled?: Set<string>;
}): PluginDetail | null {
  const { plugins } = loadPlugins({ root });
  const choice = selectPlugins({ root, plugins, enabled: enabled ?? resolveEnabled({ root, plugins, accountId }) });
  const plugin = plugins.find((one) => one.id === id);
  if (!plugin) return null;
  const [summary] = pluginSummary({ plugins: [plugin], ...choice });
  const { runtime, permissions, persona } = plugin;
  return {
    ...summary!,
    detail: { runtime: runtime ?? null, permissions: permissions ?? {}, persona: persona ?? null },
  };
}

/** Which plugins take part in a turn, and why the others don't. */
export interface PluginStatus {
  total: number;
  active: string[];
  disabled: PluginReason[];
}

/** `enabled` is a session's own list. It switches tools only: a session without any plugin still has its reply modes. */
export function pluginStatus({ root, enabled }: { root: string; enabled?: string[] }): PluginStatus {
  const { plugins, errors } = loadPlugins({ root });
  const withoutTools = plugins.filter((plugin) => plugin.tools.length === 0).map((plugin) => plugin.id);
  const own = Array.isArray(enabled) ? new Set([...enabled.map(String), ...withoutTools]) : undefined;
  const { active, disabled } = selectPlugins({ root, plugins, enabled: own });
  return { total: plugins.length, active: active.map(({ id }) => id), disabled: [...disabled, ...errors] };
}
