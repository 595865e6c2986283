import { appendLine, installPath, readLines } from '#common';
import type { UsageRecord } from '#contracts/diagnostics';

const usageFile = () => installPath('var', 'usage', 'requests.jsonl');

/** Notes one chat turn. A line that cannot be written is lost, and the turn goes on. */
export function recordUsage(turn: Omit<UsageRecord, 'at'>): void {
  try {
    appendLine(usageFile(), { at: Date.now(), ...turn });
  } catch {
    // the disk is full or read-only
  }
}

/** The chat turns since a time in milliseconds since 1970, oldest first. */
export function turnsSince(since: number): UsageRecord[] {
  return readLines<UsageRecord>(usageFile()).filter(({ at }) => at >= since);
}
