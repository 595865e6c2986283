export { actionDialog } from './action-dialog.ts';
export { desktopBridge } from './bridge.ts';
export { copyText } from './copy.ts';
export { clockTime, monthAndDay, twoDigits } from './formats.ts';
export { type IconName, icon } from './icons.ts';
export { latest } from './latest.ts';
export { type Layer, layer } from './layer.ts';
export { onMessage, type ShellMessage, tellShell } from './messages.ts';
export { quoted, t } from './prefs.ts';
export {
  failureText,
  type Reply,
  type RequestOptions,
  readEvents,
  request,
  type StreamEnd,
} from './request.ts';
export { store, tabStore } from './store.ts';
export { toast } from './toast.ts';
