/*
 * Looks up a past answer and rebuilds from its trace which sub-agents worked on it. An id that
 * doesn't lead to an answer of this very session is refused, while a failed rebuild yields an
 * empty team.
 */
import { describeError, Refusal } from '#common';
import type { MessageRow, TurnTeam } from '#contracts/sessions';
import { buildTeam, teamControl } from '../chat-team.ts';
import { requireChatStore } from '../store/index.ts';

/** The sub-agents of a past turn, which its answer's id names. */
export async function turnTeam(sessionId: string, turnId: string): Promise<TurnTeam> {
  const store = await requireChatStore('/sessions/:id/turns/:turnId/team');
  // `x` becomes NaN here; a lookup that throws is treated like a message that doesn't exist.
  const answer = await store.getMessage(Number(turnId)).catch(() => null);
  if (answer?.sessionId === sessionId && answer.role === 'assistant') return teamOf(answer, turnId);
  throw new Refusal('turn_not_found', '这一轮不存在（或不属于这个会话）');
}

function teamOf({ sessionId, at, trace, status }: MessageRow, turnId: string): TurnTeam {
  try {
    return buildTeam({ sessionId, turnId, at, trace, turnStatus: status });
  } catch (error) {
    console.warn(`[davudov] 团队回放失败（不影响对话）：${describeError(error)}`);
    return { turnId, sessionId, agents: [], control: teamControl(), source: 'none', dispatchCount: 0 };
  }
}
