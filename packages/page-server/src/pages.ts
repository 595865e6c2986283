import fs from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import { resolveInside } from '#common';
import { sendIcon } from '#server';
import { isUser } from './asker.ts';

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.jpg': 'image/jpeg',
  '.png': 'image/png',
};

/** What a page takes up at once: the chat offers this text to be sent, and frames show what stands at these addresses. */
const ACTED_ON = ['q', 'src', 'market'];

/** Sends a file of the pages folder; a page learns the gateway's address on the way. */
export async function servePage(
  req: IncomingMessage,
  res: ServerResponse,
  { root, gateway, asked }: { root: string; gateway: string; asked: URL | null },
): Promise<void> {
  if (asked && (await sendIcon(req, res, asked))) return;
  const file = asked && fileOf(root, asked.pathname);
  const type = file ? (TYPES[path.extname(file)] ?? 'application/octet-stream') : '';
  const orders = type.startsWith('text/html') ? ACTED_ON.filter((name) => asked?.searchParams.has(name)) : [];
  if (asked && orders.length > 0 && !isOpenedByUser(req)) {
    for (const name of orders) asked.searchParams.delete(name);
    res.writeHead(302, { location: `?${asked.searchParams}` }).end(); // relative: the path may look like another host
    return;
  }
  const body = file && (await fs.promises.readFile(file).catch(() => null));
  if (!body) {
    res.writeHead(404, { 'content-type': 'text/plain; charset=utf-8' }).end('404');
    return;
  }
  res.writeHead(200, { 'content-type': type });
  res.end(type.startsWith('text/html') ? withGateway(body.toString('utf8'), gateway) : body);
}

/**
 * Whether somebody typed the address or opened it with a program. The client's own pages never write orders into an
 * address, but they may follow one that a website gave them.
 */
function isOpenedByUser(req: IncomingMessage): boolean {
  const { 'sec-fetch-site': site, origin, referer } = req.headers;
  return isUser(req) && (site === 'none' || [site, origin, referer].every((told) => told === undefined));
}

function fileOf(root: string, pathname: string): string | null {
  try {
    return resolveInside(root, `.${decodeURIComponent(pathname === '/' ? '/index.html' : pathname)}`);
  } catch {
    return null; // a damaged escape names no file
  }
}

/** Tells the page where the gateway is, unless the page says so itself. */
export function withGateway(html: string, gateway: string): string {
  if (/window\.DAVUDOV_API\s*=/.test(html)) return html;
  const address = JSON.stringify(gateway).replaceAll('<', '\\u003c');
  const script = `<script>window.DAVUDOV_API = ${address};</script>\n`;
  return html.includes('</head>') ? html.replace('</head>', () => `${script}</head>`) : script + html;
}
