import { describeError, Refusal } from '#common';
import type { RouteContext } from '#server';
import type { Parts } from '../parts.ts';

/**
 * Runs a change of the environments when its turn comes, unless its caller has left by then and believes that nothing
 * has happened. One that has begun is finished, whoever leaves.
 */
export function inTurn({ store }: Parts, change: (ctx: RouteContext) => unknown): (ctx: RouteContext) => unknown {
  return (ctx) =>
    store.withVmsWrite(async () => {
      if (ctx.res.closed) throw new Refusal('aborted', 'aborted');
      try {
        return await change(ctx);
      } catch (error) {
        if (error instanceof Refusal) throw error;
        console.error('[envsvc] vms 写操作异常', error);
        throw new Refusal('internal_error', describeError(error));
      }
    });
}
