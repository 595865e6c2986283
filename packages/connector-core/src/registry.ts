export { expandEnv, joinUrl, normalizeBase, originOf, originPathOf, toBaseRelative } from './registry/addresses.ts';
export { DEFAULT_BREAKER } from './registry/breaker.ts';
export { buildConfig, type ConnectorConfig, DEFAULT_ENVELOPE, loadRoutesFile } from './registry/config.ts';
export {
  type EndpointListItem,
  EndpointRegistry,
  type EndpointView,
  type GateDecision,
  type HealthProbeResult,
  type HealthSnapshotItem,
} from './registry/endpoints.ts';
export { RouteRegistry, type Validation } from './registry/routes.ts';
