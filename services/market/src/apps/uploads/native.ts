/*
 * Turns a file and the manifest sent beside it into the same `Contents` that a package yields. The
 * manifest is decoded and judged first, then the file's extension is settled against what the type
 * allows, and only a `.zip` is opened, to list its names.
 */
import path from 'node:path';
import { asRecord, parseJson, Refusal, textOf } from '#common';
import { MANIFEST_TYPES, type ManifestType } from '#contracts/manifest';
import { nativeExtensions } from '../types.ts';
import { badManifest, type Contents, kindOf, lookInto, requireSound, type Upload } from './contents.ts';

type Native = NonNullable<Upload['native']>;

/** Reads what is stored as it comes: an installer, a static site or a single page. Its manifest came in a header. */
export async function readNative(upload: Upload, native: Native): Promise<Contents> {
  // `Buffer.from` skips characters that aren't base64 instead of throwing, so a garbled header is
  // noticed only when the JSON doesn't parse.
  const found = parseJson(Buffer.from(native.manifest, 'base64').toString('utf8'));
  if (found === undefined) throw new Refusal('bad_manifest_header', 'X-Market-Manifest 必须是 base64(UTF-8 JSON)');
  const kind = kindOf(upload);
  const manifest = asRecord(found);
  const type = typeOf(manifest, native.type);
  if (type !== 'web' && kind !== 'app') throw new Refusal('bad_kind', '原生安装包只支持 kind=app');
  requireSound(manifest, upload);
  // Backslashes are turned here and in `namesIn` alike, so an entry `pages\index.html` is found in
  // an archive that lists `pages/index.html`.
  const entry = textOf(manifest.entry).replaceAll('\\', '/');
  if (!entry) throw badManifest(['manifest_missing_entry']);
  const artifactExt = extensionOf(type, native.fileName, entry);
  // The entry needs an extension of its own: with entry `setup` this refuses even an upload named
  // `setup.exe`.
  if (type === 'cs' && !nativeExtensions(type).includes(extensionIn(entry)))
    throw new Refusal('artifact_missing_entry', 'CS 应用的 manifest.entry 必须是原生文件名（.exe/.msi/.zip）');
  // A zipped desktop app is opened too, so a damaged one is refused; an `.exe` or `.html` has no
  // names and counts 0 entries.
  const names = artifactExt === '.zip' ? await namesIn(upload.file, type) : [];
  const isSite = type === 'web' && artifactExt === '.zip';
  if (isSite && !names.includes(entry))
    throw new Refusal('artifact_missing_entry', `静态站点 zip 里找不到入口：${manifest.entry}`, {
      entry: manifest.entry,
    });
  return { manifest, type, artifactFormat: isSite ? 'webzip' : 'raw', artifactExt, names, entries: names.length };
}

function typeOf(manifest: Record<string, unknown>, named: string): ManifestType {
  const type = textOf(manifest.type).toLowerCase();
  if (named && named !== type)
    throw new Refusal('type_mismatch', `X-Market-Type=${named} 与 manifest.type=${type} 不一致`);
  if (MANIFEST_TYPES.includes(type as ManifestType)) return type as ManifestType;
  throw badManifest(['manifest_bad_type'], 'manifest.type 只能是 web | cs | android | harmony');
}

function extensionOf(type: ManifestType, fileName: string, entry: string): string {
  // The file name goes first: `site.zip` with entry `index.html` gives `.zip`, while without a
  // file name the entry gives `.html`.
  const ext = extensionIn(fileName) || extensionIn(entry);
  if (!ext) {
    const how = '请带 X-Market-Filename 或在 manifest.entry 里写文件名';
    throw new Refusal('artifact_missing_ext', `无法判定制品扩展名：${how}`);
  }
  const allowed = type === 'web' ? ['.zip', '.html'] : nativeExtensions(type);
  if (allowed.includes(ext)) return ext;
  const message = `${type} 制品只接受 ${allowed.join(' / ')}，收到 ${ext}`;
  throw new Refusal('artifact_ext_mismatch', message, { ext, allowed });
}

function namesIn(file: string, type: ManifestType): Promise<string[]> {
  const what = type === 'web' ? '静态站点 zip' : 'zip 绿色包';
  return lookInto(file, what, ({ names }) => names.map((name) => name.replaceAll('\\', '/')));
}

/**
 * Turning backslashes keeps a dot in a folder's name out of it: `v1.2\setup` has no extension,
 * where the untouched name would give `.2\setup`.
 */
const extensionIn = (name: string) => path.posix.extname(name.replaceAll('\\', '/')).toLowerCase();
