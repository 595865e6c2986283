export { enabledSourceOf, readUserEnabled, resolveEnabled, userEnabledFile, writeEnabled } from './plugins/enabled.ts';
export { isPluginId, loadPlugins } from './plugins/library.ts';
export { assemblePatches, assemblePersona } from './plugins/mount.ts';
export { selectPlugins } from './plugins/select.ts';
export { pluginDetail, pluginStatus, pluginSummary } from './plugins/views.ts';
