import type { IncomingMessage } from 'node:http';
import { Refusal, sameSecret, textOf } from '#common';
import type { RouteContext } from '#server';
import * as variables from '../variables.ts';
import { resolveActor } from './current.ts';

/** The name of the administrator who sends a request: the holder of the service's own token, or an admin account. */
export function adminOf(req: IncomingMessage): string | null {
  if (sameSecret(textOf(req.headers['x-data-auth-admin']), variables.adminToken())) return 'admin-token';
  const { username, role } = resolveActor(req);
  return role === 'admin' ? username || 'admin' : null;
}

/** The `caller` of routes for administrators only. Everybody else reads `message`. */
export function administrator(message: string, reason = 'admin_required') {
  return ({ req }: RouteContext): string => {
    const admin = adminOf(req);
    if (admin) return admin;
    throw new Refusal(reason, message);
  };
}
