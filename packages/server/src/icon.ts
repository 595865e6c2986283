import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import { codeRoot } from '#common';
import { sendFile } from './files.ts';

const ICON = path.join(codeRoot, 'packages/server/src/icon.png');

/**
 * The product's icon, for the browser's tab: browsers ask for it wherever a page names none, be it a console, an error
 * or an app's preview. False for any other address.
 */
export async function sendIcon(req: IncomingMessage, res: ServerResponse, { pathname }: URL): Promise<boolean> {
  if (pathname !== '/favicon.ico' || (req.method !== 'GET' && req.method !== 'HEAD')) return false;
  return sendFile(req, res, ICON, { 'cache-control': 'public, max-age=86400' });
}
