/**
 * The ledger of client releases: one file for each version, the installers, a pointer to the current release of each
 * platform, an audit trail and an archive, all in one data folder. A build keeps its bytes from upload to publication.
 */
export { appendAudit, readAudit } from './ledger/audit.ts';
export { currentRelease, type ReleasePointer, readState, setCurrent } from './ledger/current.ts';
export { archiveRelease, deleteRelease, finishRenames, renameRelease } from './ledger/moves.ts';
export {
  artifactDir,
  artifactFile,
  artifactName,
  auditFile,
  incomingDir,
  releaseFile,
  stateFile,
  supersededDir,
} from './ledger/places.ts';
export {
  changeLedger,
  ensureRoot,
  ledgerChanges,
  listReleases,
  readRelease,
  writeRelease,
} from './ledger/records.ts';
export { baseVersion, compareVersion, isValidPlatform, isValidVersion, USUAL_PLATFORM } from './ledger/versions.ts';
