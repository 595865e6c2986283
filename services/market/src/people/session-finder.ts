import { sha256 } from '#common';

/** Finds sessions by the digest of their token: however many there are, and without the time telling anything about it. */
export function sessionFinder<Session extends { token: string }>(sessions: readonly Session[]) {
  const byDigest = new Map(sessions.map((session) => [sha256(session.token), session]));
  return (token: string): Session | undefined => byDigest.get(sha256(token));
}
