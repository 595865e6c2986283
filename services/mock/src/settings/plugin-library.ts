import { installRoot } from '#common';
import type { PluginLibrary, ReplyModeChoice } from '#contracts/settings';
import { enabledSourceOf, loadPlugins, MODE_IDS, MODES, pluginSummary, selectPlugins } from '#runtime';

/** Every plugin, with whether it takes part in the account's turns and why not. */
export function pluginLibrary(accountId = ''): PluginLibrary {
  const root = installRoot();
  const { plugins, errors } = loadPlugins({ root });
  const { enabled, from, map } = enabledSourceOf({ root, plugins, accountId });
  const items = pluginSummary({ plugins, source: map, ...selectPlugins({ root, plugins, enabled }) });
  return { items, errors, source: from, account: accountId || null };
}

export function replyModes(): ReplyModeChoice[] {
  return MODE_IDS.map((id) => {
    const { label, desc, budget, maxLines } = MODES[id];
    return { id, label, desc, budget, maxLines };
  });
}
