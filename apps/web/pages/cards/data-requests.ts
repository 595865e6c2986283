import type { TemplateResult } from 'lit';
import { statusTag, type Tone } from '#kit';

const STATES: Readonly<Record<string, readonly [tone: Tone, text: string]>> = {
  pending: ['warn', '待审批'],
  approved: ['ok', '已通过'],
  rejected: ['bad', '已驳回'],
  withdrawn: ['plain', '已撤回'],
};

/** How a request for data stands. */
export function requestTag(status: string): TemplateResult {
  const [tone, text] = STATES[status] ?? ['plain', status || '未知'];
  return statusTag(tone, text);
}

/** The same beside a bar that shows how far it has come. */
export function progressTag(status: string): TemplateResult {
  return status === 'approved' || status === 'rejected' ? requestTag(status) : statusTag('warn', '审批中');
}
