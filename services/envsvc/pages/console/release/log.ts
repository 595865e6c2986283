import type { ReleaseReply, ReleaseStep } from '#contracts/environment-releases';
import type { Reply } from '#kit';

/** The slots of a release, as they are called until its steps name themselves. */
export const FIXED_STEPS = ['预检', '快照', '部署', '健康检查', '回滚'] as const;

const head = (vmId: string, body: object) => [
  `[time] ${new Date().toISOString()}`,
  `[request] POST /env/vms/${vmId}/release`,
  `[request] ${JSON.stringify(body)}`,
];

export function runningLog(vmId: string, body: object): string {
  return [...head(vmId, body), '[status] 请求中…'].join('\n');
}

/** All that is known of a release, for whoever has to find out why it failed. */
export function buildReleaseLog(vmId: string, body: object, reply: Reply<ReleaseReply>): string {
  const { steps = [], rolledBack } = reply.data ?? {};
  const lines = [...head(vmId, body), ...steps.flatMap(stepLines)];
  const status = reply.status ? ` status=${reply.status}` : '';
  const error = reply.error ? ` error=${reply.message || reply.error}` : '';
  lines.push(`[result] ${reply.ok ? 'SUCCESS' : 'FAILURE'}${status}${error}`);
  if (!reply.ok) lines.push(`[message] ${reply.message || reply.body?.reason || '发布失败'}`);
  if (rolledBack) lines.push('[rollback] 已自动回滚');
  return lines.join('\n');
}

function stepLines({ name, ok, ms, detail, error }: ReleaseStep, index: number): string[] {
  const time = typeof ms === 'number' ? `${ms}ms` : '—';
  return [
    `[${index + 1}] ${name || FIXED_STEPS[index] || '步骤'} ${ok ? 'OK' : 'FAIL'} ${time}`,
    ...(detail ? [`[detail] ${JSON.stringify(detail)}`] : []),
    ...(error ? [`[error] ${error}`] : []),
  ];
}
