/*
 * Makes one attempt at one endpoint and turns whatever happens into a `Tried` with its trace
 * record. `ask` builds the headers, sends the request and lets `read` fetch the body and have it
 * interpreted. Failures before a reply go through `transportFailure`, which marks them with status
 * 0. What matters most to callers is `provablyNotExecuted`, since it decides whether a write may
 * go to another endpoint.
 */
import { describeError, parseJson } from '#common';
import { ConnectorError, classifyNetworkError, ERROR_CODES, type ErrorCode, neverConnected } from '../errors.ts';
import type { EndpointRegistry } from '../registry.ts';
import { timeLimit } from '../time-limit.ts';
import type { CapabilityRoute, Endpoint } from '../types.ts';
import type { Interpretation, Reply } from './interpret.ts';
import { type AttemptRecord, invokeError, type Tried } from './records.ts';
import { addressOf, type HttpClient, type HttpReply, headersOf, type Question } from './request.ts';

/** What every attempt of an invoker works with. */
export interface Means {
  /**
   * Narrowed to the secrets on purpose of type: an attempt can't reach the breaker through it, so
   * gates and marks stay with the caller.
   */
  endpoints: Pick<EndpointRegistry, 'authHeaders'>;
  fetch: HttpClient;
  now: () => number;
  interpret: (reply: Reply) => Interpretation;
}

export interface AttemptOptions {
  /** Instead of the endpoint's. */
  timeoutMs?: number;
  headers?: Record<string, string>;
}

interface Errand {
  route: CapabilityRoute;
  endpoint: Endpoint;
  question: Question;
  options: AttemptOptions;
}

export interface Unanswered {
  endpoint: Pick<Endpoint, 'id'>;
  url: string;
  startedAt: number;
  code: ErrorCode;
  message: string;
  /** False when the request may have arrived although the code says otherwise. */
  provablyNotExecuted?: boolean;
}

const USUAL_LIMIT_MS = 5000;

/** Sends one request to one endpoint. The time limit covers the whole reply, body included. */
export async function ask(means: Means, { route, endpoint, question, options }: Errand): Promise<Tried> {
  const startedAt = means.now();
  // Fixes the endpoint and the start, and reads the clock only when the failure happens.
  const unanswered = (fault: Omit<Unanswered, 'endpoint' | 'startedAt'>) =>
    transportFailure({ endpoint, startedAt, ...fault }, means.now());
  let headers: Record<string, string>;
  try {
    headers = requestHeaders(means.endpoints.authHeaders(endpoint), endpoint, question, options.headers);
  } catch (error) {
    const code = error instanceof ConnectorError ? error.code : ERROR_CODES.MISSING_SECRET;
    // The address is given without the query, which hasn't been added yet. Nothing was sent, so
    // `provablyNotExecuted` is left at its default of true.
    return unanswered({ url: addressOf(endpoint, route), code, message: describeError(error) });
  }
  const url = addressOf(endpoint, route, question.query);
  // The caller's limit goes first, then the endpoint's, and the usual one comes last.
  const limitMs = timeLimit(options.timeoutMs, timeLimit(endpoint.timeoutMs, USUAL_LIMIT_MS));
  const signal = AbortSignal.timeout(limitMs);
  let response: HttpReply;
  try {
    // A redirect would lead to an address that nobody has configured.
    const init = { method: route.method, headers, body: question.body, signal, redirect: 'manual' } as const;
    response = await means.fetch(url, init);
  } catch (error) {
    const { code, message } = classifyNetworkError(error, limitMs);
    // An ECONNRESET is classed as `endpoint_unavailable`, a code that by itself promises that
    // nothing was executed. `neverConnected` returns false for it and takes that promise back, so
    // a write stops.
    return unanswered({ url, code, message, provablyNotExecuted: neverConnected(error) });
  }
  const result = await read(means, route, response, url, limitMs);
  const httpStatus = response.status;
  // Taken after the body was read, so the elapsed time covers the whole reply.
  const trace = { endpointId: endpoint.id, elapsedMs: means.now() - startedAt, httpStatus, url };
  if (result.ok) return { ok: true, data: result.data, url, httpStatus, trace: { ...trace, outcome: 'ok' } };
  const error = { ...result.error, endpointId: endpoint.id, httpStatus };
  const { code, message, retryable } = error;
  return { ok: false, url, httpStatus, error, trace: { ...trace, outcome: 'fail', code, message, retryable } };
}

/** A success whose body never came whole isn't one; of a refusal the status tells enough. */
async function read(
  means: Means,
  route: CapabilityRoute,
  response: HttpReply,
  url: string,
  limitMs: number,
): Promise<Interpretation> {
  // Stays empty when the body of a refusal breaks off; a 404 is then still reported as
  // `route_not_covered`.
  let text = '';
  try {
    text = await response.text();
  } catch (error) {
    const { status } = response;
    const { code, message } = classifyNetworkError(error, limitMs);
    // With a 2xx the platform may have acted already. Both errors possible here, `timeout` and
    // `upstream_error`, deny that nothing was executed, so a write isn't repeated.
    if (status >= 200 && status < 300) {
      const broken = invokeError(ERROR_CODES.UPSTREAM_ERROR, `上游异常（HTTP ${status}）：响应中断，内容不完整`);
      return { ok: false, error: code === ERROR_CODES.TIMEOUT ? invokeError(code, message) : broken };
    }
  }
  return means.interpret({ route, response, payload: parseJson(text), text, url });
}

function requestHeaders(
  authorization: Record<string, string>,
  { id }: Endpoint,
  { body }: Question,
  callers: Record<string, string> | undefined,
): Record<string, string> {
  const type = body === undefined ? undefined : { 'content-type': 'application/json; charset=utf-8' };
  const headers = headersOf({ accept: 'application/json' }, authorization, callers, type);
  try {
    // Built only to have names and values checked, as it throws on characters that can't be sent;
    // the object itself is dropped.
    new Headers(headers);
  } catch {
    // The platform's own words would repeat the secret.
    throw new ConnectorError(ERROR_CODES.MISSING_SECRET, `端点 ${id} 的密钥或请求头含有不能发送的字符`);
  }
  return headers;
}

/** The result of a try that got no reply. */
export function transportFailure(fault: Unanswered, now: number): Tried & { ok: false } {
  const { endpoint, url, startedAt, code, message, provablyNotExecuted = true } = fault;
  const endpointId = endpoint.id;
  const error = invokeError(code, message, { endpointId });
  // The fault can only withdraw the promise of its code, not add one: a timeout stays in doubt
  // even when `provablyNotExecuted` is left at true.
  error.provablyNotExecuted &&= provablyNotExecuted;
  const trace: AttemptRecord = {
    endpointId,
    outcome: 'fail',
    code,
    message,
    elapsedMs: now - startedAt,
    httpStatus: 0,
    url,
    retryable: error.retryable,
  };
  return { ok: false, url, httpStatus: 0, error, trace };
}
