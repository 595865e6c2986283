/*
 * Turns a capability call into a result by way of its route and its candidate endpoints. `invoke`
 * looks up the route, narrows the candidates and builds the question once; `#tryInTurn` then asks
 * the breaker, sends through `ask` and reports the outcome back to the endpoint registry. The
 * attempts gathered on the way belong to one call and end up in its result, whether it succeeds or
 * fails. `attempt`, `transportFailure` and `interpret` offer single steps of this path without the
 * loop.
 */
import { ConnectorError, ERROR_CODES } from './errors.ts';
import { type AttemptOptions, ask, type Means, transportFailure, type Unanswered } from './invoke/attempt.ts';
import { type Interpretation, interpretReply, type Reply } from './invoke/interpret.ts';
import {
  type AttemptRecord,
  type InvokeError,
  type InvokeFailure,
  type InvokeResult,
  type InvokeSuccess,
  invokeError,
  skipped,
  type Tried,
} from './invoke/records.ts';
import { type HttpClient, type Question, questionOf, sendOnce } from './invoke/request.ts';
import { mapResponse } from './mapping.ts';
import type { ConnectorConfig } from './registry.ts';
import { ACCESS, type Access, type CapabilityRoute, type Endpoint, WRITE_FAILOVER_POLICY } from './types.ts';

/**
 * Passed on from here because the package index exports this module whole, and not the ones below
 * it.
 */
export type { AttemptRecord, HttpClient, InvokeError, InvokeFailure, InvokeResult, InvokeSuccess };

export interface Logger {
  debug?(message: string): void;
  info?(message: string): void;
  warn?(message: string): void;
}

export interface InvokerOptions {
  logger?: Logger;
  fetchImpl?: HttpClient;
  now?: () => number;
}

export interface InvokeOptions extends AttemptOptions {
  /** Ask this candidate alone. */
  endpointId?: string;
}

type Arguments = Record<string, unknown>;

/**
 * The state of one running call. `attempts` grows with each endpoint tried or skipped, and the
 * result holds this same array.
 */
interface Call {
  capabilityId: string;
  access: Access;
  startedAt: number;
  attempts: AttemptRecord[];
}

interface Errand {
  route: CapabilityRoute;
  candidates: Endpoint[];
  question: Question;
  options: InvokeOptions;
}

const NO_RETRY = '写操作不自动跨端点重试（避免重复下发）';

/**
 * Carries out capability calls. A read moves on to the next endpoint after any failure. A write is sent once: it moves
 * on only where the policy allows it and the failure proves that nothing was carried out.
 */
export class Invoker {
  readonly #config: ConnectorConfig;
  readonly #logger: Logger;
  /**
   * The reasons for which an endpoint sends the caller elsewhere, kept as strings because they are
   * compared with the text of the upstream message.
   */
  readonly #failoverSignals: ReadonlySet<string>;
  readonly #means: Means;

  constructor(config: ConnectorConfig, { logger = {}, fetchImpl = sendOnce, now = Date.now }: InvokerOptions = {}) {
    this.#config = config;
    this.#logger = logger;
    this.#failoverSignals = new Set(config.failoverOnErrorCodes.map(String));
    // The arrow function keeps `this`, which the private fields need, when `ask` calls it as a
    // plain function.
    const interpret = (reply: Reply) => this.interpret(reply);
    this.#means = { endpoints: config.endpoints, fetch: fetchImpl, now, interpret };
  }

  /** A call that fails comes back as a record; it never throws for that. */
  async invoke(capabilityId: string, args: Arguments = {}, options: InvokeOptions = {}): Promise<InvokeResult> {
    const { routes, capabilities } = this.#config;
    // A capability that isn't listed, or has no access given, counts as a read and so moves on
    // after any failure. Whatever must not be sent twice has to be declared as a write.
    const access = capabilities.get(capabilityId)?.access || ACCESS.READ;
    const call: Call = { capabilityId, access, startedAt: this.#means.now(), attempts: [] };
    const route = routes.get(capabilityId);
    if (!route) {
      const message = `能力 ${capabilityId} 没有路由映射：请在 routes.json 的 routes 里加一条（不改代码、不发版）`;
      return this.#failed(call, invokeError(ERROR_CODES.UNKNOWN_CAPABILITY, message));
    }
    const { endpointId } = options;
    // The order of the candidates is kept, as it decides who is asked first. An empty `endpointId`
    // narrows nothing, just like a missing one.
    const candidates = routes.candidatesFor(capabilityId).filter(({ id }) => !endpointId || id === endpointId);
    if (candidates.length === 0) {
      const message = endpointId
        ? `能力 ${capabilityId} 的候选端点里没有 ${endpointId}（routes.json 的 endpointCandidates 未包含它）`
        : `能力 ${capabilityId} 没有可用的候选端点`;
      return this.#failed(call, invokeError(ERROR_CODES.NO_ENDPOINT, message));
    }
    return this.#tryInTurn(call, { route, candidates, question: questionOf(route, args), options });
  }

  async invokeOrThrow(capabilityId: string, args?: Arguments, options?: InvokeOptions): Promise<InvokeSuccess> {
    const result = await this.invoke(capabilityId, args, options);
    if (result.ok) return result;
    const { error, attempts } = result;
    throw new ConnectorError(error.code, error.message, { attempts, error });
  }

  /**
   * Asks the candidates in order until one answers. `candidates` must not be empty: each pass
   * either returns or leaves a fault, and the last line relies on that.
   */
  async #tryInTurn(call: Call, { route, candidates, question, options }: Errand): Promise<InvokeResult> {
    const { endpoints } = this.#config;
    const { capabilityId, access, attempts } = call;
    let fault: InvokeError | undefined;
    for (const [place, endpoint] of candidates.entries()) {
      const { id } = endpoint;
      const gate = endpoints.gate(id);
      if (!gate.ok) {
        attempts.push(skipped(id, gate.code, gate.message));
        // A closed gate is reported only if no fault came before it. With e1 timing out and e2 cut
        // off by its breaker the call reports the timeout; with e1 cut off and e2 failing, the
        // fault of e2 takes its place.
        fault ??= invokeError(gate.code, gate.message, { endpointId: id });
        this.#log(`${capabilityId} 跳过 ${id}：${gate.message}`);
        // A write may go on here as well, since nothing was sent to this endpoint.
        continue;
      }
      const tried = await ask(this.#means, { route, endpoint, question, options });
      attempts.push(tried.trace);
      if (tried.ok) return this.#succeeded(call, route, endpoint, tried);
      fault = tried.error;
      // Comes before the decision on moving on, so that the breaker also learns of a write that
      // stops here.
      endpoints.markFailure(id, fault.code);
      this.#log(`${capabilityId} 在 ${id} 失败：${fault.code} ${fault.message}`);
      if (access !== ACCESS.WRITE) continue;
      // From here on the fault concerns a write. Only the candidates after this one are listed as
      // skipped, since the earlier ones already have their records.
      if (!this.#mayMoveOn(fault)) return this.#stopWrite(call, fault, candidates.slice(place + 1));
      this.#log(`写操作 ${capabilityId} 在 ${id} 未被覆盖，允许降级（策略 not_executed）`);
    }
    return this.#failed(call, fault!);
  }

  /**
   * Both conditions must hold. Under the policy `not_executed` a 404 lets a write move on, since
   * the endpoint doesn't cover the route, but a timeout stops it, because the command may have
   * been carried out.
   */
  #mayMoveOn(fault: InvokeError): boolean {
    return this.#config.writeFailoverPolicy === WRITE_FAILOVER_POLICY.NOT_EXECUTED && fault.provablyNotExecuted;
  }

  #succeeded(call: Call, route: CapabilityRoute, endpoint: Endpoint, tried: Tried & { ok: true }): InvokeSuccess {
    const { endpoints } = this.#config;
    // Must come before `healthOf` below, so that the result shows the endpoint's state after this
    // success.
    endpoints.markSuccess(endpoint.id);
    return {
      ok: true,
      capabilityId: call.capabilityId,
      access: call.access,
      endpointId: endpoint.id,
      endpointKind: endpoint.kind,
      method: route.method,
      url: tried.url,
      httpStatus: tried.httpStatus,
      data: tried.data,
      output: mapResponse(tried.data, route.responseMap),
      attempts: call.attempts,
      elapsedMs: this.#means.now() - call.startedAt,
      endpointHealth: endpoints.healthOf(endpoint.id),
    };
  }

  #failed({ capabilityId, access, startedAt, attempts }: Call, error: InvokeError): InvokeFailure {
    return { ok: false, capabilityId, access, error, attempts, elapsedMs: this.#means.now() - startedAt };
  }

  /**
   * Ends a write that may not be sent again. With e2 and e3 left, both are recorded as
   * `write_no_retry` and named in the message, which asks a person to check the device.
   */
  #stopWrite(call: Call, fault: InvokeError, remaining: Endpoint[]): InvokeFailure {
    call.attempts.push(...remaining.map(({ id }) => skipped(id, 'write_no_retry', NO_RETRY)));
    const ids = remaining.map(({ id }) => id).join('、');
    const advice = remaining.length
      ? `按“写操作不跨端点重试”策略，剩余 ${remaining.length} 个候选（${ids}）已跳过，请人工确认设备实际状态后处理`
      : '写操作不自动重试，请人工确认设备实际状态后处理';
    const message = `${fault.message}；${advice}`;
    const { writeFailoverPolicy } = this.#config;
    // The fault is copied with its code and flags intact; only the message grows and the policy is
    // added, so that callers can tell why the call stopped.
    return this.#failed(call, { ...fault, message, writeNoRetry: true, writeFailoverPolicy });
  }

  #log(message: string): void {
    this.#logger.debug?.(`[invoke] ${message}`);
  }

  /** One try at one endpoint. No breaker is asked, and none hears of it. */
  async attempt(errand: {
    route: CapabilityRoute;
    endpoint: Endpoint;
    args?: Arguments;
    options?: InvokeOptions;
  }): Promise<Tried> {
    const { route, endpoint, args = {}, options = {} } = errand;
    // The endpoint is given, so an `endpointId` among the options has no effect; just the time
    // limit and the headers count.
    return ask(this.#means, { route, endpoint, question: questionOf(route, args), options });
  }

  /**
   * `startedAt` in the fault must come from the same clock as this invoker's `now`, or the elapsed
   * time means nothing.
   */
  transportFailure(fault: Unanswered): Tried & { ok: false } {
    return transportFailure(fault, this.#means.now());
  }

  interpret(reply: Reply): Interpretation {
    return interpretReply(reply, this.#config.envelope, this.#failoverSignals);
  }
}

export function createInvoker(config: ConnectorConfig, options?: InvokerOptions): Invoker {
  return new Invoker(config, options);
}
