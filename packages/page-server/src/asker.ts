import type { IncomingMessage } from 'node:http';
import { whoAsks } from '#server';

/**
 * Whether the client's own pages ask, or the user by other means. Everybody may look at the pages, other systems show
 * them in frames; but only for the user do they act. The market's pages, which are delivered from here as well, keep
 * their address to themselves.
 */
export function isUser(req: IncomingMessage): boolean {
  return ['user', 'own-page'].includes(whoAsks(req, req.socket.localPort));
}
