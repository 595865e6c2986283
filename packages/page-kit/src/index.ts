export { type ActionDialogOptions, actionDialog } from './action-dialog.ts';
export { facts } from './blocks/facts.ts';
export { type PageState, pageState } from './blocks/page-state.ts';
export { type ConfirmOptions, confirm, dialog, drawer, type SheetOptions } from './blocks/sheets.ts';
export { type StatTile, statTiles } from './blocks/stat-tiles.ts';
export { statusTag, type Tone } from './blocks/status.ts';
export { type Tab, tabs } from './blocks/tabs.ts';
export { pageHead, titled, twoLines } from './blocks/titled.ts';
export { whileBusy } from './blocks/while-busy.ts';
export { type Address, goTo, noteInAddress, readAddress } from './console/address.ts';
export { type Bar, consoleBar, LOGO, otherConsoles, type ViewLink, wayTo } from './console/bar.ts';
export { type ConsoleFrame, type ConsoleOptions, consoleFrame } from './console/frame.ts';
export { consoleSession, type Person, type Session, type SessionOptions, type SignIn } from './console/session.ts';
export type { View } from './console/views.ts';
export { copyText } from './copy.ts';
export type { Choice, Control, Field, Values } from './form/fields.ts';
export { type Form, type FormOptions, form, type Outcome, type SubmitButton } from './form/form.ts';
export { type FormDialogOptions, formDialog } from './form/form-dialog.ts';
export { type SendFileOptions, sendFile } from './form/send-file.ts';
export { type UploadField, type UploadOptions, uploadField } from './form/upload-field.ts';
export {
  clockSeconds,
  clockTime,
  dayAndTime,
  exactTime,
  fileSize,
  monthAndDay,
  orDash,
  shortNumber,
  timeAgo,
  twoDigits,
} from './formats.ts';
export { type IconName, icon } from './icons.ts';
export { latest } from './latest.ts';
export { type Layer, type LayerOptions, layer } from './layer.ts';
export { onMessage, type ShellMessage, tellChildren, tellFrames, tellShell } from './messages.ts';
export { mount } from './mount.ts';
export {
  failureText,
  type Reply,
  type RequestOptions,
  readEvents,
  replyOf,
  request,
  type StreamEnd,
  wholeReply,
} from './request.ts';
export { saveFile } from './save-file.ts';
export { sayAloud } from './say-aloud.ts';
export { type Store, store, tabStore } from './store.ts';
export type { Column, DataTable, TableAnswer, TableOptions } from './table/options.ts';
export { dataTable } from './table/table.ts';
export { toast, toastFor } from './toast.ts';
