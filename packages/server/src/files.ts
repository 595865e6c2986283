import fs from 'node:fs';
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import path from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { packingFor } from './packing.ts';

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.htm': 'text/html; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.webmanifest': 'application/manifest+json',
  '.md': 'text/markdown; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.csv': 'text/csv; charset=utf-8',
  '.xml': 'application/xml',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
  '.pdf': 'application/pdf',
  '.zip': 'application/zip',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.eot': 'application/vnd.ms-fontobject',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
};

export function contentType(file: string, fallback = 'application/octet-stream'): string {
  return TYPES[path.extname(file).toLowerCase()] ?? fallback;
}

/** The byte range that a request asks for: null when it asks for none, 'unsatisfiable' when the file has no such bytes. */
export function requestedRange(
  header: string | undefined,
  size: number,
): { start: number; end: number } | null | 'unsatisfiable' {
  const match = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '');
  if (!match || (!match[1] && !match[2])) return null;
  const start = match[1] ? Number(match[1]) : Math.max(0, size - Number(match[2]));
  const end = match[1] && match[2] ? Math.min(Number(match[2]), size - 1) : size - 1;
  return start >= size || start > end ? 'unsatisfiable' : { start, end };
}

/** Bytes that can be sent in part. */
export interface Content {
  size: number;
  /** Changes whenever the bytes do. */
  etag: string;
  /** From byte `start` up to and including `end`. */
  stream(range: { start: number; end: number }): Readable;
}

/** A regular file; null when there is none. */
export async function fileContent(file: string): Promise<(Content & { close(): Promise<void> }) | null> {
  const handle = await fs.promises.open(file, 'r').catch(() => null);
  const stat = await handle?.stat();
  if (!handle || !stat?.isFile()) {
    await handle?.close();
    return null;
  }
  return {
    size: stat.size,
    etag: `"${stat.size.toString(36)}-${Math.round(stat.mtimeMs).toString(36)}"`,
    stream: (range) => handle.createReadStream({ ...range, autoClose: false }),
    close: () => handle.close(),
  };
}

/** Sends a regular file with ranges, HEAD and "not modified". False when there is no such file; nothing is written then. */
export async function sendFile(
  req: IncomingMessage,
  res: ServerResponse,
  file: string,
  headers: OutgoingHttpHeaders = {},
): Promise<boolean> {
  const content = await fileContent(file);
  if (!content) return false;
  try {
    await sendContent(req, res, content, { 'content-type': contentType(file), ...headers });
    return true;
  } finally {
    await content.close();
  }
}

/** The same for what isn't a file of its own, such as an entry of an archive. Settles once the reply is over. */
export async function sendContent(
  req: IncomingMessage,
  res: ServerResponse,
  { size, etag, stream }: Content,
  headers: OutgoingHttpHeaders,
): Promise<void> {
  const common = { 'accept-ranges': 'bytes', etag, ...headers };
  // a proxy that packs the reply turns its tag into a weak one
  if (req.headers['if-none-match']?.replace(/^W\//, '') === etag) {
    res.writeHead(304, common).end();
    return;
  }
  const changed = (req.headers['if-range'] ?? etag) !== etag; // the rest of a new file does not fit an old beginning
  const range = changed ? null : requestedRange(req.headers.range, size);
  if (range === 'unsatisfiable') {
    res.writeHead(416, { ...common, 'content-range': `bytes */${size}` }).end();
    return;
  }
  const isDownload = req.headers.range || headers['content-disposition']; // whoever asks for these counts the bytes
  const packing = isDownload ? null : packingFor(req, { type: headers['content-type'], size });
  if (packing) {
    res.writeHead(200, { etag, ...headers, ...packing.headers });
    if (req.method === 'HEAD') res.end();
    else await pipeline(stream({ start: 0, end: size - 1 }), packing.pack, res).catch(() => {});
    return;
  }
  const { start, end } = range ?? { start: 0, end: size - 1 };
  res.writeHead(range ? 206 : 200, {
    ...common,
    'content-length': Math.max(0, end - start + 1),
    ...(range ? { 'content-range': `bytes ${start}-${end}/${size}` } : {}),
  });
  if (req.method === 'HEAD' || end < start) res.end();
  else await pipeline(stream({ start, end }), res).catch(() => {}); // the reader left, or the reply breaks off
}
