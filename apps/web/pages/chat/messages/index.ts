import './globals.ts';

export { mergeApprovals } from './approval/approval-area.ts';
export { type ApprovalCard, approvalsFromSteps } from './approval/chat-approval.ts';
export { mergeArts } from './artifacts/artifact-list.ts';
export type { ArtifactInput } from './artifacts/artifact-records.ts';
export { normalizeQuestion, selectionLabel } from './ask/chat-askpanel.ts';
export { askNotice, clearAskNotices, onAskDone, openAskPanel } from './ask/chat-panel.ts';
export {
  appendBubble,
  type Bubble,
  bubbleOf,
  bubbles,
  byElement,
  change,
  clearBubbles,
  messageTextOf,
  prependBubbles,
  removeBubble,
} from './bubble.ts';
export { fileToB64, fmtSize, fmtTok, friendlyError, speaksForItself } from './chat-fmt.ts';
export { addMsg, addNotice, newMsg, streamAnswer } from './chat-msg.ts';
export { $, followEnd, followSoon, scrollToEnd } from './conversation.ts';
export { copy } from './copy.ts';
export { attachVisionTag, OCR_TAG, VISION_TAG } from './images/vision-tag.ts';
export { md } from './markdown/render.ts';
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
export { changeRun } from './steps/run-changes.ts';
export { stepsHtml } from './steps/step-rows.ts';
export { elapsedText, stepText } from './steps/step-texts.ts';
export { applyAgentEvent, applyAgents, cancelRunning, mountFromHistory, showHeldWrites } from './team/chat-team.ts';
export {
  followAgain,
  goOn,
  regenerate,
  retry,
  retryStored,
  SETUP,
  TURN_ACTION,
  type TurnAction,
} from './turn-actions.ts';
