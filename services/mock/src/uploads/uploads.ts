import fs from 'node:fs';
import path from 'node:path';
import { cutUnits, describeError, Refusal, resolveInside } from '#common';
import type { AttachmentKind } from '#contracts/chat';
import type { UploadResult } from '#contracts/uploads';
import { readWorkspaceDir } from '#profile';

export const UPLOAD_MAX_BYTES = 25 * 1024 * 1024;

const NAME_MAX = 80;
/** File systems allow 255; the time before the name and the names of what comes to lie beside the file need the rest. */
const NAME_MAX_BYTES = 200;
const FORBIDDEN = /[\\/:*?"<>|]/g;

const uploadsDir = () => path.join(readWorkspaceDir(), 'uploads');

/** Stores an attachment in the workspace, where the agent can read it. */
export async function storeUpload(file: { name: string; mime: string; dataBase64: string }): Promise<UploadResult> {
  const bytes = Buffer.from(file.dataBase64, 'base64');
  if (!bytes.length) throw new Refusal('empty_file');
  if (bytes.length > UPLOAD_MAX_BYTES) {
    throw new Refusal('too_large', `too_large: ${(bytes.length / 1_048_576).toFixed(1)}MB > 25MB`);
  }
  const name = fitBytes(cutUnits((file.name || 'clip').trim().replace(FORBIDDEN, '_'), NAME_MAX));
  const mime = file.mime || 'application/octet-stream';
  try {
    const stored = await writeNew(uploadsDir(), name, bytes);
    const relPath = `uploads/${path.basename(stored)}`;
    return { name, path: stored, relPath, size: bytes.length, mime, kind: kindOf(mime, name) };
  } catch (error) {
    throw new Refusal('write_failed', `write_failed: ${describeError(error)}`);
  }
}

/** Shortens a name that is long in bytes, as Chinese ones are, and keeps its extension. */
function fitBytes(name: string): string {
  const extension = /\.\w{1,8}$/.exec(name)?.[0] ?? '';
  const stem = [...name.slice(0, name.length - extension.length)];
  while (Buffer.byteLength(stem.join('')) > NAME_MAX_BYTES - extension.length) stem.pop();
  return stem.join('') + extension;
}

/** Names the file by the second of its arrival, and counts on when that second already has one of its name. */
async function writeNew(dir: string, name: string, bytes: Buffer): Promise<string> {
  await fs.promises.mkdir(dir, { recursive: true });
  const stamp = new Date().toISOString().slice(0, 19).replaceAll(':', '-');
  for (let n = 1; ; n++) {
    const file = path.join(dir, n === 1 ? `${stamp}-${name}` : `${stamp}-${n}-${name}`);
    try {
      await fs.promises.writeFile(file, bytes, { flag: 'wx' });
      return file;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue;
      await fs.promises.rm(file, { force: true }).catch(() => {}); // half a file helps nobody, least of all on a full disk
      throw error;
    }
  }
}

const KIND_BY_MIME: [RegExp, AttachmentKind][] = [
  [/^image\//i, 'image'],
  [/^video\//i, 'video'],
  [/^audio\//i, 'audio'],
  [/^text\/|json|xml|csv|javascript|typescript/i, 'text'],
];
const KIND_BY_NAME: [RegExp, AttachmentKind][] = [
  [/\.(png|jpe?g|gif|webp|bmp|heic)$/i, 'image'],
  [/\.(mp4|mov|avi|mkv|webm)$/i, 'video'],
  [/\.(md|txt|csv|json|ya?ml|log)$/i, 'text'],
];

function kindOf(mime: string, name: string): AttachmentKind {
  const byMime = KIND_BY_MIME.find(([pattern]) => pattern.test(mime));
  const byName = KIND_BY_NAME.find(([pattern]) => pattern.test(name));
  return (byMime ?? byName)?.[1] ?? 'file';
}

/** Pictures and films that a page may show; everything else could run script and is only ever downloaded. */
const SHOWN: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mov': 'video/quicktime',
};

export interface ServedUpload {
  bytes: Buffer;
  type: string;
  download: boolean;
}

/** A stored attachment by its name. */
export async function readUpload(name: string): Promise<ServedUpload> {
  const file = name.search(FORBIDDEN) < 0 ? resolveInside(uploadsDir(), name) : null;
  const stat = await fs.promises.stat(file ?? '').catch(() => null);
  if (!file || !stat?.isFile()) throw new Refusal('not_found');
  const shown = SHOWN[path.extname(name).toLowerCase()];
  const type = shown ?? (/\.svg$/i.test(name) ? 'image/svg+xml' : 'application/octet-stream');
  return { bytes: await fs.promises.readFile(file), type, download: !shown };
}
