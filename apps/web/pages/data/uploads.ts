import { gateway, path } from './gateway.ts';

/** Where the gateway serves a file that the user attached; `name` is the one that it was stored under. */
export function uploadUrl(name: string): string {
  return gateway() + path`/uploads/${name}`;
}
