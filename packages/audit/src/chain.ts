import { setImmediate } from 'node:timers/promises';
import { eachTextLine, isRecord, sha256 } from '#common';
import type { ChainBreak, ChainVerification } from '#contracts/audit';

/** What the first entry of a chain links to. */
export const ZERO_HASH = '0'.repeat(64);

const LINES_AT_A_TIME = 1000;

/** The hash of an entry, given without its `prevHash` and `hash`. */
export function chainHash(prevHash: string, body: object): string {
  return sha256(`${prevHash}\n${JSON.stringify(body)}`);
}

/**
 * Recomputes the chain over a log's files, oldest first, and names the first line that was changed, or that follows a
 * deleted one. Long logs are read in pieces, so that the process goes on serving.
 */
export async function verifyChain(files: string[]): Promise<ChainVerification> {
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
  for (const file of files) {
    for (const text of eachTextLine(file)) {
      if (++found.total % LINES_AT_A_TIME === 0) await setImmediate();
      const fault = checkLine(found, text);
      if (fault) found.brokenAt ??= { line: found.total, ...fault, file };
    }
  }
  found.ok = found.brokenAt === null;
  return found;
}

function checkLine(found: ChainVerification, text: string): Pick<ChainBreak, 'seq' | 'reason'> | null {
  const line = parseLine(text);
  if (!line) return { reason: 'bad_json' };
  const { prevHash, hash, ...body } = line as { prevHash?: string; hash?: string; seq?: number };
  if (!prevHash || !hash) {
    found.legacy++;
    return null;
  }
  const expected = found.headHash ?? ZERO_HASH;
  const { seq = null } = body;
  if (found.chained++ === 0) found.firstSeq = seq;
  found.lastSeq = seq;
  found.headHash = hash;
  if (prevHash !== expected) return { seq: body.seq, reason: 'prev_mismatch' };
  return hash === chainHash(prevHash, body) ? null : { seq: body.seq, reason: 'hash_mismatch' };
}

/** A line of the log as a record, or null when it is damaged. */
export function parseLine(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}
