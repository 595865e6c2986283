import fs from 'node:fs';
import path from 'node:path';
import { openZip, readManifest, type ZipReader } from '#artifact';
import { firstBytes, isFile, isRecord, resolveInside, textOf } from '#common';
import { ARTIFACT_ERROR_CODES } from '#contracts/manifest';
import { replaceFolder } from './replace-folder.ts';
import { staticServerScript } from './static-server.ts';

export interface UnpackedApp {
  dir: string;
  manifest: Record<string, unknown> | null;
  /** How many were written. */
  files: number;
  /** In lower case; `web` when the package names none. */
  type: string;
}

/** By its name or its first bytes. */
export function isPackage(file: string): boolean {
  return isFile(file) && (file.endsWith('.vapp') || firstBytes(file, 2).toString('latin1') === 'PK');
}

/** A package of a few kilobytes can unpack to more than a disk holds. */
const MOST_UNPACKED_BYTES = 1 << 30;

/**
 * Turns an app directory into the files of a package, with `index.mjs` as the one entry that runs. Its `state/` stays.
 * A package that can't be used changes nothing. It never waits, so two packages can't mix.
 */
export function extractVapp(filePath: string, targetDir: string): UnpackedApp {
  const zip = openZip(fs.readFileSync(filePath));
  return replaceFolder(path.resolve(targetDir), (fresh) => {
    keepState(targetDir, fresh);
    const files = writeEntries(zip, fresh);
    const manifest = manifestIn(fresh);
    const type = textOf(manifest?.type).toLowerCase() || 'web';
    const entry = path.join(fresh, 'index.mjs');
    if (!fs.existsSync(entry)) fs.writeFileSync(entry, entryScript(fresh, type, manifest ?? {}));
    return { dir: targetDir, manifest, files, type };
  });
}

function keepState(from: string, to: string): void {
  const state = path.join(to, 'state');
  fs.mkdirSync(state);
  const before = path.join(from, 'state');
  if (fs.existsSync(before)) fs.cpSync(before, state, { recursive: true, verbatimSymlinks: true });
}

/** Names that lead out of the folder, behind links too, are passed over. */
function writeEntries(zip: ZipReader, folder: string): number {
  let left = MOST_UNPACKED_BYTES;
  let files = 0;
  for (const stored of zip.names) {
    const name = stored.replaceAll('\\', '/');
    if (!name || name.endsWith('/') || name.startsWith('/') || name.includes('..')) continue;
    const target = resolveInside(folder, name);
    if (!target || target === folder) continue;
    const bytes = zip.read(stored, left);
    left -= bytes.length;
    fs.mkdirSync(path.dirname(target), { recursive: true });
    fs.writeFileSync(target, bytes);
    files++;
  }
  return files;
}

/** `app.json` is what an app was built from, and leads where both are there. */
function manifestIn(folder: string): UnpackedApp['manifest'] {
  for (const name of ['app.json', 'manifest.json']) {
    const found = readManifest(path.join(folder, name));
    if (isRecord(found)) return found;
  }
  return null;
}

function entryScript(folder: string, type: string, manifest: Record<string, unknown>): string {
  if (type === 'cs') return `import './${asSpecifier(backendIn(folder, type, manifest))}';\n`;
  return staticServerScript({
    appId: textOf(manifest.appId) || 'app',
    version: textOf(manifest.version) || '1.0.0',
    entry: textOf(manifest.entry) || 'index.html',
  });
}

/** The file that the back end of a `cs` app starts with. Without one it has no use for a file server either. */
function backendIn(folder: string, type: string, manifest: Record<string, unknown>): string {
  const declared = textOf((manifest.backend as { entry?: unknown } | undefined)?.entry) || textOf(manifest.entry);
  const file = declared.replaceAll('\\', '/').replace(/^\/+/, '');
  const place = resolveInside(folder, file);
  const reason = !declared
    ? '未声明 backend.entry'
    : !/\.m?js$/i.test(declared)
      ? `backend.entry 不是 .mjs/.js（${declared}）`
      : !place || !isFile(place)
        ? `backend.entry 指向的文件不在包里（${file}）`
        : '';
  if (!reason) return file;
  const code = ARTIFACT_ERROR_CODES.CS_BACKEND_MISSING;
  const message = `${code}: CS 应用必须有 backend.entry 指向 .mjs/.js（${reason}）。只产出 index.html 的包不是 CS 应用，请补后端入口（模板 templates/apps/cs-station-panel/）。`;
  throw Object.assign(new Error(message), { code, detail: { type, backendEntry: declared || null, reason } });
}

/** A file is imported by its address, in which some characters of its name would mean something else. */
function asSpecifier(file: string): string {
  return file.replace(/[%?#'\s]/g, (char) => (char === "'" ? '%27' : encodeURIComponent(char)));
}
