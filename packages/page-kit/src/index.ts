export { type ActionDialogOptions, actionDialog } from './action-dialog.ts';
export { copyText } from './copy.ts';
export { clockTime, monthAndDay, twoDigits } from './formats.ts';
export { type IconName, icon } from './icons.ts';
export { latest } from './latest.ts';
export { type Layer, type LayerOptions, layer } from './layer.ts';
export { onMessage, type ShellMessage, tellFrames, tellShell } from './messages.ts';
export { mount } from './mount.ts';
export {
  failureText,
  type Reply,
  type RequestOptions,
  readEvents,
  request,
  type StreamEnd,
} from './request.ts';
export { type Store, store, tabStore } from './store.ts';
export { toast } from './toast.ts';
