import type { TemplateResult } from 'lit';
import { ENV_REQUEST_STATUS_LABEL, type EnvRequestStatus } from '#contracts/market-environments';
import { statusTag, type Tone } from './blocks/status.ts';

// Environments and the requests for them look alike to those who own them and to those who look after them.

/** Whether an environment runs. */
export function envStatusTag(status: string | null | undefined): TemplateResult {
  if (status === 'running') return statusTag('ok', '运行中');
  return statusTag('plain', status === 'stopped' ? '已停止' : status || '未知');
}

const REQUEST_TONE: Record<EnvRequestStatus, Tone> = {
  pending: 'warn',
  approved: 'ok',
  rejected: 'bad',
  cancelled: 'plain',
  abandoned: 'plain',
};

/** How far a request for an environment has come. */
export function requestStatusTag(status: EnvRequestStatus): TemplateResult {
  return statusTag(REQUEST_TONE[status] ?? 'plain', ENV_REQUEST_STATUS_LABEL[status] ?? status);
}
