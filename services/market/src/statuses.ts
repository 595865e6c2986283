/** The HTTP status of each reason; 400 for those that are not named. A route whose status differs names its own. */
export const STATUSES: Record<string, number> = {
  admin_required: 401,
  app_id_taken: 409,
  bad_credentials: 401,
  cors_disabled: 403,
  dev_upload_disabled: 503,
  forbidden: 403,
  foreign_origin: 403,
  not_found: 404,
  not_owner: 403,
  unauthorized: 401,
  writes_disabled: 503,
};
