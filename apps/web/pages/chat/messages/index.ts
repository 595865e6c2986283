export { artUrl } from './artifact-card.ts';
export type { ArtifactInput } from './artifact-records.ts';
export { mdArgs, mergeArts } from './chat-artifacts.ts';
export { normalizeQuestion, type PanelQuestion, selectionLabel } from './chat-askpanel.ts';
export { fmtSize, fmtTok, friendlyError, relTime } from './chat-fmt.ts';
export {
  actionsRow,
  addMsg,
  addNotice,
  type BubbleRole,
  type MessageAttachment,
  msgHead,
} from './chat-msg.ts';
export { askNotice, clearAskNotices, closeAskPanel, onAskDone, openAskPanel } from './chat-panel.ts';
export {
  eventsFromSnapshot,
  sessionUrl,
  stepsFromSnapshot,
  type TimelineEvent,
  type TimelineStep,
  timelineFromEvents,
  traceJson,
} from './chat-runview.ts';
export { runTextHintMaybe, runViewHtml, stepsHtml } from './chat-steps.ts';
export { $, followEnd, scrollToEnd } from './conversation.ts';
export { ICON_COPY, ICON_REGEN, ICON_THUMB } from './icons.ts';
export { type MdOptions, md } from './markdown/render.ts';
export { type MdStream, streamMd } from './markdown/stream.ts';
export { elapsedText, stepText } from './step-texts.ts';
