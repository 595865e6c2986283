import path from 'node:path';
import { countWithin, cutUnits, describeError, isRecord, journal, newestFirst } from '#common';
import type { AuditDetail, MarketAuditRecord } from '#contracts/market-admin';

export interface AuditFilter {
  limit?: unknown;
  action?: string;
  actor?: string;
  /** What the target begins with. */
  target?: string;
}

/** A read looks at so many of the last lines, and gives no more. */
export const MAX_READ_LINES = 500;
const USUAL_LIMIT = 100;

/**
 * Notes an action. It never fails, for the action itself has succeeded. Small fields alone are kept of `detail`, and
 * none whose name looks like a secret's.
 */
export function audit(
  dataRoot: string,
  { actor, action, target, detail }: { actor?: string; action?: string; target?: string; detail?: unknown },
): void {
  const cleaned = cleanDetail(detail);
  const record: MarketAuditRecord = {
    at: new Date().toISOString(),
    actor: cutUnits(String(actor || 'admin'), 40),
    action: cutUnits(String(action || 'unknown'), 60),
    target: cutUnits(String(target || ''), 200),
    ...(cleaned && { detail: cleaned }),
  };
  try {
    journalIn(dataRoot).append(record);
  } catch (error) {
    console.warn(`[market] 审计写入失败（不影响主操作）：${describeError(error)}`);
  }
}

/** The latest records, the newest first; those of one moment in the order in which they were written. */
export async function readAudit(dataRoot: string, filter: AuditFilter = {}): Promise<MarketAuditRecord[]> {
  const { action, actor, target } = filter;
  const match = (record: MarketAuditRecord) =>
    Boolean(record.action) &&
    (!action || record.action === action) &&
    (!actor || record.actor === actor) &&
    (!target || String(record.target ?? '').startsWith(target));
  const found = await latestLines(dataRoot, match);
  return found
    .reverse()
    .sort(newestFirst(({ at }) => String(at ?? '')))
    .slice(0, countWithin(filter.limit, USUAL_LIMIT, MAX_READ_LINES));
}

async function latestLines(
  dataRoot: string,
  match: (record: MarketAuditRecord) => boolean,
): Promise<MarketAuditRecord[]> {
  try {
    return await journalIn(dataRoot).newest({ match, lines: MAX_READ_LINES, limit: MAX_READ_LINES });
  } catch {
    return []; // the pages that show it have more to show
  }
}

function journalIn(dataRoot: string) {
  return journal<MarketAuditRecord>(path.join(dataRoot, 'audit.jsonl'));
}

const SECRET_NAME = /pass|token|secret|salt|hash|api_?key|keycipher|keyiv|keytag/i;

function cleanDetail(detail: unknown): Record<string, AuditDetail> | null {
  if (!isRecord(detail)) return null;
  const kept = Object.entries(detail).flatMap(([name, value]) => {
    const cleaned = SECRET_NAME.test(name) ? undefined : cleanValue(value);
    return cleaned === undefined ? [] : [[name, cleaned] as const];
  });
  return kept.length > 0 ? Object.fromEntries(kept) : null;
}

function cleanValue(value: unknown): AuditDetail | undefined {
  if (typeof value === 'string') return cutUnits(value, 300, '…');
  if (isCount(value)) return value;
  if (!Array.isArray(value)) return undefined;
  return value.slice(0, 20).map((item) => (isCount(item) ? item : cutUnits(String(item), 80)));
}

const isCount = (value: unknown) => typeof value === 'number' || typeof value === 'boolean';
