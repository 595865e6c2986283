import { createHash } from 'node:crypto';
import fs from 'node:fs';
import type { IncomingMessage } from 'node:http';
import path from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { newId, parseJson, patiently } from '#common';

export class BodyTooLarge extends Error {
  override name = 'BodyTooLarge';
}

/** The whole request body. Past `limit` bytes it fails with `BodyTooLarge` and keeps nothing more. */
export async function readBody(req: IncomingMessage, limit = Number.POSITIVE_INFINITY): Promise<Buffer> {
  if (Number(req.headers['content-length'] ?? 0) > limit) throw tooLarge(limit);
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of req.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > limit) throw tooLarge(limit);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

export type JsonBody = { ok: true; value: unknown } | { ok: false; error: 'invalid_json' | 'too_large' };

/** The request body as JSON whatever its content type; an empty body is an empty object. */
export async function readJsonBody(req: IncomingMessage, limit?: number): Promise<JsonBody> {
  let body: Buffer;
  try {
    body = await readBody(req, limit);
  } catch (error) {
    if (error instanceof BodyTooLarge) return { ok: false, error: 'too_large' };
    throw error;
  }
  if (body.length === 0) return { ok: true, value: {} };
  const value = parseJson(body.toString('utf8'));
  return value === undefined ? { ok: false, error: 'invalid_json' } : { ok: true, value };
}

/** A file that has arrived whole and is still where nobody looks. */
export interface ReceivedFile {
  /** Where it lies until it is kept. */
  file: string;
  size: number;
  sha256: string;
  /** Moves it to its place, which must be on the same disk. */
  keep(target: string): void;
  discard(): void;
}

export interface ReceiveOptions {
  /** Most bytes; more fails with `BodyTooLarge`. */
  limit?: number;
  /** Only the owner may read it. */
  private?: boolean;
}

/**
 * Streams a request body to a temporary file in `folder`, whatever its size, and tells size and digest. What breaks off
 * or is too large leaves nothing behind.
 */
export async function receiveFile(
  req: IncomingMessage,
  folder: string,
  options: ReceiveOptions = {},
): Promise<ReceivedFile> {
  const { limit = Number.POSITIVE_INFINITY } = options;
  if (Number(req.headers['content-length'] ?? 0) > limit) throw tooLarge(limit);
  fs.mkdirSync(folder, { recursive: true });
  const file = path.join(folder, newId('.tmp-', 9));
  const hash = createHash('sha256');
  let size = 0;
  const measure = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      size += chunk.length;
      if (size > limit) return done(tooLarge(limit));
      hash.update(chunk);
      done(null, chunk);
    },
  });
  try {
    const body = req.iterator({ destroyOnReturn: false }); // the connection still has to carry the answer
    await pipeline(body, measure, fs.createWriteStream(file, { mode: options.private ? 0o600 : 0o644, flush: true }));
    if (!req.complete) throw new Error('the upload broke off');
  } catch (error) {
    fs.rmSync(file, { force: true });
    throw error;
  }
  return {
    file,
    size,
    sha256: hash.digest('hex'),
    keep(target) {
      fs.mkdirSync(path.dirname(target), { recursive: true });
      patiently(() => fs.renameSync(file, target));
    },
    discard: () => fs.rmSync(file, { force: true }),
  };
}

function tooLarge(limit: number): BodyTooLarge {
  return new BodyTooLarge(`body exceeds ${limit} bytes`);
}
