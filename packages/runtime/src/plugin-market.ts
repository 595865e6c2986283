export { fetchIndex, marketConfig, readCachedIndex } from './plugin-market/catalogue.ts';
export { downloadBytes, urlAllowed } from './plugin-market/download.ts';
export { failure, type MarketFailure } from './plugin-market/failure.ts';
export { type Installed, installPlugin, uninstallPlugin } from './plugin-market/install.ts';
export { inspectPackage, MAX_ENTRIES, MAX_UNZIPPED_BYTES } from './plugin-market/package.ts';
export { marketPaths } from './plugin-market/paths.ts';
export {
  availableList,
  catalogueEntries,
  installedList,
  installedState,
  installRecord,
  isBuiltin,
} from './plugin-market/records.ts';
export { loadTrustKey, verifyBuffer } from './plugin-market/trust.ts';
export { compareVersions } from './plugin-market/versions.ts';
