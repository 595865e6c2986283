import type { ServerResponse } from 'node:http';
import { describeError, Refusal } from '#common';
import type { Parts } from '../parts.ts';

/** What a change is told of its call. */
interface Asked {
  // biome-ignore lint/suspicious/noExplicitAny: each is a text that the path names
  params: Record<string, any>;
  body: unknown;
  res: ServerResponse;
}

/**
 * Runs a change of the environments when its turn comes, unless its caller has left by then and believes that nothing
 * has happened. One that has begun is finished, whoever leaves.
 */
export function inTurn<Given>(
  { store }: Parts,
  change: (asked: Asked) => Given | Promise<Given>,
): (asked: Asked) => Promise<Given> {
  return (asked) =>
    store.withVmsWrite(async () => {
      if (asked.res.closed) throw new Refusal('aborted', 'aborted');
      try {
        return await change(asked);
      } catch (error) {
        if (error instanceof Refusal) throw error;
        console.error('[envsvc] vms 写操作异常', error);
        throw new Refusal('internal_error', describeError(error));
      }
    });
}
