import { breather, eachTextLine, parseRecord, sha256 } from '#common';
import type { ChainBreak, ChainVerification } from '#contracts/audit';

/** What the first entry of a chain links to. */
export const ZERO_HASH = '0'.repeat(64);

/** The hash of an entry, given without its `prevHash` and `hash`. */
export function chainHash(prevHash: string, body: object): string {
  return sha256(`${prevHash}\n${JSON.stringify(body)}`);
}

/**
 * Recomputes the chain over a log's files, oldest first, and names the first line that was changed, or that follows a
 * deleted one. The process goes on serving meanwhile. `pruned`: the oldest files are deleted by rule, so the chain may
 * begin in the middle.
 */
export async function verifyChain(files: string[], { pruned = false } = {}): Promise<ChainVerification> {
  const found: ChainVerification = {
    ok: true,
    total: 0,
    chained: 0,
    legacy: 0,
    firstSeq: null,
    lastSeq: null,
    headHash: null,
    brokenAt: null,
  };
  const pause = breather();
  for (const file of files) {
    for (const text of eachTextLine(file)) {
      await pause();
      found.total++;
      const fault = checkLine(found, text, pruned);
      if (fault) found.brokenAt ??= { line: found.total, ...fault, file };
    }
  }
  found.ok = found.brokenAt === null;
  return found;
}

function checkLine(found: ChainVerification, text: string, pruned: boolean): Pick<ChainBreak, 'seq' | 'reason'> | null {
  const line = parseRecord<{ prevHash?: string; hash?: string; seq?: number }>(text);
  if (!line) return { reason: 'bad_json' };
  const { prevHash, hash, ...body } = line;
  if (!prevHash || !hash) {
    found.legacy++;
    return null;
  }
  const expected = found.headHash ?? (pruned ? prevHash : ZERO_HASH);
  const { seq = null } = body;
  if (found.chained++ === 0) found.firstSeq = seq;
  found.lastSeq = seq;
  found.headHash = hash;
  if (prevHash !== expected) return { seq: body.seq, reason: 'prev_mismatch' };
  return hash === chainHash(prevHash, body) ? null : { seq: body.seq, reason: 'hash_mismatch' };
}
