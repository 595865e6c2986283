import type { DataGrant } from '#contracts/dataauth';

/** Whether a time lies in the past. One that cannot be read counts as past, so that damage never extends a right. */
export function hasPassed(time: string, now = Date.now()): boolean {
  return !(Date.parse(time) >= now);
}

/** The grant itself while it grants something; one that was revoked or has ended is none. */
export function grantInForce(grant: DataGrant | null, now = Date.now()): DataGrant | null {
  if (grant?.status !== 'active') return null;
  return grant.expiresAt && hasPassed(grant.expiresAt, now) ? null : grant;
}
