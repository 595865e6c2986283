import type { VersionMeta } from '#contracts/market-apps';

/** The record of a version that was just uploaded. */
export function newVersion(given: Partial<VersionMeta>): VersionMeta {
  return {
    appId: 'pump-a',
    version: '1.0.0',
    kind: 'app',
    type: 'web',
    entry: 'index.html',
    externalBuild: false,
    artifactFile: '',
    size: 7,
    sha256: '',
    uploadedAt: '2027-01-01T00:00:00.000Z',
    ...given,
  };
}
