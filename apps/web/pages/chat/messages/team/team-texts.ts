import type { ApprovalCard } from '../approval/approval-records.ts';
import { membersIn, normalizeMember, type TeamMember, type TeamStatus } from './team-model.ts';

type TeamCounts = Record<TeamStatus | 'total' | 'files', number>;

/** How many members are how far, and how many files they made. */
export function teamCounts(list: unknown): TeamCounts {
  const members = membersIn(list);
  const counts = { total: members.length, running: 0, done: 0, failed: 0, cancelled: 0 };
  for (const { status } of members) counts[status]++;
  return { ...counts, files: new Set(members.flatMap(({ files }) => files)).size };
}

export function teamTitle(list: unknown): string {
  return `🤖 ${membersIn(list).length} 个子智能体`;
}

/** `2 运行 / 1 完成`. */
export function progressText(list: unknown): string {
  const { running, done, failed, cancelled } = teamCounts(list);
  const parts = [some(running, '运行'), some(done, '完成'), some(failed, '失败'), some(cancelled, '取消')];
  return parts.filter(Boolean).join(' / ');
}

function some(count: number, what: string): string {
  return count ? `${count} ${what}` : '';
}

/** What a folded card says of the whole team. */
export function foldedText(list: unknown): string {
  const { total, files, failed, cancelled } = teamCounts(list);
  return [
    `本轮 ${total} 个子智能体`,
    files && `产出 ${files} 个文件`,
    failed && `${failed} 个失败`,
    cancelled && `${cancelled} 个取消`,
  ]
    .filter(Boolean)
    .join('，');
}

/** A member's running time: `<1s`, `12.3s`, `2m05s`; empty when it is not known. */
export function elapsedText(ms: number): string {
  if (!(ms > 0)) return '';
  if (ms < 1000) return '<1s';
  if (ms < 60_000) return `${(ms / 1000).toFixed(1)}s`;
  const seconds = Math.round(ms / 1000);
  return `${Math.floor(seconds / 60)}m${String(seconds % 60).padStart(2, '0')}s`;
}

/** How long a member took. While it runs, only the time that its dispatch took is known. */
export function timeText({ status, elapsedMs }: Pick<TeamMember, 'status' | 'elapsedMs'>): string {
  return status === 'running' ? '' : elapsedText(elapsedMs);
}

export function roleText(role: string): string {
  return role === 'fork' ? '续写子智能体' : '子智能体';
}

/** Why a member failed; empty for any other. */
export function failureText(value: unknown): string {
  const { status, error, resultSummary } = normalizeMember(value);
  if (status !== 'failed') return '';
  return error || resultSummary || '子智能体没有返回结论就失败了（引擎未给出详细原因）';
}

/** The writes that members asked for, as cards that say whose they are. */
export function attributedApprovals(list: unknown): ApprovalCard[] {
  return membersIn(list).flatMap((member) =>
    member.approvals.map((approval) => ({
      ...approval,
      target: '',
      message: '',
      reason: '',
      appId: '',
      agentName: member.name || roleText(member.role),
      agentId: member.agentId,
    })),
  );
}
