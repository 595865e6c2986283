import * as calls from '#contracts/outcomes';
import type { Reply } from '#kit';
import { askGateway } from '../gateway.ts';

/** The files that a turn changed; null when they can't be read. */
export const turnChanges = (id: string, turnId: string) => dataOf(askGateway(calls.turnChanges, { id, turnId }));

/** How one file changed; null when that can't be read. */
export const changeDiff = (changeId: string) => dataOf(askGateway(calls.changeDiff, { changeId }));

/** These replies are the data themselves. */
async function dataOf<T>(asked: Promise<Reply<T>>): Promise<T | null> {
  const reply = await asked;
  return reply.ok ? reply.body : null;
}
