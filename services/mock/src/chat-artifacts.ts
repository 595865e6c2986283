/** The files that chat turns leave in the workspace: which may be kept, how they are named, and who gathers them. */
export {
  type ArtifactCandidate,
  type ArtifactCollector,
  artifactCandidateOf,
  artifactCandidatesOf,
  createArtifactCollector,
} from './chat-artifacts/collector.ts';
export {
  ARTIFACT_DOWNLOAD_ONLY_KINDS,
  ARTIFACT_EXT_WHITELIST,
  ARTIFACT_KIND_BY_EXT,
  ARTIFACT_MAX_BYTES,
  ARTIFACT_PREVIEW_KINDS,
  type ArtifactInspection,
  artifactKindOf,
  type CheckedFile,
  checkArtifactFile,
  type InspectedFile,
  inspectArtifactFile,
  measure,
  type Rejection,
  type RejectionCode,
  relativeInside,
  unreadable,
  workspaceRootOf,
} from './chat-artifacts/file-check.ts';
export { ARTIFACT_SOURCE_PRIORITY, parseArtifactId, sourceLabel } from './chat-artifacts/records.ts';
