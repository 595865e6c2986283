export { followOtherTabs, migrateChoices, showChoices } from './choices.ts';
export {
  applyMode,
  closeModeMenu,
  initMode,
  openModeMenu,
  REPLY_MODES,
  readMode,
  renderModeMenu,
} from './reply-mode.ts';
export { initSessionPlugins, readSessionPlugins, renderSessionPlugins } from './session-plugins.ts';
