/*
 * Gathers the deployment descriptor of a version from its record. Where the record lacks an entry
 * or a type, the manifest is asked next. Empty strings count as missing, so entry and the
 * signature fields end as null and the algorithm as 'none'. The environment passed in applies when
 * the version names none.
 */
import { textOf } from '#common';
import { CONTRACTS_VERSION } from '#contracts/manifest';
import type { DeploymentDescriptor, VersionMeta } from '#contracts/market-apps';
import { typeOf } from './native.ts';

/** What a published version promises, so that whoever fetches it can check what came. */
export function descriptorOf(meta: VersionMeta, environmentId: string): DeploymentDescriptor {
  const { appId, version, size, sha256, manifest = {} } = meta;
  return {
    appId,
    version,
    type: typeOf(meta),
    entry: meta.entry || textOf(manifest.entry) || null,
    externalBuild: meta.externalBuild === true || manifest.externalBuild === true,
    size,
    sha256,
    signature: {
      alg: meta.signature || 'none',
      value: meta.signatureB64 || null,
      signedAt: meta.signedAt || null,
    },
    downloadPath: `/market/dl/${appId}/${version}`,
    environmentId: meta.environmentId || environmentId,
    contractsVersion: CONTRACTS_VERSION,
  };
}
