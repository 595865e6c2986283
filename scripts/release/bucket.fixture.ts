/*
 * Serves the files of a folder over HTTP through the download worker, so that tests meet its real
 * answers. Each request is turned into a web Request, the worker reads the file through the BUCKET
 * object, and its reply is copied back to Node's response. Files are read anew each time, so a
 * test can add one while the server runs.
 */
import fs from 'node:fs';
import path from 'node:path';
import { Readable } from 'node:stream';
import type { TestContext } from 'node:test';
import { serve } from '#tests/support';
import worker, { type Bucket } from '../../services/download-worker/index.ts';

/** The real download worker over a folder in place of the object storage. */
export async function startBucket(t: TestContext, folder: string): Promise<{ url: string; folder: string }> {
  fs.mkdirSync(folder, { recursive: true });
  const BUCKET: Bucket = {
    async get(key, options) {
      const file = path.join(folder, key);
      if (!fs.existsSync(file)) return null;
      const bytes = fs.readFileSync(file);
      const { range } = options ?? {};
      if (!range) return { size: bytes.length, body: new Blob([bytes]).stream() };
      // Of 10 bytes, a suffix of 4 gives offset 6 and length 4, and a suffix of 20 gives the whole
      // file. An offset of 8 without a length gives the last 2.
      const offset = 'suffix' in range ? Math.max(0, bytes.length - range.suffix) : range.offset;
      const length = Math.min('suffix' in range ? range.suffix : (range.length ?? bytes.length), bytes.length - offset);
      // Reached when the offset is at or past the end, as when a finished download is resumed.
      if (length <= 0) throw new Error('The requested range is not satisfiable');
      const body = new Blob([bytes.subarray(offset, offset + length)]).stream();
      return { size: bytes.length, range: { offset, length }, body };
    },
  };
  const url = await serve(t, async (req, res) => {
    const headers = new Headers(req.headers as Record<string, string>);
    const reply = await worker.fetch(new Request(`http://bucket${req.url}`, { method: req.method, headers }), {
      BUCKET,
    });
    res.writeHead(reply.status, Object.fromEntries(reply.headers));
    if (reply.body) Readable.fromWeb(reply.body as never).pipe(res);
    else res.end();
  });
  return { url, folder };
}
