/*
 * Opens an uploaded package, reads its manifest and refuses with a code for the first rule that is
 * broken.
 */
import { openZip, readJsonEntry } from '#artifact';
import { Refusal } from '#common';
import { type PackageManifest, validateManifest } from '#contracts/manifest';

/** The manifest of an uploaded package that the market would take. */
export function checkedManifest(bytes: Buffer, appId: string, version: string): PackageManifest {
  let manifest: PackageManifest;
  let names: string[];
  // Covers only opening and reading, so a broken archive and a missing or unreadable manifest all
  // become `bad_artifact`.
  try {
    const zip = openZip(bytes);
    manifest = readJsonEntry(zip, 'manifest.json') as PackageManifest;
    names = zip.names;
  } catch (error) {
    throw new Refusal('bad_artifact', String(error));
  }
  const faults = validateManifest(manifest, appId, version);
  if (faults.length) throw new Refusal('bad_manifest', faults.join());
  // A manifest without a type skips this rule.
  if (['harmony', 'android'].includes(manifest.type ?? '') && manifest.externalBuild !== true) {
    throw new Refusal('external_build_required', '制品需在外部构建链产出');
  }
  if (!names.includes(manifest.entry ?? '')) throw new Refusal('artifact_missing_entry', '包里没有入口文件');
  return manifest;
}
