/*
 * Decides whether a zip may be installed as a plugin, without writing to disk. Cheap checks on the
 * entry names come first, then unpacking under a size limit, then the manifest's id and version.
 * The first check that fails ends the inspection with its own code; success hands back the
 * unpacked files, so the caller writes exactly what was checked.
 */
import { openZip, parseManifest, unpackFiles, type ZipEntry, type ZipReader } from '#artifact';
import { describeError, isRecord, textOf } from '#common';
import { isPluginId } from '../plugins/library.ts';
import { failure, type MarketFailure } from './failure.ts';

export const MAX_ENTRIES = 2000;
/**
 * 50 × 1,048,576 = 52,428,800 bytes.
 */
export const MAX_UNZIPPED_BYTES = 50 << 20;

export interface InspectedPackage {
  ok: true;
  files: ZipEntry[];
  manifest: { id: string; version: string };
}

/** Unpacks a plugin package in memory, if it is one that may be installed. */
export function inspectPackage(
  buf: Uint8Array,
  { expectedId = '' }: { expectedId?: string } = {},
): InspectedPackage | MarketFailure {
  let zip: ZipReader;
  try {
    zip = openZip(buf);
  } catch (error) {
    return failure('bad_zip', describeError(error));
  }
  const { names } = zip;
  // Counted before unpacking; the manifest is one of the entries, so 1,999 others may accompany
  // it.
  if (names.length > MAX_ENTRIES) return failure('too_many_entries', `${names.length} > ${MAX_ENTRIES}`);
  if (!zip.has('manifest.json')) return failure('manifest_missing', 'zip 根必须有 manifest.json');
  const unsafe = names.filter(isUnsafeName);
  // Names five entries at most, to keep the detail short.
  if (unsafe.length) return failure('unsafe_entry', unsafe.slice(0, 5).join(','));
  const files = unpack(zip);
  if (!Array.isArray(files)) return files;
  // Present for certain, since the archive was refused above without this exact name.
  const manifest = readManifest(files.find(({ name }) => name === 'manifest.json')!.data, expectedId);
  return manifest.ok ? { ...manifest, files } : manifest;
}

/** On Windows a colon names a drive, or a hidden part of a file that has another name. */
function isUnsafeName(name: string): boolean {
  // Strict on purpose of simplicity: `a/../../x` is refused, and so is a harmless `a..b`. A slash
  // counts only at the start, a backslash or colon anywhere.
  return !name || name.includes('..') || /^\/|[\\:]/.test(name) || hidesAnother(name);
}

/** Whether the name leads to the place of another one, and so could replace the manifest that was checked. */
function hidesAnother(name: string): boolean {
  // Windows ignores case and drops dots and spaces at the end, so `Manifest.json` and
  // `manifest.json.` would both land on `manifest.json`.
  const sameOnWindows = /^manifest\.json[. ]*$/i.test(name) && name !== 'manifest.json';
  // Finds empty and `.` steps: `./manifest.json`, `a//x` and `a/./y` all match.
  return sameOnWindows || /(^|\/)\.?\//.test(name);
}

function unpack(zip: ZipReader): ZipEntry[] | MarketFailure {
  try {
    return unpackFiles(zip, MAX_UNZIPPED_BYTES);
  } catch (error) {
    // The size limit is recognised by the text of the error's cause, so this prefix has to stay in
    // step with what `unpackFiles` throws.
    const tooLarge = describeError((error as Error).cause).startsWith('zip_entry_too_large');
    return tooLarge ? failure('too_large', `> ${MAX_UNZIPPED_BYTES}`) : failure('bad_entry', describeError(error));
  }
}

function readManifest(data: Uint8Array, expectedId: string): Omit<InspectedPackage, 'files'> | MarketFailure {
  let manifest: unknown;
  try {
    manifest = parseManifest(data);
  } catch (error) {
    return failure('manifest_bad_json', describeError(error));
  }
  if (!isRecord(manifest)) return failure('manifest_bad_json');
  const { id } = manifest;
  const version = textOf(manifest.version);
  // The id becomes a folder name, hence the check of its type as well as its form: `["pumps"]` is
  // refused.
  if (typeof id !== 'string' || !isPluginId(id)) return failure('manifest_bad_id');
  if (expectedId && id !== expectedId) return failure('id_mismatch', `${id} != ${expectedId}`);
  return version ? { ok: true, manifest: { id, version } } : failure('manifest_bad_version');
}
