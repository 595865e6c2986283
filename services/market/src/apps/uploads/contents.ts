import { openZipFile, type ZipFile } from '#artifact';
import { describeError, Refusal } from '#common';
import { type ManifestKind, type ManifestType, validateManifest } from '#contracts/manifest';
import type { VersionMeta } from '#contracts/market-apps';

/** What somebody sends as a new version. */
export interface Upload {
  appId: string;
  version: string;
  /** Where its bytes lie. */
  file: string;
  /** As it was named; only `kindOf` says whether there is such a kind. */
  kind: string;
  /** For what brings no manifest of its own: an installer, a static site or a single page. */
  native: { manifest: string; fileName: string; type: string } | null;
}

/** What the market has found in an upload. */
export interface Contents extends Pick<VersionMeta, 'artifactExt' | 'entries'> {
  manifest: Record<string, unknown>;
  type: ManifestType;
  artifactFormat: NonNullable<VersionMeta['artifactFormat']>;
  /** Empty for what is no archive. */
  names: string[];
}

/** A manifest is a page of text; one that unpacks to more than this is none. */
export const MOST_MANIFEST = 1 << 20;

export function kindOf({ kind }: Pick<Upload, 'kind'>): ManifestKind {
  if (kind === 'app' || kind === 'connector' || kind === 'template') return kind;
  throw new Refusal('bad_kind', `X-Market-Kind 只能是 app | connector | template：${kind}`);
}

/** Looks into an archive; a damaged one is refused, `what` being its name. */
export async function lookInto<T>(file: string, what: string, look: (zip: ZipFile) => Promise<T> | T): Promise<T> {
  let zip: ZipFile | null = null;
  try {
    zip = await openZipFile(file);
    return await look(zip);
  } catch (error) {
    const reason = describeError(error);
    throw new Refusal('bad_artifact', `${what}结构不合法：${reason}${adviceFor(reason)}`);
  } finally {
    await zip?.close();
  }
}

const ADVICE: [fault: string, advice: string][] = [
  ['zip_no_entry:manifest.json', '最外层没有 manifest.json：请打开应用的文件夹，选中里面的全部文件再压缩'],
  ['zip_encrypted', '压缩包有密码：请不设密码重新压缩'],
  ['zip_unsupported_method', '压缩方式不支持：请用系统自带的压缩，或把算法选为 Deflate'],
  ['zip_no_eocd', '不是 ZIP 文件，或没有传完整；7z、rar 改了名也不是'],
];

/** What whoever packed the file can do about it. */
function adviceFor(reason: string): string {
  const found = ADVICE.find(([fault]) => reason.startsWith(fault));
  return found ? `（${found[1]}）` : '';
}

export function requireSound(manifest: unknown, { appId, version, kind }: Upload): void {
  const details = validateManifest(manifest, appId, version, kind === 'connector' ? 'connector' : 'app');
  if (details.length > 0) throw badManifest(details);
}

export function badManifest(details: string[], message = 'manifest 校验失败'): Refusal {
  return new Refusal('bad_manifest', message, { details });
}
