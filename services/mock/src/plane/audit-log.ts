import { type AuditLog, createAuditLog } from '#audit';
import { installPath } from '#common';

let log: AuditLog | undefined;

export function auditFile(): string {
  return process.env.AUDIT_FILE || installPath('var', 'audit', 'audit.jsonl');
}

/** The gateway's one audit log, for everything that it records. Two over the same file would break its chain. */
export function getAuditLog(): AuditLog {
  log ??= createAuditLog({
    file: auditFile(),
    onWarn: (message) => console.warn(`[audit] ${message}`),
  });
  return log;
}
