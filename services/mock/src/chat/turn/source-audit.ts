/*
 * Appends one audit entry when a turn's marks carry a goal or a schedule, and leaves other turns
 * unrecorded.
 */
import { getAuditLog } from '../../plane/audit-log.ts';
import type { Turn } from './request.ts';

/** Records a turn that no user typed: a goal's round or a scheduled task. */
export function auditSource({ marks: { goal, schedule }, appId, sessionId }: Turn, startedAt: number): void {
  if (!goal && !schedule) return;
  // With both marks present the schedule names the capability, while the goal's id and round still
  // go into the params.
  getAuditLog().append({
    appId,
    capabilityId: schedule ? 'chat.schedule' : 'chat.goal',
    actor: 'local-user',
    outcome: 'success',
    params: {
      keys: ['scheduleId', 'goalId', 'sessionId', 'at', 'missed'],
      codes: [],
      scheduleId: schedule?.id ?? '',
      goalId: goal?.goalId ?? '',
      goalRound: goal?.round ?? 0,
      sessionId,
      at: new Date(startedAt).toISOString(),
      missed: schedule?.missed ?? false,
    },
  });
}
