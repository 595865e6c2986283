export { actionDialog } from './action-dialog.ts';
export { desktopBridge } from './bridge.ts';
export { quoted, t } from './prefs.ts';
