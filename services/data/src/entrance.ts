import type { IncomingMessage } from 'node:http';
import { describeError, Refusal } from '#common';
import { KEY_STATUS } from '#dataauth';
import type { Envelope, ServiceOptions } from '#server';

/**
 * What is refused before a feature has a say: an unknown caller, path or body, or a fault that nobody foresaw. It is
 * answered in the service's own form on every route, and the access log names its reason.
 */
export class EntranceRefusal extends Refusal {}

export const successOf = (data: unknown) => ({ code: 0, message: 'success', data });

/** How this service answers: 0, or the HTTP status as the code with the reason beside the message. */
export function serviceForm(allowedOrigins: string[]): Envelope {
  return {
    success: successOf,
    refusal: ({ status, reason, message, detail }) => ({
      code: status,
      reason,
      message,
      ...(detail ? { detail } : {}),
    }),
    headers: (req) => ({ 'cache-control': 'no-store', ...corsHeaders(req, allowedOrigins) }),
  };
}

export function corsHeaders({ headers }: IncomingMessage, allowedOrigins: string[]): Record<string, string> {
  const { origin } = headers;
  if (!origin || !allowedOrigins.includes(origin)) return {};
  return {
    'access-control-allow-origin': origin,
    'access-control-allow-methods': 'GET,POST,OPTIONS',
    'access-control-allow-headers':
      'content-type,x-data-api-key,x-data-admin,x-data-admin-token,x-user-email,x-market-token,authorization',
    'access-control-max-age': '600',
    vary: 'origin',
  };
}

/** The HTTP status of each reason; 400 for those that are not named. */
export const STATUSES: Record<string, number> = {
  ...KEY_STATUS,
  admin_disabled: 503,
  admin_or_market_required: 403,
  admin_required: 403,
  api_scope_denied: 403,
  app_mismatch: 403,
  archived: 409,
  bad_env_id: 500,
  base_key_disabled: 404,
  body_too_large: 413,
  capability_not_found: 404,
  capability_scope_denied: 403,
  connector_not_configured: 409,
  duplicate_entry: 409,
  execute_failed: 502,
  internal: 500,
  internal_disabled: 503,
  internal_token_invalid: 401,
  key_not_found: 404,
  key_unusable: 403,
  market_token_required: 401,
  no_grant: 404,
  not_found: 404,
  not_pending: 409,
  'not_pending:approved': 409,
  'not_pending:executed': 409,
  'not_pending:expired': 409,
  'not_pending:rejected': 409,
  not_published: 409,
  request_not_found: 404,
  token_expired: 401,
  token_invalid: 401,
};

export const entrance: Pick<ServiceOptions, 'isOwn' | 'noRoute' | 'badBody' | 'fault'> = {
  isOwn: (refusal) => refusal instanceof EntranceRefusal,
  noRoute: ({ req, url }) =>
    new EntranceRefusal('not_found', `没有这个接口：${req.method} ${url.pathname}（本服务只提供 /data/v1/*）`),
  badBody(fault) {
    throw fault === 'too_large'
      ? new EntranceRefusal('body_too_large', '请求体过大')
      : new EntranceRefusal('bad_json', '请求体不是合法 JSON');
  },
  fault: (error) => new EntranceRefusal('internal', describeError(error) || '服务内部错误'),
};
