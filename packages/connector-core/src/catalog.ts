/*
 * Turns a connector's configuration into views of its capabilities, for people and for the model.
 * `viewOf` joins a capability with its route and candidate endpoints; the full catalogue, the
 * single lookup and the list of unmapped capabilities are all built on it. `modelView` and
 * `renderCatalogText` then reduce finished items to what their reader needs. Nothing is cached
 * here, so each call reads the configuration afresh.
 */
import type { ConnectorConfig } from './registry.ts';
import { renderTable } from './text.ts';
import { ACCESS, type Capability, type CapabilityRoute, type Endpoint, type HealthState, isWrite } from './types.ts';

export interface CatalogItem extends Omit<Capability, 'scope'> {
  scope: string[];
  /** Whether a route exists; without one every call fails. */
  mapped: boolean;
  /**
   * Null exactly when `mapped` is false.
   */
  route: CatalogRoute | null;
  /** Where a call would go, in this order. */
  endpoints: CatalogEndpoint[];
}

export interface CatalogRoute extends Pick<CapabilityRoute, 'method' | 'path' | 'endpointCandidates'> {
  /**
   * Tells only that a map exists; the map itself stays in the configuration.
   */
  hasRequestMap: boolean;
  hasResponseMap: boolean;
}

export type CatalogEndpoint = Pick<Endpoint, 'id' | 'kind' | 'priority' | 'base'> & { state: HealthState };

export interface Catalog {
  items: CatalogItem[];
  stats: Record<'declared' | 'mapped' | 'unmapped' | 'read' | 'write' | 'routes' | 'endpoints', number>;
}

/** What a model needs to pick a capability. */
export interface ModelView extends Pick<Capability, 'id' | 'title' | 'description' | 'access'> {
  inputs: { name: string; required: boolean; type?: string; description?: string }[];
}

/**
 * `routes` counts every route, orphans included, so it can exceed `mapped`: with 14 capabilities,
 * 13 of them routed, and one orphan route, `mapped` is 13, `unmapped` 1 and `routes` 14.
 */
export function buildCatalog(config: ConnectorConfig): Catalog {
  const items = [...config.capabilities.values()]
    .map((capability) => viewOf(config, capability))
    .sort((a, b) => a.id.localeCompare(b.id));
  const count = (test: (item: CatalogItem) => boolean) => items.filter(test).length;
  const mapped = count((item) => item.mapped);
  return {
    items,
    stats: {
      declared: items.length,
      mapped,
      unmapped: items.length - mapped,
      read: count((item) => item.access === ACCESS.READ),
      write: count(isWrite),
      routes: config.routes.size,
      endpoints: config.endpoints.size,
    },
  };
}

/**
 * Undefined for an unknown id, whereas a known capability without a route still gives an item.
 */
export function capabilityView(config: ConnectorConfig, capabilityId: string): CatalogItem | undefined {
  const capability = config.capabilities.get(capabilityId);
  return capability && viewOf(config, capability);
}

/**
 * Fields are named one by one, so a property added to `Capability` shows up here only once it is
 * listed too. `scope` is copied and becomes an empty list when absent, but the two schemas are
 * shared with the configuration: whoever changes them in a view changes them there.
 */
function viewOf({ routes }: ConnectorConfig, capability: Readonly<Capability>): CatalogItem {
  const { id, title, description, access, sensitivity, channel, version, inputSchema, outputSchema } = capability;
  const route = routes.get(id);
  return {
    id,
    title,
    description,
    access,
    sensitivity,
    channel,
    version,
    inputSchema,
    outputSchema,
    scope: [...(capability.scope ?? [])],
    mapped: route !== undefined,
    route: route ? routeView(route) : null,
    endpoints: routes.candidatesFor(id).map(({ id, kind, priority, base, state }) => {
      // Whatever else an endpoint carries stays out of the view.
      return { id, kind, priority, base, state };
    }),
  };
}

function routeView({ method, path, endpointCandidates, requestMap, responseMap }: CapabilityRoute): CatalogRoute {
  return {
    method,
    path,
    endpointCandidates: [...(endpointCandidates ?? [])],
    hasRequestMap: Boolean(requestMap),
    hasResponseMap: Boolean(responseMap),
  };
}

/**
 * A capability without an input schema gives no inputs. A property is required only if the
 * schema's `required` list names it, so a missing list makes them all optional.
 */
export function modelView({ id, title, description, access, inputSchema }: CatalogItem): ModelView {
  const inputs = Object.entries(inputSchema?.properties ?? {}).map(([name, property]) => ({
    name,
    required: inputSchema?.required?.includes(name) ?? false,
    type: property?.type,
    description: property?.description,
  }));
  return { id, title, description, access, inputs };
}

/** The model sees these, but every call of them fails. */
export function unmappedCapabilities(config: ConnectorConfig): CatalogItem[] {
  // Keeps the order of the configuration, unlike `buildCatalog`, which sorts by id.
  return [...config.capabilities.values()]
    .filter(({ id }) => !config.routes.has(id))
    .map((capability) => viewOf(config, capability));
}

/** These can be called, but no catalogue shows them. */
export function orphanRoutes({ routes, capabilities }: ConnectorConfig): Readonly<CapabilityRoute>[] {
  return routes.list().filter(({ capabilityId }) => !capabilities.has(capabilityId));
}

/**
 * A capability that has a route but no candidates shows an empty endpoint cell, which differs from
 * the mark for a missing route.
 */
export function renderCatalogText({ items }: Pick<Catalog, 'items'>): string {
  const rows = items.map(({ id, title, access, sensitivity, mapped, endpoints, route }) => [
    id,
    title,
    isWrite({ access }) ? '写' : '读',
    sensitivity,
    mapped ? endpoints.map((endpoint) => endpoint.id).join(' → ') : '（无路由）',
    route ? `${route.method} ${route.path}` : '—',
  ]);
  return renderTable(['能力', '中文名', '访问', '敏级', '候选端点（优先→降级）', '接口'], rows);
}
