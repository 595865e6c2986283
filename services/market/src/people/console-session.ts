import { newId, sha256 } from '#common';
import { type AdminSession, adminSession, expiryFirst, signedValues } from '#identity';
import type { Settings } from '../settings.ts';

const LIFE_MS = 8 * 3_600_000;

export function consoleSession(settings: Pick<Settings, 'sessionSecret' | 'token'>): AdminSession {
  const values = signedValues({ key: keyFrom(settings), form: expiryFirst });
  return adminSession({ cookie: 'qz_admin', values, lifeMs: LIFE_MS });
}

/** Sessions outlive a restart as long as the operator's settings stay; without any they end with the process. */
function keyFrom({ sessionSecret, token }: Pick<Settings, 'sessionSecret' | 'token'>): string {
  if (sessionSecret) return sessionSecret;
  if (!token) return newId('', 32);
  return sha256(`market-console:${token}:session`).slice(0, 40);
}
