/*
 * Builds the plugin page and the list of reply modes from what the runtime loads. Loaded plugins
 * go through the enabled choice and the selection into a summary, to which a note on a damaged
 * choice file is added.
 */
import { installPath, installRoot } from '#common';
import type { PluginLibrary } from '#contracts/plugins';
import type { Damaged, ReplyModeChoice } from '#contracts/settings';
import { enabledSourceOf, loadPlugins, MODE_IDS, MODES, pluginSummary, selectPlugins, userEnabledFile } from '#runtime';
import { damageOf } from './damage.ts';

/** Every plugin, with whether it takes part in the account's turns and why not. */
export function pluginLibrary(accountId = ''): PluginLibrary {
  // One load serves all the steps below, so choice, selection and summary speak of the same
  // plugins.
  const root = installRoot();
  const { plugins, errors } = loadPlugins({ root });
  const { enabled, from, map } = enabledSourceOf({ root, plugins, accountId });
  const items = pluginSummary({ plugins, source: map, ...selectPlugins({ root, plugins, enabled }) });
  return { items, errors, source: from, account: accountId || null, ...choiceDamage(accountId) };
}

/** The account's own choice comes before the one for everybody. */
function choiceDamage(accountId: string): Damaged {
  const own = userEnabledFile(installRoot(), accountId);
  const damaged = own ? damageOf(own, '现在按所有人共用的启停状态处理') : {};
  // One message at most is returned. The shared file is looked at only when the account has no
  // file of its own or that file is in order or missing.
  return damaged.damage ? damaged : damageOf(installPath('config', 'plugins.json'), '现在按插件自己的默认启停处理');
}

export function replyModes(): ReplyModeChoice[] {
  return MODE_IDS.map((id) => {
    const { label, desc, budget, maxLines } = MODES[id];
    return { id, label, desc, budget, maxLines };
  });
}
