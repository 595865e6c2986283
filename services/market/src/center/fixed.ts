import { ENV_TYPE_SPEC as SPEC } from '../environments/scope/views.ts';

/** How the center's rules were settled, in words that programs can compare. */
export const DECISIONS = Object.freeze({
  envType: 'manual_select_on_create',
  listingAutoFollow: 'auto_after_approved_and_prod_deployed',
  reviewerRole: 'capability_bit_not_separate_identity',
});

/** The same as everywhere, with what the center's first programs look for. */
export const ENV_TYPE_SPEC = Object.freeze({ ...SPEC, fallbackForStage1: null, stage: 3 });

/** Reviewing is a right of an account, not an account of its own. */
export const REVIEWER_CAPABILITY = Object.freeze({
  field: 'services.market',
  value: 'reviewer',
  adminImplies: true,
  separateLogin: false,
  auditActor: 'who_acted_as_what',
  stage: 4,
});
