export { type ArtifactInput, mergeArts } from './chat-artifacts.ts';
export { keyToAction, normalizeQuestion, type PanelQuestion, selectionLabel } from './chat-askpanel.ts';
export { fmtSize, fmtTok, friendlyError, relTime } from './chat-fmt.ts';
export {
  $,
  actionsRow,
  addMsg,
  addNotice,
  artUrl,
  type BubbleRole,
  followEnd,
  ICON_COPY,
  ICON_REGEN,
  ICON_THUMB,
  type MessageAttachment,
  mdArgs,
  msgHead,
  scrollToEnd,
} from './chat-msg.ts';
export { askNotice, clearAskNotices, closeAskPanel, onAskDone, openAskPanel } from './chat-panel.ts';
export {
  elapsedText,
  eventsFromSnapshot,
  sessionUrl,
  stepsFromSnapshot,
  stepText,
  type TimelineEvent,
  type TimelineStep,
  timelineFromEvents,
  traceJson,
} from './chat-runview.ts';
export { runTextHintMaybe, runViewHtml, stepsHtml } from './chat-steps.ts';
export { type MdOptions, md } from './markdown/render.ts';
export { type MdStream, streamMd } from './markdown/stream.ts';
