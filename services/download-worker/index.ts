/**
 * Hands out the installers in the object storage, at the edge of the network. Each path names one object; nothing can be
 * written. Clients go on with a broken download by asking for the rest of it.
 */
export interface Env {
  BUCKET: Bucket;
}

/** What the worker needs of the platform's storage. */
export interface Bucket {
  /** Fails when the object has no byte of the range. */
  get(key: string, options?: { range: Range }): Promise<StoredObject | null>;
}

export interface StoredObject {
  /** Of the whole object, in bytes. */
  size: number;
  httpEtag?: string;
  /** What the body holds, when only a part was asked for. */
  range?: { offset?: number; length?: number };
  body: ReadableStream;
}

type Range = { offset: number; length?: number } | { suffix: number };

export default {
  async fetch(request: Request, env: Env): Promise<Response> {
    if (request.method !== 'GET' && request.method !== 'HEAD') {
      return say(405, 'method not allowed', { allow: 'GET, HEAD' });
    }
    const key = keyOf(request.url);
    if (!key) return say(400, 'bad key');
    const tag = request.headers.get('if-range');
    let range = parseRange(request.headers.get('range'));
    let found = await find(env.BUCKET, key, range);
    if (found && range && tag && found.httpEtag !== tag) {
      await found.body.cancel();
      range = null; // the rest of another build doesn't fit the beginning that a browser has
      found = await env.BUCKET.get(key);
    }
    if (!found) return say(404, 'not found', { 'cache-control': 'no-store' });
    if (range && isBeyond(range, found.size)) {
      await found.body.cancel();
      return say(416, 'range not satisfiable', { 'content-range': `bytes */${found.size}`, 'accept-ranges': 'bytes' });
    }
    const reply = new Response(request.method === 'HEAD' ? null : found.body, headOf(found, key, range));
    if (request.method === 'HEAD') await found.body.cancel();
    return reply;
  },
};

function say(status: number, text: string, headers: Record<string, string> = {}): Response {
  return new Response(text, { status, headers: { 'content-type': 'text/plain; charset=utf-8', ...headers } });
}

/** Empty when the path names no object. */
function keyOf(url: string): string {
  try {
    const key = decodeURIComponent(new URL(url).pathname.replace(/^\/+/, ''));
    return key.includes('..') ? '' : key;
  } catch {
    return '';
  }
}

/** One range, written as clients do; any other text counts as none, and the whole object is sent. */
export function parseRange(header: string | null): Range | null {
  const [, start, end] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? [];
  if (!start) return end ? { suffix: Number(end) } : null;
  const offset = Number(start);
  if (!end) return { offset };
  return Number(end) < offset ? null : { offset, length: Number(end) - offset + 1 };
}

/** The part of an object, or all of it when it has no byte of the range: who has everything already learns so. */
async function find(bucket: Bucket, key: string, range: Range | null): Promise<StoredObject | null> {
  if (!range) return bucket.get(key);
  try {
    return await bucket.get(key, { range });
  } catch (fault) {
    const found = await bucket.get(key); // how the storage refuses a range is its own affair; the size decides
    if (!found || isBeyond(range, found.size)) return found;
    await found.body.cancel();
    throw fault;
  }
}

function isBeyond(range: Range, size: number): boolean {
  return 'suffix' in range ? range.suffix === 0 || size === 0 : range.offset >= size;
}

function headOf({ size, httpEtag = '', range }: StoredObject, key: string, asked: Range | null): ResponseInit {
  const headers: Record<string, string> = {
    'content-type': 'application/octet-stream',
    'cache-control': 'public, max-age=3600',
    etag: httpEtag,
    'accept-ranges': 'bytes',
    'x-content-type-options': 'nosniff',
    'content-disposition': dispositionOf(key),
  };
  if (!asked || !range) return { status: 200, headers: { ...headers, 'content-length': String(size) } };
  const { offset = 0, length = size - offset } = range;
  const part = { 'content-range': `bytes ${offset}-${offset + length - 1}/${size}`, 'content-length': String(length) };
  return { status: 206, headers: { ...headers, ...part } };
}

/** A header carries plain letters alone, so any other name goes along encoded as well. */
function dispositionOf(key: string): string {
  const name = (key.split('/').at(-1) ?? '').replaceAll('"', '') || 'download';
  const plain = name.replace(/[^\x20-\x7e]/g, '_').replaceAll('\\', '_');
  const encoded = encodeURIComponent(name).replace(/['()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);
  return `attachment; filename="${plain}"${plain === name ? '' : `; filename*=UTF-8''${encoded}`}`;
}
