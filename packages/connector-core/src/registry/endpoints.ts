/*
 * Keeps the registered endpoints by id, each as a frozen definition next to breaker data that
 * changes with every reported outcome. A caller asks `gate` before a request and afterwards
 * reports through `markSuccess` or `markFailure`; `healthCheck` sends its own probe without asking
 * the gate, yet reports to the same breaker. Views and snapshots are copies made when they are
 * asked for, so they don't follow later changes of health. Time comes from the `now` option where
 * one is given, so that cooldowns can be driven by a chosen clock.
 */
import { deepFreeze } from '#common';
import { ConnectorError, classifyNetworkError, ERROR_CODES, type ErrorCode } from '../errors.ts';
import { timeLimit } from '../time-limit.ts';
import type { BreakerPolicy, Endpoint, EndpointHealth, Environment, HealthState } from '../types.ts';
import { expandEnv, joinUrl, normalizeBase, originOf } from './addresses.ts';
import { admit, type Breaker, DEFAULT_BREAKER, newBreaker, recordFailure, recordSuccess } from './breaker.ts';

export type EndpointView = Endpoint & { state: HealthState };
export type EndpointListItem = EndpointView & { consecutiveFailures: number };
export type HealthSnapshotItem = Pick<Endpoint, 'id' | 'kind' | 'priority' | 'base'> & EndpointHealth;

export type GateDecision =
  { ok: true; halfOpen?: true } | { ok: false; code: 'circuit_open'; message: string; retryAtMs: number };

/**
 * `status` is there when a reply arrived, even a 5xx one; `code` and `message` are there when none
 * arrived or no path is configured. A 503 therefore has `ok: false` and a status, but no code.
 */
export interface HealthProbeResult {
  endpointId: string;
  url?: string;
  ok: boolean;
  status?: number;
  latencyMs?: number;
  code?: ErrorCode;
  message?: string;
}

export interface EndpointRegistryOptions {
  breaker?: Partial<BreakerPolicy>;
  secrets?: Record<string, unknown>;
  env?: Environment;
  now?: () => number;
}

interface EndpointRecord extends Breaker {
  /** Its base is expanded. */
  readonly endpoint: Readonly<Endpoint>;
  readonly base: string;
}

/**
 * Caps the limit that comes from the endpoint's own timeout. A limit passed to `healthCheck` may
 * be longer.
 */
const PROBE_LIMIT_MS = 3000;

/** Which machines can be called, how they know us, and which of them are well. */
export class EndpointRegistry {
  readonly breaker: Readonly<BreakerPolicy>;
  readonly #records = new Map<string, EndpointRecord>();
  readonly #secrets: Record<string, unknown>;
  readonly #env: Environment;
  readonly #now: () => number;

  constructor(endpoints: readonly Endpoint[], options: EndpointRegistryOptions = {}) {
    this.breaker = Object.freeze({ ...DEFAULT_BREAKER, ...options.breaker });
    this.#secrets = options.secrets ?? {};
    this.#env = options.env ?? process.env;
    this.#now = options.now ?? Date.now;
    for (const endpoint of endpoints) this.#register(endpoint);
  }

  /**
   * Any fault here throws out of the constructor, so a registry exists only if each of its
   * endpoints has an id of its own and an http(s) base.
   */
  #register(endpoint: Endpoint | null | undefined): void {
    const fault = (message: string) => new ConnectorError(ERROR_CODES.ROUTE_INVALID, message, { endpoint });
    if (!endpoint?.id) throw fault('端点缺少 id');
    const { id } = endpoint;
    if (this.#records.has(id)) throw fault(`端点 id 重复：${id}`);
    const base = normalizeBase(expandEnv(endpoint.base, this.#env));
    if (!/^https?:\/\//i.test(base)) throw fault(`端点 ${id} 的 base 不是 http(s) 地址：${base}`);
    // `base` follows the spread and so replaces the written one. The clone keeps the caller's
    // object from being frozen.
    const definition = deepFreeze({ ...structuredClone(endpoint), base });
    this.#records.set(id, { endpoint: definition, base, ...newBreaker() });
  }

  get size(): number {
    return this.#records.size;
  }

  has(id: string): boolean {
    return this.#records.has(id);
  }

  get(id: string): EndpointView | undefined {
    const record = this.#records.get(id);
    return record && { ...record.endpoint, state: record.health.state };
  }

  /**
   * Hands out the live record, not a copy: the breaker functions change it in place. An unknown id
   * throws here, whereas `get` answers undefined.
   */
  mustGet(id: string): EndpointRecord {
    const record = this.#records.get(id);
    if (record) return record;
    throw new ConnectorError(ERROR_CODES.NO_ENDPOINT, `端点 ${id} 未注册`, { endpointId: id });
  }

  /** By priority, then by id. */
  list(): EndpointListItem[] {
    return this.#sorted().map(({ endpoint, health }) => {
      return { ...endpoint, state: health.state, consecutiveFailures: health.consecutiveFailures };
    });
  }

  healthSnapshot(): HealthSnapshotItem[] {
    return this.#sorted().map(({ endpoint: { id, kind, priority, base }, health }) => {
      return { id, kind, priority, base, ...health };
    });
  }

  #sorted(): EndpointRecord[] {
    // The values are spread into a new array, so sorting leaves the map in the order of
    // registration.
    return [...this.#records.values()].sort(
      ({ endpoint: a }, { endpoint: b }) => a.priority - b.priority || a.id.localeCompare(b.id),
    );
  }

  url(id: string, path?: string): string {
    return joinUrl(this.mustGet(id).base, path);
  }

  /** The probe stands at the origin: one service may hold several interfaces. */
  healthCheckUrl(id: string): string | undefined {
    const { endpoint, base } = this.mustGet(id);
    const path = endpoint.healthCheck?.path;
    // Without a path the result is falsy, which `healthCheck` takes as not configured. A base that
    // does not parse as a URL is used whole instead of its origin.
    return path && joinUrl(URL.canParse(base) ? originOf(base) : base, path);
  }

  /** Looked up for each request, so that a changed secret needs no restart. */
  secretOf({ id, auth }: Pick<Endpoint, 'id' | 'auth'>): string {
    const secretRef = auth?.secretRef;
    if (!secretRef) throw new ConnectorError(ERROR_CODES.MISSING_SECRET, `端点 ${id} 未配置 secretRef`);
    // Only own keys count, so a reference such as `toString` does not find what objects inherit.
    const written = Object.hasOwn(this.#secrets, secretRef) ? this.#secrets[secretRef] : undefined;
    // A non-empty environment variable wins over the file. The file's value may itself refer to
    // the environment and is expanded; if nothing is left after that, the lookup throws.
    const secret = this.#env[secretRef] || expandEnv(String(written ?? ''), this.#env);
    if (secret) return secret;
    const message = `端点 ${id} 的密钥 ${secretRef} 未设置（环境变量或 routes.json secrets）`;
    throw new ConnectorError(ERROR_CODES.MISSING_SECRET, message, { endpointId: id, secretRef });
  }

  authHeaders(endpoint: Pick<Endpoint, 'id' | 'auth'>): { authorization: string } {
    return { authorization: `${endpoint.auth?.type || 'AppToken'} ${this.secretOf(endpoint)}` };
  }

  healthOf(id: string): EndpointHealth {
    return { ...this.mustGet(id).health };
  }

  /** Whether a request may be sent now. Whoever was let through reports one outcome. */
  gate(id: string): GateDecision {
    // The clock is read once, so that the decision and the waiting time in the message agree: with
    // 1200 ms left the message says 2 seconds.
    const now = this.#now();
    const admission = admit(this.mustGet(id), this.breaker, now);
    if (admission.ok) return admission;
    const { reason, retryAtMs } = admission;
    const message =
      reason === 'cooling'
        ? `端点 ${id} 熔断中，约 ${Math.ceil((retryAtMs - now) / 1000)}s 后试探`
        : `端点 ${id} 半开试探次数已用完，等待下一次冷却`;
    return { ok: false, code: ERROR_CODES.CIRCUIT_OPEN, message, retryAtMs };
  }

  markSuccess(id: string): void {
    recordSuccess(this.mustGet(id), this.#now());
  }

  markFailure(id: string, code: ErrorCode): void {
    recordFailure(this.mustGet(id), this.breaker, code, this.#now());
  }

  resetHealth(id?: string): void {
    // Without an id all endpoints are reset. The records are overwritten in place, so a record
    // that was already handed out sees the fresh state too.
    const records = id === undefined ? this.#records.values() : [this.mustGet(id)];
    for (const record of records) Object.assign(record, newBreaker());
  }

  /** Asks whether the service behind an endpoint is alive; whom it lets in is another question. */
  async healthCheck(id: string, timeoutMs?: number): Promise<HealthProbeResult> {
    // An unknown id rejects here, before the try block, and is not counted as a failure.
    const url = this.healthCheckUrl(id);
    if (!url)
      return { endpointId: id, ok: false, code: ERROR_CODES.NO_ENDPOINT, message: `${id} 未配置 healthCheck.path` };
    // The usual limit is the endpoint's own timeout, but at most 3000 ms: 10000 gives 3000, 1000
    // stays 1000, and a missing one gives 3000. A usable `timeoutMs` replaces it, so 5000 really
    // waits 5000.
    const usual = Math.min(timeLimit(this.mustGet(id).endpoint.timeoutMs, PROBE_LIMIT_MS), PROBE_LIMIT_MS);
    const limitMs = timeLimit(timeoutMs, usual);
    const startedAt = this.#now();
    try {
      // A redirect is not followed: the 3xx reply itself shows that the service answers.
      const reply = await fetch(url, { redirect: 'manual', signal: AbortSignal.timeout(limitMs) });
      // The body is read to its end to free the connection. If that fails it doesn't matter,
      // because the status has already decided.
      await reply.arrayBuffer().catch(() => {});
      // A 401 or 404 comes from a living service and counts as success; from 500 on the breaker
      // records a failure.
      const ok = reply.status < 500;
      if (ok) this.markSuccess(id);
      else this.markFailure(id, ERROR_CODES.UPSTREAM_ERROR);
      return { endpointId: id, url, ok, status: reply.status, latencyMs: this.#now() - startedAt };
    } catch (error) {
      const { code, message } = classifyNetworkError(error, limitMs);
      this.markFailure(id, code);
      return { endpointId: id, url, ok: false, latencyMs: this.#now() - startedAt, code, message };
    }
  }
}
