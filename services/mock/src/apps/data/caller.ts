import type { IncomingMessage } from 'node:http';
import { textOf, unescaped } from '#common';
import { safeName } from '../folders.ts';
import { type AppDataToken, mintAppToken, type NoAppToken } from './tokens.ts';

/** The app that a request names: by its header, else by the address of the page that sends it. Empty when it is none's. */
export function detectAppName({ headers }: Pick<IncomingMessage, 'headers'>): string {
  return safeName(textOf(headers['x-davudov-app'])) || appAt(textOf(headers.referer ?? headers.referrer));
}

function appAt(address: string): string {
  const [, segment = ''] = /^\/apps\/([^/]+)\//.exec(URL.parse(address)?.pathname ?? '') ?? [];
  return safeName(unescaped(segment) ?? '');
}

/** The token of the app that sends a request; null when no app does. */
export async function tokenForRequest(
  req: Pick<IncomingMessage, 'headers'>,
): Promise<AppDataToken | NoAppToken | null> {
  const name = detectAppName(req);
  return name ? mintAppToken(name) : null;
}
