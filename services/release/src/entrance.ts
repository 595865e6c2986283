import { Refusal } from '#common';
import { SIGN_IN_STATUSES } from '#identity';
import type { Envelope, ServiceOptions } from '#server';

export const OWN_HEADERS = { 'x-content-type-options': 'nosniff', 'referrer-policy': 'no-referrer' };

/** The HTTP status of each reason; 400 for those that are not named. */
export const STATUSES: Record<string, number> = {
  ...SIGN_IN_STATUSES,
  already_exists: 409,
  archived: 410,
  artifact_missing: 500,
  bad_state: 409,
  build_required: 409,
  changelog_required: 409,
  delete_forbidden: 409,
  forbidden: 403,
  gates_incomplete: 409,
  gone: 410,
  installer_overwritten: 409,
  line_already_released: 409,
  login_disabled: 503,
  no_release: 404,
  not_published: 403,
  notes_required: 409,
  platform_mismatch: 409,
  reviewer_required: 409,
  target_exists: 409,
  trust_not_configured: 503,
  upload_failed: 500,
  version_locked: 409,
  version_not_dev: 409,
  writes_disabled: 503,
};

/** How this service answers: with the plain record, or the reason, its words and all objections. */
export const serviceForm: Envelope = {
  success: (data) => data,
  refusal: ({ reason, message, detail }) => ({ error: reason, message, ...(detail ? { details: detail } : {}) }),
  headers: OWN_HEADERS,
  indent: 2,
};

/** What is decided before a feature has a say. */
export const entrance: Partial<ServiceOptions> = {
  before({ url }) {
    decodeURIComponent(url.pathname); // an address that can't be read is a fault, not a missing page
    return false;
  },
  noRoute: ({ req, url }) => new Refusal('not_found', `未映射路径：${req.method} ${url.pathname}`),
  badBody: () => ({}), // a step without its words says itself what is missing
  isOwn: ({ detail }) => detail !== undefined,
  onFault: (error) => console.error('[release] 未捕获异常', error),
};
