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
    throw new Refusal('bad_artifact', `${what}结构不合法：${describeError(error)}`);
  } finally {
    await zip?.close();
  }
}

export function requireSound(manifest: unknown, { appId, version, kind }: Upload): void {
  const details = validateManifest(manifest, appId, version, kind === 'connector' ? 'connector' : 'app');
  if (details.length > 0) throw badManifest(details);
}

export function badManifest(details: string[], message = 'manifest 校验失败'): Refusal {
  return new Refusal('bad_manifest', message, { details });
}
