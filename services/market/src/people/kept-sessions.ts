import { recordsIn, sha256, textOf } from '#common';

/**
 * A session as it is kept: whoever reads the file, or a copy of it, can't sign in with a digest. Looking for one also
 * takes the same time whatever it is compared with.
 */
export interface KeptSession {
  /** SHA-256 of the token, in hexadecimal digits. */
  digest: string;
}

/** Older records hold the token itself, and count like the others. One with neither is nobody's. */
export function sessionsIn<Session extends KeptSession>(stored: unknown): Session[] {
  return recordsIn(stored).flatMap(({ token, ...session }) => {
    const digest = textOf(session.digest) || (textOf(token) && sha256(textOf(token)));
    return digest ? [{ ...session, digest } as Session] : [];
  });
}

/** Finds the session of a token, however many there are. */
export function sessionFinder<Session extends KeptSession>(sessions: readonly Session[]) {
  const byDigest = new Map(sessions.map((session) => [session.digest, session]));
  return (token: string): Session | undefined => byDigest.get(sha256(token));
}
