import type { ChangeDiff, TurnChanges } from '#contracts/outcomes';
import { askGateway, path } from '../gateway.ts';

/** The files that a turn changed; null when they can't be read. */
export async function turnChanges(sessionId: string, turnId: string): Promise<TurnChanges | null> {
  const reply = await askGateway(path`/sessions/${sessionId}/turns/${turnId}/changes`);
  return reply.ok ? reply.body : null;
}

/** How one file changed; null when that can't be read. */
export async function changeDiff(changeId: string): Promise<ChangeDiff | null> {
  const reply = await askGateway(path`/changes/${changeId}/diff`);
  return reply.ok ? reply.body : null;
}
