/*
 * Builds the table of audit entries, whose loader gives either the rows or the failed reply
 * itself.
 */
import type { ReleaseAuditEntry } from '#contracts/releases';
import { type DataTable, dataTable, dayAndTime } from '#kit';
import { listAudit } from './data.ts';

export function auditTrail(): DataTable<ReleaseAuditEntry> {
  return dataTable<ReleaseAuditEntry>({
    label: '审计流水',
    // An entry is keyed by its whole content, so two with equal fields share a key.
    key: (entry) => JSON.stringify(entry),
    most: 100,
    async load(signal) {
      const reply = await listAudit(signal);
      return reply.ok ? reply.data.items : reply;
    },
    columns: [
      { title: '时间', value: ({ ts }) => dayAndTime(ts) },
      { title: '动作', value: ({ action }) => action },
      { title: '版本', value: ({ version, from }) => version ?? (from as string) },
      { title: '操作人', value: ({ actor, reviewer }) => (actor ?? reviewer) as string },
      { title: '备注', cell: remark, class: 'long wide-only' },
    ],
    empty: '还没有审计记录。',
  });
}

/**
 * A fallback version is named only where both reason and comment are missing or empty.
 */
function remark({ reason, comment, fallback }: ReleaseAuditEntry): unknown {
  return reason || comment || (fallback ? `回退到 ${fallback}` : '');
}
