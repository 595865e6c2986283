import fs from 'node:fs';
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { Refusal, resolveInside } from '#common';
import { sendFile } from './files.ts';

/**
 * Delivers the files of a folder. A name that leads out of it is refused as `forbidden`; folders and what isn't there
 * as `not_found`.
 */
export function staticFolder(folder: string, headers: OutgoingHttpHeaders = { 'cache-control': 'no-cache' }) {
  return async (req: IncomingMessage, res: ServerResponse, name: string): Promise<void> => {
    const file = resolveInside(folder, decodeURIComponent(name));
    if (!file) throw new Refusal('forbidden', '路径越界');
    if (await sendFile(req, res, file, headers)) return;
    const isFolder = fs.existsSync(file) && fs.statSync(file).isDirectory();
    throw new Refusal('not_found', isFolder ? '目录不直接列出' : '资源不存在');
  };
}
