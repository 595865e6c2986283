import { type AuditEntry, type AuditQuery, type AuditStats, auditStats, listAudit } from '#contracts/audit';
import { ownAudit } from '#contracts/data-service';
import { failureText } from '#kit';
import { askGateway } from '../gateway.ts';

type AuditAnswer =
  | { ok: true; records: AuditEntry[]; stats: Partial<Pick<AuditStats, 'total' | 'byOutcome'>> }
  | { ok: false; message: string };

/** The newest calls that fit, and the counts of the whole log, or of the app's own calls at the data service. */
export async function auditEntries(own: boolean, filters: AuditQuery): Promise<AuditAnswer> {
  const [list, stats] = own
    ? await askGateway(ownAudit, {}, filters).then((reply) => [reply, { ...reply, data: reply.data?.stats }] as const)
    : await Promise.all([askGateway(listAudit, {}, filters), askGateway(auditStats)]);
  const fault = [list, stats].find(({ ok }) => !ok);
  if (!fault) return { ok: true, records: list.data?.records ?? [], stats: stats.data ?? {} };
  return {
    ok: false,
    message: failureText({ ...fault, message: fault.message || '查询失败' }, '', '接口没有响应'),
  };
}
