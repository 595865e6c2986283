import { type AuditLog, createAuditLog } from '#audit';
import * as variables from '../variables.ts';

let log: AuditLog | undefined;

export function auditFile(): string {
  return variables.auditFile();
}

/** The gateway's one audit log, for everything that it records. Two over the same file would break its chain. */
export function getAuditLog(): AuditLog {
  log ??= createAuditLog({
    file: auditFile(),
    onWarn: (message) => console.warn(`[audit] ${message}`),
  });
  return log;
}
