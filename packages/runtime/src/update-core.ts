/**
 * Whether a newer client exists, and how its installer is fetched and verified. The gateway's update card and the
 * desktop client's updater both ask here, so they never disagree. Nothing is kept between two calls.
 */
export { type CheckRequest, type CheckResult, checkForUpdate, refusalOf } from './update-core/check.ts';
export { DEFAULT_UPDATE_CONFIG, isAllowedUrl, readUpdateConfig, type UpdateConfig } from './update-core/config.ts';
export {
  type DownloadProgress,
  type DownloadRequest,
  type DownloadResult,
  downloadArtifact,
  pendingDownloadPath,
  promoteDownload,
  resolveDownloadUrl,
} from './update-core/download.ts';
export { classifyNetworkError, describeUpdateError } from './update-core/errors.ts';
export { buildCheckUrl, DEFAULT_PLATFORM, normalizeLatest } from './update-core/feed.ts';
export {
  type Artifact,
  loadTrustRoot,
  sha256File,
  sha256Hex,
  type VerifyResult,
  verifyArtifact,
} from './update-core/verify.ts';
export { classifyUpdate, compareVersions, parseVersion } from './update-core/versions.ts';
