import type { TurnTeam } from '#contracts/sessions';
import type { Reply } from '#kit';
import { askGateway, path } from '../gateway.ts';

/** The sub-agents of a turn that is over, with what their own sessions tell of them. */
export function turnTeam(sessionId: string, turnId: string): Promise<Reply<TurnTeam>> {
  return askGateway(path`/sessions/${sessionId}/turns/${turnId}/team`);
}
