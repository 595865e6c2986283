import type { IncomingMessage } from 'node:http';
import { isLoopbackAddress } from '#common';
import { whoAsks } from '#server';

/**
 * Whether the client's own pages ask, or the user by other means. Everybody may look at the pages, other systems show
 * them in frames, and with `WEB_HOST` other machines; but only for the user, who sits here, do they act. The market's
 * pages, which are delivered from here as well, keep their address to themselves.
 */
export function isUser(req: IncomingMessage): boolean {
  const { remoteAddress, localPort } = req.socket;
  return isLoopbackAddress(remoteAddress) && ['user', 'own-page'].includes(whoAsks(req, localPort));
}
