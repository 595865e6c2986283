/*
 * Holds at most one route per capability and works out which endpoints a call may try, and in
 * which order. The constructor throws only for a missing or repeated `capabilityId`; other faults
 * are left to `validate`, which returns them as messages. Endpoints are looked up in their
 * registry on each call, so the views carry the health of that moment. The candidate list is read
 * through `candidatesOf`, because a route with a malformed list is still registered.
 */
import { deepFreeze } from '#common';
import { ConnectorError, ERROR_CODES } from '../errors.ts';
import type { Capability, CapabilityRoute } from '../types.ts';
import type { EndpointRegistry, EndpointView } from './endpoints.ts';

export interface Validation {
  /** Must be mended. */
  errors: string[];
  /** The connector runs, but somebody will wonder. */
  warnings: string[];
}

export interface RouteRegistryOptions {
  endpoints: EndpointRegistry;
  /**
   * Without this map `validate` gives no warnings, as there is nothing to compare the routes with.
   */
  capabilities?: ReadonlyMap<string, Capability>;
}

/** Which route serves a capability, and in which order its endpoints are tried. */
export class RouteRegistry {
  readonly #routes = new Map<string, Readonly<CapabilityRoute>>();
  readonly #endpoints: EndpointRegistry;
  readonly #capabilities: ReadonlyMap<string, Capability> | undefined;

  constructor(routes: readonly CapabilityRoute[], { endpoints, capabilities }: RouteRegistryOptions) {
    this.#endpoints = endpoints;
    this.#capabilities = capabilities;
    for (const route of routes) this.#register(route);
  }

  #register(route: CapabilityRoute | null | undefined): void {
    const fault = (message: string) => new ConnectorError(ERROR_CODES.ROUTE_INVALID, message, { route });
    if (!route?.capabilityId) throw fault('路由缺少 capabilityId');
    const id = route.capabilityId;
    if (this.#routes.has(id)) throw fault(`能力 ${id} 配置了多条路由（一个能力只能有一个映射）`);
    // Frozen as a copy, so the route that was passed in stays changeable.
    this.#routes.set(id, deepFreeze(structuredClone(route)));
  }

  get size(): number {
    return this.#routes.size;
  }

  has(capabilityId: string): boolean {
    return this.#routes.has(capabilityId);
  }

  get(capabilityId: string): Readonly<CapabilityRoute> | undefined {
    return this.#routes.get(capabilityId);
  }

  list(): Readonly<CapabilityRoute>[] {
    return [...this.#routes.values()];
  }

  /** By priority; the written order decides among equals. An endpoint that is named twice is asked once. */
  candidatesFor(capabilityId: string): EndpointView[] {
    const route = this.#routes.get(capabilityId);
    // The set drops repeats and is empty for an unknown capability. Ids that are not registered
    // vanish silently here and show up as errors in `validate`. Candidates b, a, a, x with
    // priorities 20 for b and 10 for a, and x unregistered, give a, b. The state is not looked at,
    // so an endpoint whose breaker is open stays in the list.
    return [...new Set(route && candidatesOf(route))]
      .map((id) => this.#endpoints.get(id))
      .filter((endpoint) => endpoint !== undefined)
      .sort((a, b) => a.priority - b.priority);
  }

  /** What an endpoint covers. */
  byEndpoint(endpointId: string): Readonly<CapabilityRoute>[] {
    return this.list().filter((route) => candidatesOf(route).includes(endpointId));
  }

  validate(): Validation {
    const errors = this.list().flatMap((route) => this.#faultsOf(route));
    // A route without candidates is left out, since it already stands among the errors.
    const unseen = this.list().filter(
      (route) => this.#capabilities && candidatesOf(route).length > 0 && !this.#capabilities.has(route.capabilityId),
    );
    const unrouted = [...(this.#capabilities?.values() ?? [])].filter(({ id }) => !this.#routes.has(id));
    const warnings = [
      ...unseen.map((route) => `路由 ${route.capabilityId}：能力元数据缺失（能跑，但目录里看不到它，模型选不中）`),
      ...unrouted.map(({ id, title }) => `能力 ${id}（${title ?? ''}）：没有路由映射，调用会返回 unknown_capability`),
    ];
    return { errors, warnings };
  }

  #faultsOf(route: Readonly<CapabilityRoute>): string[] {
    const { method, path } = route;
    const candidates = candidatesOf(route);
    // Each check yields its message or false, and the false ones are filtered out, so one route
    // can report several faults at once. Methods are compared by exact case: `get` is a fault. The
    // type of `path` is tested first, so a missing path is reported instead of throwing.
    const faults = [
      !['GET', 'POST'].includes(method) && `method 只支持 GET/POST，当前 ${method}`,
      !(typeof path === 'string' && path.startsWith('/')) && `path 必须以 / 开头（相对 base），当前 ${path}`,
      candidates.length === 0 && 'endpointCandidates 不能为空',
      ...candidates.map((id) => !this.#endpoints.has(id) && `候选端点 ${id} 未在 endpoints 里注册`),
    ];
    return faults.filter((fault) => fault !== false).map((fault) => `路由 ${route.capabilityId}：${fault}`);
  }
}

/** What the file names, which may be no list at all. */
function candidatesOf({ endpointCandidates }: Readonly<CapabilityRoute>): readonly string[] {
  return Array.isArray(endpointCandidates) ? endpointCandidates : [];
}
