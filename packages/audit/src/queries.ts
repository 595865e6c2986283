import type { AuditEntry, AuditQuery } from '#contracts/audit';

/** Matching entries of a list that runs from old to new, newest first. */
export function findEntries(entries: AuditEntry[], filter: AuditQuery): AuditEntry[] {
  const { limit = 50 } = filter;
  const matches = matcher(filter);
  const found: AuditEntry[] = [];
  for (let i = entries.length - 1; i >= 0 && found.length < limit; i--) {
    if (matches(entries[i]!)) found.push(entries[i]!);
  }
  return found;
}

/** How many entries have each key; the keys in `always` stand first, also at 0. */
export function countBy(
  entries: AuditEntry[],
  keyOf: (entry: AuditEntry) => string,
  always: readonly string[] = [],
): Record<string, number> {
  const counts = new Map(always.map((key) => [key, 0]));
  for (const entry of entries) counts.set(keyOf(entry), (counts.get(keyOf(entry)) ?? 0) + 1);
  return Object.fromEntries(counts);
}

function matcher(filter: AuditQuery): (entry: AuditEntry) => boolean {
  const exact = (['appId', 'capabilityId', 'deviceCode', 'outcome', 'actor'] as const).filter((name) => filter[name]);
  const from = Date.parse(filter.from ?? '');
  const to = Date.parse(filter.to ?? '');
  // A bound that cannot be read compares false with every time, and so does an entry without a time.
  return (entry) => exact.every((name) => entry[name] === filter[name]) && !(entry.tsMs < from) && !(entry.tsMs > to);
}
