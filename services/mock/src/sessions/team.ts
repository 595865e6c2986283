import { describeError } from '#common';
import type { MessageRow, TurnTeam } from '#contracts/sessions';
import { buildTeam, teamControl } from '../chat-team.ts';
import { refuse, STORE_CLOSED } from '../outcomes/refusal.ts';
import { tryChatStore } from '../store/index.ts';
import type { SessionRefusal } from './artifacts.ts';

const NO_TURN = refuse('turn_not_found', '这一轮不存在（或不属于这个会话）');

/** The sub-agents of a past turn, which its answer's id names. */
export async function turnTeam(
  sessionId: string,
  turnId: string,
): Promise<{ ok: true; data: TurnTeam } | SessionRefusal> {
  const store = await tryChatStore('/sessions/:id/turns/:turnId/team');
  if (!store) return STORE_CLOSED;
  const answer = await store.getMessage(Number(turnId)).catch(() => null);
  if (answer?.sessionId !== sessionId || answer.role !== 'assistant') return NO_TURN;
  return { ok: true, data: teamOf(answer, turnId) };
}

function teamOf({ sessionId, at, trace, status }: MessageRow, turnId: string): TurnTeam {
  try {
    return buildTeam({ sessionId, turnId, at, trace, turnStatus: status });
  } catch (error) {
    console.warn(`[davudov] 团队回放失败（不影响对话）：${describeError(error)}`);
    return { turnId, sessionId, agents: [], control: teamControl(), source: 'none', dispatchCount: 0 };
  }
}
