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

/** A key opens nothing after the end of its grant, nor after its own under a longer grant. Null is no end. */
export function earlierEnd(a: string | null, b: string | null): string | null {
  if (!a || !b) return a || b;
  return Date.parse(b) < Date.parse(a) ? b : a;
}
