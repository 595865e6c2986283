/*
 * Sets how the market's HTTP service words its replies and what it decides outside the routes.
 * `serviceForm` shapes successes and refusals, `replyHeaders` supplies the headers for them and
 * for the preflight answer, and `entrance` gives the hooks for the time before a route, for a path
 * without one, for an unusable body and for faults. A `Refusal` made here carries a reason but no
 * status; `STATUSES` supplies that, so a new reason that should not answer 400 needs an entry
 * there.
 */
import type { OutgoingHttpHeaders } from 'node:http';
import { asRecord, Refusal, unescaped } from '#common';
import { type Envelope, type Exchange, isForeignChange, type ServiceOptions } from '#server';
import type { Settings } from './settings.ts';

/** How the market answers: `ok` with the data beside it, or the reason as `error` with the message and what helps on. */
export function serviceForm(corsOrigin: string): Envelope {
  return {
    // The data is spread last, so a field of its own called `ok` would replace the true.
    success: (data) => ({ ok: true, ...asRecord(data) }),
    // Here too the detail comes last: its fields stand beside `error` and `message`, and one with
    // either name would replace it.
    refusal: ({ reason, message, detail }) => ({ error: reason, message, ...asRecord(detail) }),
    headers: replyHeaders(corsOrigin),
    indent: 2,
  };
}

/** On every reply but bare redirects. A route that writes its own reply adds them itself. */
export function replyHeaders(corsOrigin: string): OutgoingHttpHeaders {
  // With an empty `corsOrigin` the spread adds nothing, so browsers get no permission to read
  // replies across origins. The transport rule lasts 15552000 seconds, which is 180 days.
  return {
    'x-content-type-options': 'nosniff',
    'referrer-policy': 'no-referrer',
    'strict-transport-security': 'max-age=15552000',
    ...(corsOrigin && {
      'access-control-allow-origin': corsOrigin,
      'access-control-allow-headers': 'Content-Type, X-Market-Token, X-Market-Signature, X-Market-Force',
      'access-control-allow-methods': 'GET, PUT, DELETE, OPTIONS',
    }),
  };
}

/** What is decided before a feature has a say. */
export function entrance({ corsOrigin }: Settings): Partial<ServiceOptions> {
  // `before` returns true once it has answered by itself and false to let the request go on; a
  // refusal is thrown.
  return {
    before({ req, res }) {
      // Preflights are settled first, so the check for foreign changes below sees only other
      // methods. Without a configured origin they are refused with `cors_disabled`, which
      // `STATUSES` turns into 403.
      if (req.method === 'OPTIONS') {
        if (!corsOrigin) throw new Refusal('cors_disabled', '未配置 MARKET_CORS_ORIGIN，不接受跨域预检');
        // This reply is written directly, without the envelope, so it has to bring its headers
        // itself; without them the browser would not send the request that it asked about.
        res.writeHead(204, replyHeaders(corsOrigin)).end();
        return true;
      }
      // The configured origin is passed along, so that the check can tell it from other sites.
      if (isForeignChange(req, corsOrigin)) throw new Refusal('foreign_origin', '不接受其他网站发来的请求');
      return false;
    },
    noRoute: ({ req, url }: Exchange) => {
      // An undecodable path raises a plain `Error`, not a `Refusal`, so it is kept apart from a
      // readable path that merely has no route and is refused as `not_found`.
      if (unescaped(url.pathname) === null) throw new Error(`the path can't be decoded: ${url.pathname}`);
      return new Refusal('not_found', `未映射路径：${req.method} ${url.pathname}`);
    },
    badBody(fault) {
      // Only a body over the limit ends the request here. Any other fault becomes an empty object,
      // so a route can't tell a broken body from one without fields.
      if (fault === 'too_large') throw new Error('payload_too_large');
      return {}; // what a route needs and doesn't get it names itself
    },
    onFault: (error) => console.error('[market] 未捕获异常', error),
  };
}

/** The HTTP status of each reason; 400 for those that are not named. A route whose status differs names its own. */
export const STATUSES: Record<string, number> = {
  admin_required: 401,
  app_id_taken: 409,
  app_key_not_found: 404,
  app_not_found: 404,
  app_not_granted: 403,
  approval_required: 403,
  artifact_missing_native: 404,
  artifact_not_found: 404,
  artifact_offline: 410,
  artifact_unreadable: 500,
  bad_credentials: 401,
  bad_old_password: 401,
  bad_path: 403,
  builtin_immutable: 409,
  category_builtin: 409,
  category_exists: 409,
  category_in_use: 409,
  category_not_found: 404,
  center_internal_error: 500,
  cors_disabled: 403,
  data_forbidden: 403,
  data_key_failed: 502,
  data_key_invalid: 409,
  data_not_configured: 503,
  data_unreachable: 502,
  deploy_failed: 502,
  deploy_required: 409,
  dev_disabled: 403,
  dev_forbidden: 403,
  dev_pending: 403,
  dev_rejected: 403,
  dev_required: 403,
  dev_upload_disabled: 503,
  email_taken: 409,
  env_forbidden: 403,
  env_not_configured: 503,
  env_not_found: 404,
  env_readonly: 403,
  env_request_not_found: 404,
  env_requests_damaged: 500,
  env_unreachable: 502,
  forbidden: 403,
  foreign_origin: 403,
  gate_failed: 422,
  gate_required_ack: 422,
  illegal_transition: 409,
  key_not_found: 404,
  listings_damaged: 500,
  login_disabled: 503,
  login_page_missing: 500,
  login_required: 401,
  login_retired: 410,
  native_artifact: 409,
  no_prod_env: 409,
  no_release: 409,
  no_review_version: 409,
  not_abandonable: 409,
  not_active: 409,
  not_app_owner: 403,
  not_earlier: 409,
  not_found: 404,
  not_owner: 403,
  not_pending: 409,
  not_published: 403,
  not_resubmittable: 409,
  not_web_app: 404,
  ops_required: 403,
  page_missing: 500,
  pending_approval: 403,
  plan_failed: 502,
  prod_not_running: 409,
  prod_requires_admin: 403,
  readonly: 403,
  release_forbidden: 403,
  release_not_configured: 503,
  release_pinned: 409,
  release_required: 409,
  release_unreachable: 502,
  request_being_decided: 409,
  request_changed: 409,
  request_not_found: 404,
  request_not_pending: 409,
  request_save_failed: 500,
  review_required: 403,
  rollback_partial: 502,
  signature_not_found: 404,
  tag_exists: 409,
  tag_in_use: 409,
  tag_not_found: 404,
  trial_not_allowed: 409,
  unauthorized: 401,
  unknown_action: 404,
  user_disabled: 403,
  user_login_required: 401,
  user_pending: 403,
  vault_save_failed: 500,
  version_missing: 409,
  version_not_allowed: 403,
  version_not_found: 404,
  version_not_published: 409,
  version_record_damaged: 500,
  web_artifact: 409,
  writes_disabled: 503,
};
