export {
  blockText,
  type DshSessionSummary,
  decodeFrames,
  frameRanges,
  parseSession,
  readSessionBuffer,
  type SessionFile,
  type SessionRecord,
  summarize,
} from '#contracts/session-files';
