import { buildZip } from '#artifact';
import { sha256 } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { putArtifact } from '../../services/market/src/store.ts';
import type { TestMarket } from './market.ts';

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

/** Puts a version of `pump-a` into a market's store, published unless told otherwise; `files` are the package's. */
export async function publish(
  market: Pick<TestMarket, 'dataRoot'>,
  meta: Partial<VersionMeta> = {},
  files: Record<string, string> = { 'index.html': '<h1>1.0.0</h1>' },
): Promise<Buffer> {
  const entries = Object.entries({ 'manifest.json': '{}', ...files });
  const bytes = buildZip(entries.map(([name, text]) => ({ name, data: Buffer.from(text) })));
  await store(market, meta, bytes);
  return bytes;
}

/** The same for what is no package. */
export async function store(market: Pick<TestMarket, 'dataRoot'>, meta: Partial<VersionMeta>, bytes: Buffer) {
  const version = newVersion({ status: 'published', sha256: sha256(bytes), size: bytes.length, ...meta });
  await putArtifact(market.dataRoot, version, bytes, '', `${version.version}${meta.artifactExt ?? '.vapp'}`);
}
