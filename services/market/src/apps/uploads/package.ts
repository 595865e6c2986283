/*
 * Reads an app package and holds it to its own manifest, in two steps. `readPackage` opens the
 * archive and judges the manifest; `requireComplete` works on the result alone, without the file,
 * so the caller can run it later, under its locks.
 */
import { parseManifest } from '#artifact';
import { isRecord, Refusal } from '#common';
import type { ManifestType } from '#contracts/manifest';
import { type Contents, lookInto, MOST_MANIFEST, requireSound, type Upload } from './contents.ts';

/** Reads an app package, which brings its manifest along. */
export async function readPackage(upload: Upload): Promise<Contents> {
  const { found, names } = await lookInto(upload.file, '.vapp ', async (zip) => {
    // Whatever throws in here leaves `lookInto` as `bad_artifact`; the manifest's content is
    // judged only after the archive is closed.
    return { found: parseManifest(await zip.read('manifest.json', MOST_MANIFEST)), names: zip.names };
  });
  requireSound(found, upload);
  const manifest = isRecord(found) ? found : {};
  return {
    manifest,
    type: (manifest.type || 'web') as ManifestType,
    artifactFormat: 'vapp',
    names,
    entries: names.length,
  };
}

/** Refuses a package that lacks what its manifest promises. */
export function requireComplete({ manifest, type, names }: Contents): void {
  const { entry, externalBuild } = manifest;
  if ((type === 'harmony' || type === 'android') && externalBuild !== true) {
    const why = '制品需在外部构建链产出，manifest 必须声明 externalBuild:true';
    throw new Refusal('external_build_required', `${type} ${why}`);
  }
  if (entry && !names.includes(String(entry)))
    throw new Refusal('artifact_missing_entry', `制品里找不到入口文件：${entry}`);
  // Other types may leave the entry out.
  if (type === 'cs' && !entry)
    throw new Refusal('artifact_missing_entry', 'CS 应用必须在 manifest.entry 指定可执行入口');
}
