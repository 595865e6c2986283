/** How an app package gets into an environment. */
export { type DownloadedArtifact, downloadArtifactToCache } from './unpack/download.ts';
export { extractVapp, isPackage, type UnpackedApp } from './unpack/extract.ts';
export { staticServerScript } from './unpack/static-server.ts';
