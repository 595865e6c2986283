/*
 * Sets what surrounds the routes of this service: the shape of its answers, the token check, and
 * the replies to preflights, unknown paths, unusable bodies and unexpected errors. Its hooks turn
 * a request away by throwing a `Refusal`, whose reason `STATUSES` maps to an HTTP status.
 */
import { describeError, Refusal, sameSecret, textOf } from '#common';
import type { Envelope, Exchange, ServiceOptions } from '#server';
import { notFound } from './routes/not-found.ts';
import type { Settings } from './settings.ts';

/**
 * A refusal carries its status as `code` where a success has 0, so the body alone tells them
 * apart.
 */
export const serviceForm: Envelope = {
  success: (data) => ({ code: 0, message: 'success', data }),
  refusal: ({ status, reason, message, detail }) => ({ code: status, reason, message, detail }),
  headers: { 'access-control-allow-origin': '*' },
};

/** It knows machines, not people: whoever shows its token may do everything. */
export function entrance(settings: Settings): Partial<ServiceOptions> {
  return {
    before: answerPreflight,
    admit: ({ req }, route) => {
      // Returning without a throw lets the request in; a public route needs no token.
      if (!route.public) checkToken(req.headers['x-env-token'], settings);
    },
    noRoute({ req, url }) {
      // Unknown paths ask for the token too, so a caller without it gets the same refusal as on a
      // known one. Those under `/env/agent/` get their not-found answer without it.
      if (!url.pathname.startsWith('/env/agent/')) checkToken(req.headers['x-env-token'], settings);
      return notFound(req);
    },
    badBody: emptyUnlessTooLarge,
    fault: (error) => new Refusal('internal_error', describeError(error)),
    onFault: (error) => console.error('[envsvc] 未捕获异常', error),
  };
}

/**
 * True means that the answer is already sent. Browsers send a preflight without the token header,
 * so none is asked for here; the header must be listed for the real request to carry it.
 */
function answerPreflight({ req, res }: Exchange): boolean {
  if (req.method !== 'OPTIONS') return false;
  const headers = {
    'access-control-allow-origin': '*',
    'access-control-allow-headers': 'content-type,x-env-token',
    'access-control-allow-methods': 'GET,POST,PATCH,DELETE,OPTIONS',
  };
  res.writeHead(204, headers).end();
  return true;
}

function checkToken(given: unknown, { token }: Settings): void {
  if (!sameSecret(textOf(given), token)) throw new Refusal('env_token_invalid', '缺少或错误的 X-Env-Token');
}

/** What is no JSON says nothing, and the route's own checks answer. */
function emptyUnlessTooLarge(fault: 'invalid_json' | 'too_large'): unknown {
  if (fault === 'invalid_json') return {};
  throw new Refusal('payload_too_large', '请求体过大');
}

/** The HTTP status of each reason; 400 for those that are not named. */
export const STATUSES: Record<string, number> = {
  agent_disabled: 503,
  agent_token_invalid: 401,
  alert_not_found: 404,
  alert_resolved: 409,
  app_backend_not_deployed: 502,
  app_backend_unreachable: 502,
  build_not_found: 404,
  deploy_failed: 500,
  driver_unavailable: 503,
  env_token_invalid: 401,
  job_not_found: 404,
  no_host_capacity: 409,
  no_snapshot: 409,
  quota_exceeded: 409,
  rollback_failed: 500,
  start_failed: 500,
  vm_not_found: 404,
};
