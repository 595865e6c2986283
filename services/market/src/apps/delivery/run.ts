import path from 'node:path';
import { openZipFile } from '#artifact';
import { Refusal, textOf, unescaped } from '#common';
import type { VersionMeta } from '#contracts/market-apps';
import { type Content, fileContent, RelayedRefusal } from '#server';
import { readMeta, storedArtifactPath } from '../../store.ts';
import { existingApp } from '../store/known-app.ts';
import { typeOf } from './native.ts';
import { latestPublished } from './published.ts';

/** One file of a web app on its way to the browser. */
interface RunAsset {
  /** By which the browser is told what it is. */
  name: string;
  content: Content;
  close(): Promise<void>;
}

/** A file of an app's highest published version. `asked` is the rest of the address, escapes untouched. */
export async function openRunAsset(dataRoot: string, appId: string, asked: string): Promise<RunAsset> {
  const meta = await webVersion(dataRoot, appId);
  const wanted = requestedPath(asked);
  const start = plainName(textOf(meta.entry) || textOf(meta.manifest?.entry) || 'index.html');
  if (isKept(wanted) || isKept(start)) throw notFound();
  const isPage = meta.artifactFormat === 'raw' && meta.artifactExt === '.html';
  if (isPage && wanted && wanted !== start) throw notFound();
  return isPage ? openPage(dataRoot, meta, start) : openEntry(dataRoot, meta, wanted, start);
}

/** An app that is a single page, stored as it came. */
async function openPage(dataRoot: string, meta: VersionMeta, name: string): Promise<RunAsset> {
  const content = await fileContent(storedArtifactPath(dataRoot, meta));
  if (!content) throw missing(meta.appId, meta.version);
  return { name, content, close: content.close };
}

async function openEntry(dataRoot: string, meta: VersionMeta, wanted: string, start: string): Promise<RunAsset> {
  const { appId, version, sha256 } = meta;
  const zip = await openZipFile(storedArtifactPath(dataRoot, meta)).catch(() => {
    throw new Refusal('artifact_unreadable', `${appId}@${version} 制品不是可读的静态站点包`);
  });
  try {
    const { name, entry } = findEntry(zip.names, wanted, start);
    const { size, stream } = await zip.entry(entry);
    return { name, content: { size, stream, etag: `"${version}-${sha256.slice(0, 16)}"` }, close: zip.close };
  } catch {
    await zip.close();
    throw notFound();
  }
}

/** Refuses what doesn't run in a browser. */
async function webVersion(dataRoot: string, appId: string): Promise<VersionMeta> {
  const version = latestPublished(await existingApp(dataRoot, appId), '运行');
  const meta = await readMeta(dataRoot, appId, version);
  if (!meta) throw missing(appId, version);
  if (typeOf(meta) !== 'web') throw new Refusal('not_web_app', `${appId} 不是 Web 应用，不能在线运行`);
  return meta;
}

function requestedPath(asked: string): string {
  const decoded = unescaped(asked)?.replaceAll('\\', '/');
  if (decoded === undefined) throw new RelayedRefusal(400, 'bad_path', '资源路径编码不合法'); // one that leads out gets 403
  if (decoded.includes('\0') || decoded.startsWith('/') || decoded.split('/').includes('..'))
    throw new Refusal('bad_path', '资源路径越界');
  return plainName(decoded);
}

/**
 * The entry that an address means: beside the app's start page, else from the top of the package. A missing file is
 * missing, so that a script is never answered with a page.
 */
function findEntry(names: string[], wanted: string, start: string): { name: string; entry: string } {
  const entries = new Map(names.map((entry) => [plainName(entry), entry]));
  const folder = start.includes('/') ? `${path.posix.dirname(start)}/` : '';
  const beside = (name: string) => (folder + name).replace(/\/{2,}/g, '/');
  const folderPages = [beside(`${wanted}index.html`), `${wanted}index.html`, start];
  const candidates = !wanted ? [start] : wanted.endsWith('/') ? folderPages : [beside(wanted), wanted];
  const name = candidates.find((candidate) => entries.has(candidate));
  if (!name || isKept(name)) throw notFound();
  return { name, entry: entries.get(name)! };
}

const plainName = (name: string) => name.replaceAll('\\', '/').replace(/^\.\//, '');

/** What the market needs of a package is nobody else's: its manifest and signatures. */
const isKept = (name: string) => path.posix.basename(name) === 'manifest.json' || name.endsWith('.sig');

const notFound = () => new Refusal('not_found', '资源不存在');
const missing = (appId: string, version: string) => new Refusal('artifact_not_found', `${appId}@${version} 制品缺失`);
