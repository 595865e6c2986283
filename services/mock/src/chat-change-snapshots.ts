/** What each turn changed in the text files of the workspace: found, kept for a while, and shown as a diff. */
export {
  buildTurnRecord,
  type ChangeTurnRecord,
  changeIdOf,
  changeRowOf,
  parseChangeId,
  pruneTurns,
  readTurnRecord,
  safeIdPart,
  saveTurnRecord,
  snapshotRootOf,
  turnFileOf,
} from './chat-change-snapshots/change-records.ts';
export {
  CHANGE_MAX_FILE_BYTES,
  type ChangeEntry,
  createChangeWatcher,
  isTextKind,
} from './chat-change-snapshots/change-watcher.ts';
export { countChanges, unifiedDiff } from './chat-change-snapshots/unified-diff.ts';
