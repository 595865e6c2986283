import fs from 'node:fs';
import path from 'node:path';
import { escapeHtml, Refusal } from '#common';
import { answer, type RouteSpec, route, staticFolder } from '#server';
import type { Settings } from '../settings.ts';

const NO_CACHE = { 'cache-control': 'no-cache' };

/** The client's pages, with a frame around them that needs no desktop. */
export function pageRoutes({ pages, marketUrl }: Settings): RouteSpec[] {
  const files = staticFolder(pages, NO_CACHE);
  const frame = () => {
    const html = fs.readFileSync(path.join(pages, 'web-shell.html'), 'utf8');
    const market = `<meta name="market" content="${escapeHtml(marketUrl || '/market/')}">`;
    return answer({
      headers: { 'content-type': 'text/html; charset=utf-8', ...NO_CACHE },
      body: html.replace('</head>', () => `${market}</head>`),
    });
  };
  return [
    route('*', '/shell.html', { body: 'none' }, frame),
    route('*', '/web-shell.html', { body: 'none' }, frame),
    route('*', '/*file', { raw: true, body: 'none' }, async ({ req, res, params }) => {
      try {
        await files(req, res, params.file || 'index.html');
      } catch (error) {
        // a folder, a name that leads out, a damaged escape: there is no such page
        if (error instanceof Refusal || error instanceof URIError) throw new Refusal('not_found', '页面不存在');
        throw error;
      }
    }),
  ];
}
