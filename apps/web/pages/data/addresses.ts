import { gateway } from './gateway.ts';

/** A file that the gateway keeps for the user, anything else that this client answers, or another site. */
type Place = 'file' | 'client' | 'elsewhere';

const FILE = /^\/(uploads\/[^/]+|artifacts\/[^/]+\/(preview|content))$/;

/** Where an address that somebody else wrote leads to. */
export function placeOf(address: string): Place {
  const url = URL.parse(address);
  const origin = URL.parse(gateway())?.origin;
  if (url?.origin === origin) return FILE.test(url?.pathname ?? '') ? 'file' : 'client';
  return url?.origin === globalThis.location?.origin ? 'client' : 'elsewhere';
}
