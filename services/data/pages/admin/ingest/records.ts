/*
 * Lists the latest 50 audit records with a plain verdict on each, for the page on data intake. It
 * reads the same log as the audit page, but reduces the outcome to success or failure.
 */
import type { AuditEntry } from '#contracts/audit';
import { readAudit } from '#contracts/data-service';
import { dayAndTime, statusTag } from '#kit';
import { askData } from '../api.ts';
import { type List, list } from '../list.ts';

/**
 * Compared in lower case, so `OK` counts as success too. Any other outcome is shown in its own
 * words with the bad tone, and a missing one as `失败`.
 */
const WELL = ['success', 'ok', 'approved', 'executed'];

/** What was lately read and changed, and what came of it. */
export function syncRecords(): List<AuditEntry> {
  return list<AuditEntry>({
    label: '同步与失败记录',
    // Records that share a trace stay separate rows as long as their time or sequence number
    // differs.
    key: ({ traceId, ts, seq }) => `${traceId} ${ts} ${seq}`,
    most: 50,
    load: async (signal) => (await askData(readAudit, {}, { limit: 50 }, { signal })).records,
    failed: '同步记录加载失败：',
    columns: [
      { title: '时间', value: ({ ts }) => dayAndTime(ts) },
      {
        title: '对象',
        // Joins whichever of capability and device are present, with no stray separator when one
        // is missing; the app's id stands in when both are.
        value: ({ capabilityId, deviceCode, appId }) => [capabilityId, deviceCode].filter(Boolean).join(' · ') || appId,
        class: 'long',
      },
      {
        title: '结果',
        value: ({ outcome }) => outcome,
        cell: ({ outcome }) =>
          WELL.includes(outcome?.toLowerCase()) ? statusTag('ok', '成功') : statusTag('bad', outcome || '失败'),
      },
      { title: '原因', value: ({ reason }) => reason, class: 'long' },
    ],
    empty: '最近没有同步或失败记录。',
  });
}
