import type { AuditEntry, AuditStats } from '#contracts/audit';
import { failureText } from '#kit';
import { askGateway } from '../gateway.ts';

export type AuditFilters = Partial<Record<'appId' | 'capabilityId' | 'deviceCode' | 'outcome' | 'limit', string>>;

type AuditAnswer =
  | { ok: true; records: AuditEntry[]; stats: Partial<Pick<AuditStats, 'total' | 'byOutcome'>> }
  | { ok: false; message: string };

/** The newest calls that fit, and the counts of the whole log, or of the app's own calls at the data service. */
export async function auditEntries(own: boolean, filters: AuditFilters): Promise<AuditAnswer> {
  const asked = new URLSearchParams(Object.entries(filters).filter(([, value]) => value));
  const counts = own ? null : askGateway<AuditStats>('/audit/stats');
  const list = await askGateway<{ records?: AuditEntry[]; stats?: AuditStats }>(
    `${own ? '/data/v1/audit/me' : '/audit'}?${asked}`,
  );
  const fault = (reply: Parameters<typeof failureText>[0]) => ({
    ok: false as const,
    message: failureText({ ...reply, message: reply.message || '查询失败' }, '', '接口没有响应'),
  });
  if (!list.ok) return fault(list);
  const stats = await counts;
  if (stats && !stats.ok) return fault(stats);
  return { ok: true, records: list.data?.records ?? [], stats: (stats?.data ?? list.data?.stats) || {} };
}
