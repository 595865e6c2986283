import type { TemplateResult } from 'lit';
import { statusTag } from '#kit';

/** How a user's request for data stands. */
export function requestTag(status: string): TemplateResult {
  if (status === 'approved') return statusTag('ok', '已通过');
  return status === 'rejected' ? statusTag('bad', '已驳回') : statusTag('warn', '审批中');
}
