import { journal } from '#common';
import type { ReleaseAuditEntry } from '#contracts/releases';
import { auditFile } from './places.ts';

/** A step that was taken counts, whether or not it can be noted. */
export async function appendAudit(root: string, entry: Omit<ReleaseAuditEntry, 'ts'>): Promise<void> {
  try {
    journal<object>(auditFile(root)).append({ ts: new Date().toISOString(), ...entry });
  } catch (error) {
    console.warn('[release] 审计写入失败：', error);
  }
}

/** What the last lines say, newest first. */
export function readAudit(root: string, limit = 200): Promise<ReleaseAuditEntry[]> {
  return journal<ReleaseAuditEntry>(auditFile(root)).newest({ limit, lines: limit });
}
