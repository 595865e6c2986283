import { describeError, withoutSlash } from '#common';
import type { Connector } from '../../connector.ts';
import { type EndpointListItem, expandEnv, joinUrl, normalizeBase, originOf } from '../../registry.ts';
import type { CapabilityRoute } from '../../types.ts';
import type { ProbeOptions } from './options.ts';

const DEFAULT_PREFIX = '/qx-hmi-service/v2';

/** What is probed, and what it is compared with. */
export interface Target {
  base: string;
  origin: string;
  /** The base named only a host, so the interface's prefix was put behind it. */
  prefixAdded: boolean;
  headers: Record<string, string>;
  /** The registered endpoints at this very base. */
  matched: EndpointListItem[];
  /** Whose routes are expected here; without any, all routes are. */
  perspective: string[];
  routes: Readonly<CapabilityRoute>[];
}

/** Undefined when there is no base to probe. */
export function targetOf(
  connector: Connector,
  registered: EndpointListItem[],
  options: ProbeOptions,
): Target | undefined {
  const named = expandEnv(options.base ?? '') || registered[0]?.base;
  if (!named) return undefined;
  const address = baseOf(named, options.prefix);
  const matched = registered.filter(({ base }) => normalizeBase(base) === address.base);
  const perspective = options.endpoint ? [options.endpoint] : matched.map(({ id }) => id);
  const isExpected = ({ endpointCandidates }: CapabilityRoute) =>
    perspective.length === 0 || perspective.some((id) => endpointCandidates?.includes(id));
  return {
    ...address,
    origin: originOf(address.base),
    headers: { accept: 'application/json', ...authorization(connector, matched, options.token) },
    matched,
    perspective,
    routes: connector.config.routes.list().filter(isExpected),
  };
}

function baseOf(named: string, prefix?: string): Pick<Target, 'base' | 'prefixAdded'> {
  const address = withoutSlash(/^https?:\/\//i.test(named) ? named : `http://${named}`);
  const prefixAdded = new URL(address).pathname === '/';
  return { base: normalizeBase(joinUrl(address, prefix || (prefixAdded ? DEFAULT_PREFIX : ''))), prefixAdded };
}

function authorization(
  { config }: Connector,
  [endpoint]: EndpointListItem[],
  token: string | undefined,
): { authorization?: string } {
  if (token) return { authorization: `AppToken ${token}` };
  if (endpoint) {
    try {
      return config.endpoints.authHeaders(endpoint);
    } catch (error) {
      console.error(`鉴权头构造失败：${describeError(error)}`);
      return {};
    }
  }
  const secret = expandEnv(Object.values(config.secrets)[0] ?? '');
  return secret ? { authorization: `AppToken ${secret}` } : {};
}
