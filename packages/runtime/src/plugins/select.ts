/*
 * Sorts loaded plugins into active and disabled ones in a single pass, where an earlier plugin's
 * claim on a tool shuts out a later one.
 */
import type { PluginReason, PluginRecord } from '#contracts/plugins';
import { resolveEnabled } from './enabled.ts';

/**
 * Each plugin passed in lands in exactly one list.
 */
export interface PluginChoice {
  active: PluginRecord[];
  disabled: PluginReason[];
}

/** The plugins that take part. Of two that offer the same tool, the one with the smaller id keeps it. */
export function selectPlugins({
  root,
  plugins,
  enabled = resolveEnabled({ root, plugins }),
}: {
  root: string;
  plugins: PluginRecord[];
  enabled?: Set<string>;
}): PluginChoice {
  const choice: PluginChoice = { active: [], disabled: [] };
  const holders = new Map<string, string>();
  for (const plugin of plugins) {
    // Looked up before this plugin claims anything, so it can't conflict with itself.
    const contested = plugin.tools.find((tool) => holders.has(tool));
    if (!enabled.has(plugin.id)) {
      choice.disabled.push({ id: plugin.id, reason: 'not_enabled' });
    } else if (contested !== undefined) {
      choice.disabled.push({ id: plugin.id, reason: `tool_conflict:${contested}:${holders.get(contested)}` });
    } else {
      choice.active.push(plugin);
      // Disabled plugins claim nothing, which leaves their tools free for later ones.
      for (const tool of plugin.tools) holders.set(tool, plugin.id);
    }
  }
  return choice;
}
