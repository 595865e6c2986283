/**
 * The HTTP status of each reason for which the gateway refuses; 400 for those that are not named. Where a reason means
 * something else for once, its route says so.
 */
export const STATUSES: Record<string, number> = {
  admin_required: 403,
  already_initialized: 409,
  already_latest: 409,
  builtin_protected: 403,
  feedback_write_failed: 500,
  forbidden: 403,
  handler_error: 500,
  install_failed: 500,
  market_unavailable: 502,
  name_taken: 409,
  no_route: 404,
  no_such_user: 404,
  not_a_visit: 403,
  not_found: 404,
  not_logged_in: 401,
  patch_write_failed: 500,
  plugin_not_found: 404,
  profile_not_found: 404,
  session_not_found: 404,
  store_unavailable: 503,
  too_large: 413,
  unauthorized: 401,
  uninstall_failed: 500,
  unsupported_type: 415,
  write_failed: 500,
  wrong_credentials: 401,
};
