/*
 * Turns the identities found for a request into a role, an actor name and a list of capabilities.
 * A reviewer identity wins over a developer one when both are given. With neither, nothing is
 * returned: a `login_required` refusal is thrown that carries the anonymous view.
 */
import { Refusal } from '#common';
import type { PublicDev } from '#contracts/market-people';
import type { ReviewerIdentity } from '../people/identities.ts';
import { REVIEWER_CAPABILITY } from './fixed.ts';

const CAPABILITIES = {
  admin: ['center.read', 'review.read', 'env.read', 'audit.read', 'listing.read'],
  reviewer: ['center.read', 'review.read', 'review.write', 'listing.read'],
  dev: ['center.my'],
  anonymous: [],
};

/** Who asks, and what the center shows them. */
export function sessionView(reviewer: ReviewerIdentity | null, dev: PublicDev | null, asOf: string) {
  if (reviewer) {
    const { role, actor } = reviewer;
    const capable = { capable: true, ...REVIEWER_CAPABILITY };
    return { role, actor: actor || role, capabilities: CAPABILITIES[role], reviewer: capable };
  }
  if (dev) {
    // The actor is the first of name, email and id that isn't empty.
    const { id, name, email } = dev;
    const capable = { capable: false, ...REVIEWER_CAPABILITY };
    return {
      role: 'dev' as const,
      actor: name || email || id,
      devId: id,
      capabilities: CAPABILITIES.dev,
      reviewer: capable,
    };
  }
  const message = '请先登录：管理员/审核员用 /market/console/ 或 /market/user/，开发者用 /market/dev/';
  const nobody = { ok: false, role: 'anonymous', capabilities: CAPABILITIES.anonymous, asOf };
  throw new Refusal('login_required', message, nobody);
}
