import { Refusal } from '#common';
import type { RouteContext } from '#server';
import type { Identities, ReviewerIdentity } from '../../people/identities.ts';

/** Whoever may decide about versions; for a route's `caller`. Somebody who is signed in is told that it isn't them. */
export function reviewerOnly({ reviewerIdentity, whoami, accountOf }: Identities) {
  return async (ctx: RouteContext): Promise<ReviewerIdentity> => {
    const reviewer = await reviewerIdentity(ctx);
    if (reviewer) return reviewer;
    if ((await whoami(ctx)) || (await accountOf(ctx)))
      throw new Refusal('review_required', '需要审核员（services.market=reviewer）或管理员身份');
    throw new Refusal('unauthorized', '需要登录审核员或管理员账号');
  };
}
