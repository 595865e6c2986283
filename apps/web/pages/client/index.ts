export { actionDialog } from './action-dialog.ts';
export { desktopBridge } from './bridge.ts';
export { commandOf, PAGE_ORDER } from './command-keys.ts';
export { $ } from './dom.ts';
export { openOutside } from './open-outside.ts';
export { quoted, t } from './prefs.ts';
export { failed, say, showDamage } from './say.ts';
export { splitter } from './splitter.ts';
export { applyHostTheme } from './theme.ts';
