import './globals.ts';

export { mdArgs, mergeArts } from './artifacts/artifact-list.ts';
export type { ArtifactInput } from './artifacts/artifact-records.ts';
export { normalizeQuestion, type PanelQuestion, selectionLabel } from './ask/chat-askpanel.ts';
export { askNotice, clearAskNotices, closeAskPanel, onAskDone, openAskPanel } from './ask/chat-panel.ts';
export { fileToB64, fmtSize, fmtTok, friendlyError, imageNameOf, relTime } from './chat-fmt.ts';
export {
  actionsRow,
  addMsg,
  addNotice,
  type BubbleRole,
  msgHead,
  newMsg,
} from './chat-msg.ts';
export { $, followEnd, refocus, scrollToEnd } from './conversation.ts';
export { ICON_COPY, ICON_REGEN, ICON_THUMB } from './icons.ts';
export { type MdOptions, md, renderMentions } from './markdown/render.ts';
export { type MdStream, streamMd } from './markdown/stream.ts';
export {
  eventsFromSnapshot,
  sessionUrl,
  stepsFromSnapshot,
  type TimelineEvent,
  type TimelineStep,
  timelineFromEvents,
  traceJson,
} from './steps/chat-runview.ts';
export { runTextHintMaybe, runViewHtml, stepsHtml } from './steps/step-rows.ts';
export { elapsedText, stepText } from './steps/step-texts.ts';
